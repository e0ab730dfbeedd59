// The places of a disk that belong to somebody, such as the files which exist: what lay there before is lost.

#pragma once

#include "base/bit_map.h"
#include "fs/core/reading/extent_map.h"

#include <cstdint>
#include <span>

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

} // namespace tessaro
