#include "scan/workers/raw/claimed_ranges.h"

#include "scan/store/virtual_rfs.h"

#include <algorithm>

namespace tessaro::raw_scan {

cClaimedRanges::cClaimedRanges(std::span<const sScanResultEntry> results)
{
    for (const sScanResultEntry &result : results)
        CollectClaimedRanges(*result.fileSystem);

    std::ranges::sort(ranges_, {}, &sSectorRun::first);
    std::vector<sSectorRun> merged;
    for (const sSectorRun &range : ranges_) {
        if (merged.empty() || merged.back().End() < range.first)
            merged.push_back(range);
        else
            merged.back().count = std::max(merged.back().End(), range.End()) - merged.back().first;
    }
    ranges_ = std::move(merged);
}

void cClaimedRanges::CollectClaimedRanges(const cVirtualRFS &fileSystem)
{
    for (const cVRFSObjPtr *object : fileSystem.GetStore().GetObjects()) {
        if (!object->IsFile() || (object->flags & vrfs_flag::kDeleted) != 0)
            continue;
        const cExtentMap runs = object->GetRunList();
        for (const sExtent &run : runs.GetExtents()) {
            if (run.IsSparse() || run.length == 0)
                continue;
            const auto start = static_cast<uint64_t>(run.volumeOffset);
            const uint64_t end = (start + run.length + kBlockSize - 1) / kBlockSize;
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
