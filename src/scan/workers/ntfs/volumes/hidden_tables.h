// Volumes that lie inside a mounted one: a partition was made anew, and the old boot sector is still there.
// The scan leaves out what the mounted volume uses, or believes to use. When something in the rest tells
// where another table lies, that is worth reading too.

#pragma once

#include "io/base_io.h"
#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/volume.h"

#include <cstdint>
#include <vector>

namespace tessaro::ntfs_scan {

// Where records should stand of tables that neither the scan nor the mounted volume has seen. The disk begins
// with the range.
std::vector<uint64_t> FindHiddenRecords(const cBaseIO &disk, const sVolumeCandidate &mounted,
                                        const cFoundStructures &found);

} // namespace tessaro::ntfs_scan
