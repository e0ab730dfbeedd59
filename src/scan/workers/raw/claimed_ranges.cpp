#include "scan/workers/raw/claimed_ranges.h"

#include "base/rounding.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/repair_names.h"

#include <algorithm>

namespace tessaro::raw_scan {

cClaimedRanges::cClaimedRanges(std::span<const sScanResultEntry> results, uint64_t lastStart)
{
    for (const sScanResultEntry &result : results) {
        // A volume may begin before the scanned range.
        if (static_cast<int64_t>(result.firstSector) <= static_cast<int64_t>(lastStart))
            CollectClaimedRanges(*result.fileSystem);
    }

    std::ranges::sort(ranges_, {}, &sSectorRun::first);
    if (ranges_.empty())
        return;
    auto last = ranges_.begin(); // of those that are merged
    for (const sSectorRun range : ranges_) {
        if (last->End() < range.first)
            *++last = range;
        else
            last->count = std::max(last->End(), range.End()) - last->first;
    }
    ranges_.erase(last + 1, ranges_.end());
}

void cClaimedRanges::CollectClaimedRanges(const cVirtualRFS &fileSystem)
{
    const std::vector<const cVRFSObjPtr *> objects = fileSystem.GetStore().GetObjects();
    ranges_.reserve(ranges_.size() + objects.size());
    for (const cVRFSObjPtr *object : objects) {
        if (!object->IsFile() || (object->flags & vrfs_flag::kDeleted) != 0 ||
            IsMadeByRepair(object->GetName(), object->GetSize()))
            continue;
        const cExtentMap runs = object->GetRunList();
        for (const sExtent &run : runs.GetExtents()) {
            if (run.IsSparse() || run.length == 0)
                continue;
            const auto start = static_cast<uint64_t>(run.volumeOffset);
            const uint64_t end = DivideUp(start + run.length, kBlockSize);
            ranges_.push_back({start / kBlockSize, end - start / kBlockSize});
        }
    }
}

sSectorRun cClaimedRanges::FindFrom(uint64_t sector) const
{
    const auto found = std::ranges::upper_bound(ranges_, sector, {}, &sSectorRun::End);
    return found == ranges_.end() ? sSectorRun{UINT64_MAX, 0} : *found;
}

} // namespace tessaro::raw_scan
