// Takes over a mounted volume into the store of a result, by its reader's walk and the extents of its
// handles, so that a scan never shows less than browsing does. It is the heart of a worker's MapIntactVolume:
//
//   auto result = std::make_unique<cVirtualRFS>(eFsType::Jfs, mounted.GetRootId());
//   result->Mount(source);
//   auto space = ImportVolume(mounted, result->GetStore(), progress, {.occupied = &occupied});
//
// The mounted root becomes the store's root, whatever its id. Folders, files, links, further names and
// streams are put; a file that does not open is put with its size and does not open in the result either. A
// damaged folder costs only the entries that it lost. The tree is not linked yet.

#pragma once

#include "fs/core/vfs.h"
#include "scan/store/occupied_space.h"
#include "scan/store/vrfs_storage.h"

#include <functional>
#include <optional>
#include <span>

namespace tessaro {

struct sImportedObject {
    const cFSObject &object;
    uint64_t id;     // in the store; kNoObject for deleted entries and labels, which are not put
    uint64_t folder; // in the store
    std::span<const sExtent> extents;
};

// The id that an object of the mounted volume has in the store.
using cImportedId = std::function<uint64_t(const cFSObject &)>;

// What differs between file systems.
struct sImportRules {
    uint64_t objectsAtHalf = 100'000; // of the open-ended progress
    // False leaves the blocks of folders to the scan, which then finds the deleted entries in them.
    bool marksFolders = true;
    cOccupiedSpace *occupied = nullptr; // learns of all extents

    // Unless it is set, an object keeps the reader's id. For kNoObject, and when another object has the id
    // already, the store makes one up.
    cImportedId idOf = {};
    // How the extents of a handle that decodes them read. Without an answer such a file does not open.
    std::function<std::optional<sVRFSTransform>(const cObjectHandle &)> transformOf = {};
    // Sees every entry after it was put, the root first.
    std::function<void(const sImportedObject &)> onObject = {};
};

// Answers the volume's allocation units in which the objects lie; the worker adds those of other metadata.
// Nothing when there is no root, or the progress target asked to stop.
std::optional<sFreeSpaceHolder> ImportVolume(cVFS &mounted, cVFSRSharedMemoryStorageV4 &store,
                                             cProgressNotifyTarget &progress, const sImportRules &rules = {});

// For a worker that takes over a volume by its records, in the order of the disk, and misses some of them:
// lists the folders after all, so that those which lost entries say so in the result too. False when the
// progress target asked to stop.
bool MarkDamagedFolders(cVFS &mounted, cVFSRSharedMemoryStorageV4 &store, cProgressNotifyTarget &progress,
                        const cImportedId &idOf = {});

} // namespace tessaro
