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

    const auto flags = folderFlags_.find(&found->GetStore());
    const auto contentOf = [&](uint64_t folder) {
        if (flags == folderFlags_.end())
            return kMayHoldBoth;
        const auto own = flags->second->find(folder);
        const uint8_t bits = own == flags->second->end() ? 0 : own->second;
        return sDelObjInfo{.hasDeleted = (bits & 1) != 0, .hasExisting = (bits & 2) != 0};
    };
    sDelObjInfo info = object.IsFolder() ? contentOf(object.id) : sDelObjInfo();
    // What a former volume has is lost with it, though nobody had deleted it. Only its folder's flags tell.
    const sDelObjInfo around = contentOf(object.parentId);
    info.isDeleted = found->GetScannedType() == eFsType::Unknown ||
                     (found->GetObjectFlags(object) & vrfs_flag::kAnyLost) != 0 ||
                     (around.hasDeleted && !around.hasExisting);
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
