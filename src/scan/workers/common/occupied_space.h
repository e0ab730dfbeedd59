// The places of a disk that belong to files which exist: what lay there before is lost. A worker marks the
// runs of live files, and gives vrfs_flag::kOverwritten to the deleted ones that have any of those places.

#pragma once

#include "base/bit_map.h"
#include "fs/core/reading/extent_map.h"

#include <cstdint>
#include <span>

namespace tessaro {

// Only blocks that lie in a run as a whole count, so files that share a block do not overwrite each other.
class cOccupiedSpace {
public:
    explicit cOccupiedSpace(uint64_t sectorCount);

    void Mark(std::span<const sExtent> runs);
    void Mark(const cExtentMap &runs) { Mark(runs.GetExtents()); }
    bool HasAnyOf(const cExtentMap &runs) const;

private:
    struct sBlocks {
        uint64_t first = 0;
        uint64_t count = 0;
    };
    sBlocks BlocksIn(const sExtent &run) const;

    uint64_t blockSize_;
    cBitMap blocks_;
};

} // namespace tessaro
