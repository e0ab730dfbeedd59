#include "copyout/job/new_entry.h"

#include "base/text/utf8.h"
#include "copyout/target/target_checks.h"
#include "fs/core/vfs.h"

namespace tessaro {

cNewEntry::~cNewEntry()
{
    // It may still be there when a disk that was taken away is back.
    if (folder_ && folder_->folder.RemoveFile(present_))
        target_->RememberLost(folder_->PathOf(HostToWideText(present_)));
}

std::optional<eCopyResult> cNewEntry::Make(const sTargetFolder &folder, std::u16string_view name,
                                           const cFSObject &object, const cCopyTarget::cMake &make,
                                           cCopyTarget &target, cCopyDialogue &dialogue)
{
    _guardchar<char16_t> made(name);
    std::string replaced;
    std::error_code error = target.Make(folder, name, make);
    if (error == std::errc::file_exists) {
        const _guardchar<char16_t> path = target.WholePath(folder.PathOf(name));
        const platform::sFileInfo existing = folder.folder.InfoOf(WideToHostText(name));
        // Neither what this copy has written may be replaced, nor the image that it reads.
        const bool isReplaceable = existing.kind == platform::eKind::File &&
                                   !target.HasWritten(folder, name) &&
                                   !IsSourceFile(path, object.fileSystem->GetRecord());
        const bool isLost = target.HasLost(folder, name);
        const eConflictAnswer answer = isLost          ? eConflictAnswer::Replace
                                       : isReplaceable ? dialogue.ResolveConflict(existing, object, path)
                                                       : eConflictAnswer::KeepBoth;
        if (answer == eConflictAnswer::Abort)
            return eCopyResult::Aborted;
        if (answer == eConflictAnswer::KeepExisting) {
            dialogue.TellConflict(path, eResolved::Skipped);
            return eCopyResult::KeptExisting;
        }

        error = target.MakeNumbered(folder, name, eNumberAt::BeforeExtension, make, made);
        if (!error && answer == eConflictAnswer::Replace) {
            replaced = WideToHostText(name);
            target.RememberWritten(folder, name);
            if (!isLost)
                dialogue.TellConflict(path, eResolved::Replaced);
        } else if (!error) {
            dialogue.TellConflict(target.WholePath(folder.PathOf(made)), eResolved::GotNewName);
        }
    }
    if (error)
        return eCopyResult::FileNotMade;
    target.RememberWritten(folder, made);
    folder_ = &folder;
    target_ = &target;
    present_ = name_ = WideToHostText(made);
    replaced_ = std::move(replaced);
    return std::nullopt;
}

std::optional<eCopyResult> cNewEntry::MakeFile(const sTargetFolder &folder, std::u16string_view name,
                                               const cFSObject &object, platform::cFile &file,
                                               cCopyTarget &target, cCopyDialogue &dialogue)
{
    std::string partial;
    const auto make = [&](const std::string &free) {
        if (const std::string left = PartialName(free, 0); target.HasLost(folder, HostToWideText(left)))
            folder.folder.RemoveFile(left);
        return MakePartialFile(folder.folder, free, file, partial);
    };
    const std::optional<eCopyResult> ended = Make(folder, name, object, make, target, dialogue);
    present_ = std::move(partial);
    return ended;
}

bool cNewEntry::Keep()
{
    if (HasReplaced()) {
        if (folder_->folder.Replace(present_, replaced_))
            return false;
    } else if (present_ != name_ && folder_->folder.Rename(present_, folder_->folder, name_)) {
        return false;
    }
    folder_ = nullptr;
    return true;
}

void cNewEntry::KeepIncomplete()
{
    replaced_.clear();
    Keep();
    folder_ = nullptr;
}

} // namespace tessaro
