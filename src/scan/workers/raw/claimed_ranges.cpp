#include "scan/workers/raw/claimed_ranges.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "rawdetect/name_check.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/repair_names.h"

#include <algorithm>

namespace tessaro::raw_scan {

namespace {

bool BeginsAsNamed(const cVRFSObjPtr &file, const cIRawDetect &detector)
{
    const int64_t start = file.GetFirstRunStart();
    const uint32_t type =
        start < 0 ? 0 : detector.GetFindings().GetTypeAt(static_cast<uint64_t>(start) / kBlockSize);
    return type != 0 && IsCompatible(Utf8ToWideText(file.GetName()), detector.GetExtensionById(type));
}

} // namespace

cClaimedRanges::cClaimedRanges(std::span<const sScanResultEntry> results, const cIRawDetect &detector,
                               uint64_t lastStart)
{
    for (const sScanResultEntry &result : results) {
        // A volume may begin before the scanned range.
        if (static_cast<int64_t>(result.firstSector) > static_cast<int64_t>(lastStart))
            continue;
        CollectClaimedRanges(*result.fileSystem, [&](const cVRFSObjPtr &file) {
            if (!result.isFormer)
                return eClaim::All;
            if (BeginsAsNamed(file, detector))
                return eClaim::Beginning;
            if (const int64_t start = file.GetFirstRunStart(); start >= 0)
                formerFiles_.insert({static_cast<uint64_t>(start) / kBlockSize, file.GetSize()});
            return eClaim::Nothing;
        });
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

template <class Choice>
void cClaimedRanges::CollectClaimedRanges(const cVirtualRFS &fileSystem, const Choice &choose)
{
    const std::vector<const cVRFSObjPtr *> objects = fileSystem.GetStore().GetObjects();
    ranges_.reserve(ranges_.size() + objects.size());
    for (const cVRFSObjPtr *object : objects) {
        if (!object->IsFile() || (object->flags & vrfs_flag::kDeleted) != 0 ||
            IsMadeByRepair(object->GetName(), object->GetSize()))
            continue;
        const eClaim claim = choose(*object);
        if (claim == eClaim::Nothing)
            continue;
        cExtentMap runs = object->GetRunList();
        if (claim == eClaim::Beginning)
            runs.TruncateAt(kBlockSize);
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
