// A copy of a failing disk has zeros in place of the sectors that could not be read. In the middle of a node
// or a table they pass for an empty file's record, a hole or free space.

#pragma once

#include "base/zeros.h"
#include "io/base_io.h"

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

} // namespace tessaro
