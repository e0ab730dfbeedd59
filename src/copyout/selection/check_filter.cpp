#include "copyout/selection/check_filter.h"

#include "fs/core/vfs.h"

namespace tessaro {

sEntryKey::sEntryKey(const cFSObject &entry)
{
    if (entry.fileSystem->IsRoot(entry))
        return;
    id = entry.id;
    parentId = entry.parentId;
    nameHash = std::hash<std::u16string_view>()(entry.name);
}

cFileCopyFilter::eChosen cCheckBoxFileCopyFilter::Accept(const cFSObject &object, bool isInWhole)
{
    if (const auto found = states_.find(sEntryKey(object)); found != states_.end())
        return found->second;
    return isInWhole ? eChosen::Whole : eChosen::No;
}

cFileCopyFilter::eChosen cCBDFileCopyFilter::Accept(const cFSObject &object, bool isInWhole)
{
    const eChosen chosen = cCheckBoxFileCopyFilter::Accept(object, isInWhole);
    return chosen != eChosen::No && view_.IsInView(object) ? chosen : eChosen::No;
}

} // namespace tessaro
