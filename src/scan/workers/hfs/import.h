// Takes over a mounted volume: its catalog and attributes node by node, which also brings what a damaged
// index hides, its own five files in the folder ".metadata", and the deleted files that its journal
// remembers.

#pragma once

#include "fs/hfsplus/vhfsx.h"
#include "scan/store/vrfs_storage.h"
#include "scan/workers/hfs/volume_finder.h"

namespace tessaro::hfs_scan {

sVolumeRec DescribeMounted(cVHFSx &mounted);

// Answers the blocks that are used; nothing when the progress target asked to stop. The notes get the freed
// leaves of the trees, which the scan will not read, and the attributes in the journal.
std::optional<sFreeSpaceHolder> ImportMountedFS(cVHFSx &mounted, cVFSRSharedMemoryStorageV4 &store,
                                                cNotes &notes, cProgressNotifyTarget &progress);

} // namespace tessaro::hfs_scan
