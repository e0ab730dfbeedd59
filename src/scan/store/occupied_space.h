// The places of a disk that belong to files which exist: what lay there before is lost. A worker marks the
// runs of live files, and gives vrfs_flag::kOverwritten to the deleted ones that have any of those places.

#pragma once

#include "base/bit_map.h"
#include "fs/core/reading/extent_map.h"
#include "scan/store/vrfs_storage.h"

#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

namespace tessaro {

// A block of the map belongs to the file that has its first byte, even if that ends there. So files beside
// each other do not overwrite each other.
class cOccupiedSpace {
public:
    // For the files of one volume, which begins at that byte. The map has its blocks.
    cOccupiedSpace(uint64_t sectorCount, int64_t start, uint64_t blockSize);
    // For several volumes, whose blocks may be of any size.
    explicit cOccupiedSpace(uint64_t sectorCount);

    void Mark(std::span<const sExtent> runs);
    void Mark(const cExtentMap &runs) { Mark(runs.GetExtents()); }
    bool HasAnyOf(std::span<const sExtent> runs) const;
    bool HasAnyOf(const cExtentMap &runs) const { return HasAnyOf(runs.GetExtents()); }
    void Free(std::span<const sExtent> runs);

    // A map of the same blocks, of which none is occupied.
    cOccupiedSpace MakeEmpty() const;

private:
    struct sBlocks {
        uint64_t first = 0;
        uint64_t count = 0;
    };

    cOccupiedSpace() = default;

    void Set(std::span<const sExtent> runs, bool isOccupied);
    sBlocks BlocksIn(const sExtent &run) const;

    uint64_t blockSize_ = 0;
    uint64_t shift_ = 0; // where the source begins in the map, whose first block is one of the volume's
    cBitMap blocks_;
};

// Files by their ids, each with a date of any kind.
using cDatedFiles = std::vector<std::pair<uint64_t, uint64_t>>;
// Of deleted files in one place the latest has the data. The others are flagged, and so are those whose place
// is occupied already; then all are marked. Files of the same date leave each other alone.
void FlagOverwrittenFiles(
    cVFSRSharedMemoryStorageV4 &store, cDatedFiles files, cOccupiedSpace &occupied,
    const std::function<cExtentMap(const cVRFSObjPtr &)> &getData = &cVRFSObjPtr::GetRunList);

} // namespace tessaro
