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

    const auto known = folderFlags_.find(&found->GetStore());
    const auto flagsOf = [&](uint64_t folder) -> uint8_t {
        const auto flags = known->second->find(folder);
        return flags != known->second->end() ? flags->second : 0;
    };
    sDelObjInfo info;
    if (object.IsFolder()) {
        info = kMayHoldBoth;
        if (known != folderFlags_.end())
            info = {.hasDeleted = (flagsOf(object.id) & 1) != 0,
                    .hasExisting = (flagsOf(object.id) & 2) != 0};
    }
    const bool isInLostFolder = known != folderFlags_.end() && (flagsOf(object.parentId) & 4) != 0;
    info.isDeleted = isInLostFolder || found->GetScannedType() == eFsType::Unknown ||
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
