#include "scan/workers/common/empty_folders.h"

#include "fs/core/vfs.h"

namespace tessaro {

void LinkLiveFolders(cVFSRSharedMemoryStorageV4 &store, std::span<const uint64_t> ids)
{
    std::vector<cVRFSObjPtr *> path;
    for (const uint64_t id : ids) {
        path.assign(1, store.FindObject(id));
        if (!path[0] || !path[0]->IsFolder() || (path[0]->flags & vrfs_flag::kAnyLost) != 0)
            continue;
        while (path.size() < kMostFolderLevels && path.back() &&
               (path.back()->flags & vrfs_flag::kLinked) == 0)
            path.push_back(store.FindObject(path.back()->parent));
        if (path.size() == kMostFolderLevels || !path.back()) // it leads nowhere
            continue;
        for (size_t i = path.size() - 1; i > 0; --i)
            store.AddChild(*path[i], *path[i - 1]);
    }
}

void LinkLiveFolders(cVFSRSharedMemoryStorageV4 &store)
{
    std::vector<uint64_t> ids;
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        if (object->IsFolder())
            ids.push_back(object->GetId());
    }
    LinkLiveFolders(store, ids);
}

} // namespace tessaro
