// A copy of a failing disk has zeros in place of the sectors that could not be read. In the middle of a node
// or a table they pass for an empty file's record, a hole or free space.

#pragma once

#include "base/zeros.h"
#include "io/base_io.h"

#include <algorithm>
#include <cstdint>
#include <span>

namespace tessaro {

// Whether any of the bytes lies in a sector of nothing but zeros. The block begins where a sector does.
inline bool HasLostSector(cByteView block, uint64_t first, uint64_t count)
{
    for (uint64_t sector = first - first % kBlockSize; sector < first + count; sector += kBlockSize) {
        if (IsZeroFilled(block.Sub(sector, kBlockSize)))
            return true;
    }
    return false;
}

// Reads a block of which some sectors may be bad. These are zeros then, too. False when nothing can be read.
template <class Read> bool ReadAroundLostSectors(const Read &read, uint64_t offset, std::span<uint8_t> block)
{
    if (read(offset, block))
        return true;
    std::ranges::fill(block, uint8_t{0});
    bool isAnyRead = false;
    for (size_t at = 0; at < block.size(); at += kBlockSize)
        isAnyRead |= read(offset + at, block.subspan(at, std::min<size_t>(kBlockSize, block.size() - at)));
    return isAnyRead;
}

} // namespace tessaro
