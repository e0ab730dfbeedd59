// Linking brings a folder into the tree only with a file in or below it. Folders that exist stand there even
// when they are empty.

#pragma once

#include "scan/store/vrfs_storage.h"

#include <cstdint>
#include <span>

namespace tessaro {

// For a store that is linked: adds those of the folders that are not lost, where their way up leads into the
// tree.
void LinkLiveFolders(cVFSRSharedMemoryStorageV4 &store, std::span<const uint64_t> ids);
// The same for all its folders.
void LinkLiveFolders(cVFSRSharedMemoryStorageV4 &store);

} // namespace tessaro
