#include "scan/search/object_state.h"

#include "scan/search/search_view.h"
#include "scan/store/virtual_rfs.h"

namespace tessaro {

void cDelObjInfoProvider::SetFolderFlags(const cVirtualRFS &fileSystem, const cFolderFlags &flags)
{
    folderFlags_[&fileSystem.GetStore()] = &flags;
}

sDelObjInfo cDelObjInfoProvider::GetObjectInfo(const cFSObject &object) const
{
    constexpr sDelObjInfo kMayHoldBoth{.hasDeleted = true, .hasExisting = true};
    if (object.fileSystem->GetTypeCode() == eFsType::Search) {
        const std::optional<cFSObject> original = cVSearchRFS::FindOriginal(object);
        return original ? GetObjectInfo(*original) : kMayHoldBoth;
    }
    const auto *found = dynamic_cast<const cVirtualRFS *>(object.fileSystem);
    if (!found)
        return {.hasExisting = true};

    sDelObjInfo info;
    if (object.IsFolder()) {
        const auto flags = folderFlags_.find(&found->GetStore());
        if (flags == folderFlags_.end())
            info = kMayHoldBoth;
        else if (const auto own = flags->second->find(object.id); own != flags->second->end())
            info = {.hasDeleted = (own->second & 1) != 0, .hasExisting = (own->second & 2) != 0};
    }
    info.isDeleted = found->GetScannedType() == eFsType::Unknown ||
                     (found->GetObjectFlags(object) & vrfs_flag::kAnyLost) != 0;
    return info;
}

bool cDelObjInfoProvider::IsInView(const cFSObject &object) const
{
    if (mode_ == eViewMode::All)
        return true;
    const sDelObjInfo info = GetObjectInfo(object);
    return mode_ == eViewMode::Lost ? info.isDeleted || info.hasDeleted : !info.isDeleted || info.hasExisting;
}

} // namespace tessaro
