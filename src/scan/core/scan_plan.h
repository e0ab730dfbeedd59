// Which sectors of a range are worth reading: all of them, or those that an intact volume does not use.

#pragma once

#include "fs/core/space/free_space.h"

#include <algorithm>
#include <cstdint>

namespace tessaro {

struct sSectorRun {
    uint64_t first = 0;
    uint64_t count = 0;

    uint64_t End() const { return first + count; }
};

class cScanPlan {
public:
    // Without a volume every sector is wanted. With one, what lies before its first unit is known to the
    // worker that mapped it, and everything behind the last is wanted.
    explicit cScanPlan(uint64_t sectorCount, sFreeSpaceHolder volume = {});

    // The first run of wanted sectors at or after `from`, cut at `limit`; its count is 0 when there is none.
    sSectorRun NextRun(uint64_t from, uint64_t limit = UINT64_MAX) const;
    // The same for reading: a gap so short that reading it is quicker than passing over it belongs to it.
    sSectorRun NextStretch(uint64_t from) const;

    uint64_t GetSectorCount() const { return sectorCount_; }

private:
    uint64_t sectorCount_;
    sFreeSpaceHolder volume_;
    uint64_t unitCount_ = 0; // those that begin in the range
};

} // namespace tessaro
