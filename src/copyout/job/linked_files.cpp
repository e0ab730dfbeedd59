#include "copyout/job/linked_files.h"

#include "base/text/format.h"
#include "base/text/utf8.h"

namespace tessaro {

const cLinkedFiles::sKnown *cLinkedFiles::Find(const cFSObject &file) const
{
    const auto known = files_.find({file.fileSystem, file.id});
    return known == files_.end() ? nullptr : &known->second;
}

void cLinkedFiles::Remember(const cFSObject &file, eCopyResult result, const platform::cFolder &folder,
                            const std::string &name, const sTargetFolder &targetItself, cCopyTarget &target)
{
    if (!own_.folder.IsOpen() && target.EnterFolder(targetItself, u".hlDedup", own_))
        return;
    const auto link = [&](const std::string &free) { return own_.folder.MakeHardLink(free, folder, name); };
    _guardchar<char16_t> known;
    if (!target.MakeUnderFreeName(own_, FormatWideText(u"%016llx", file.id), eNumberAt::End, link, known))
        files_.emplace(std::pair(file.fileSystem, file.id), sKnown{WideToHostText(known), result});
}

void cLinkedFiles::Forget(const sTargetFolder &targetItself)
{
    for (const auto &[id, known] : files_)
        own_.folder.RemoveFile(known.name);
    if (own_.folder.IsOpen())
        targetItself.folder.RemoveFolder(WideToHostText(own_.path));
    files_.clear();
    own_ = {};
}

} // namespace tessaro
