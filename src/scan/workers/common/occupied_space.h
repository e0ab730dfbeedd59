// The places of a disk that belong to files which exist: what lay there before is lost.

#pragma once

#include "base/bit_map.h"
#include "fs/core/extent_map.h"
#include "io/base_io.h"

#include <algorithm>
#include <cstdint>

namespace tessaro::ntfs_scan {

class cOccupiedSpace {
public:
    // On a large disk places are told apart by the 4 KiB that nearly all clusters have, or the map alone
    // would take gigabytes.
    explicit cOccupiedSpace(uint64_t sectorCount) : blockSize_(sectorCount > kManySectors ? 4096 : kBlockSize)
    {
        blocks_.Create(sectorCount * kBlockSize / blockSize_, false);
    }

    void Mark(const cExtentMap &runs)
    {
        ForEachPlace(runs, [this](uint64_t first, uint64_t count) {
            blocks_.SetRange(first, count, true);
            return false;
        });
    }
    bool HasAnyOf(const cExtentMap &runs) const
    {
        return ForEachPlace(runs,
                            [this](uint64_t first, uint64_t count) { return blocks_.AnySet(first, count); });
    }

private:
    static constexpr uint64_t kManySectors = uint64_t{1} << 27;

    // Only blocks that lie in a run as a whole, until one is enough.
    template <class Visit> bool ForEachPlace(const cExtentMap &runs, const Visit &visit) const
    {
        return std::ranges::any_of(runs.GetExtents(), [&](const sExtent &run) {
            const auto place = static_cast<uint64_t>(run.volumeOffset);
            const uint64_t first = (place + blockSize_ - 1) / blockSize_;
            const uint64_t end = (place + run.length) / blockSize_;
            return !run.IsSparse() && first < end && visit(first, end - first);
        });
    }

    uint64_t blockSize_;
    cBitMap blocks_;
};

} // namespace tessaro::ntfs_scan
