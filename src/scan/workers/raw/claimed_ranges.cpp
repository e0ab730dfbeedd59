#include "scan/workers/raw/claimed_ranges.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "scan/core/volume_history.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/repair_names.h"
#include "scan/workers/raw/found_file.h"
#include "scan/workers/raw/raw_worker.h"

#include <algorithm>

namespace tessaro::raw_scan {
namespace {

// Whether files were seen in it because a volume begins there. Few have any, so it is cheap to ask for the
// volume last.
bool IsImageWithFiles(const cVRFSObjPtr &file, const sPartRecord &range, const cVRFSUniScanWorkerIRaw &found)
{
    if ((file.flags & vrfs_flag::kOverwritten) != 0 || file.GetFirstRunStart() < 0)
        return false;
    const cExtentMap runs = file.GetRunList();
    const uint64_t first = static_cast<uint64_t>(file.GetFirstRunStart()) / kBlockSize;
    const auto holdsFiles = [&](const sExtent &run) { // behind its first sector, where itself may begin
        return !run.IsSparse() && run.length > kBlockSize &&
               found.IsRangeClaimed(static_cast<uint64_t>(run.volumeOffset) / kBlockSize + 1,
                                    (run.length - 1) / kBlockSize);
    };
    return std::ranges::any_of(runs.GetExtents(), holdsFiles) &&
           !FindVolumesIn(runs, {&first, 1}, range).empty();
}

} // namespace

cClaimedRanges::cClaimedRanges(std::span<const sScanResultEntry> results, const cVRFSUniScanWorkerIRaw &found,
                               uint64_t lastStart)
    : found_(found)
{
    for (const sScanResultEntry &result : results) {
        // A volume may begin before the scanned range.
        if (static_cast<int64_t>(result.firstSector) > static_cast<int64_t>(lastStart))
            continue;
        Claim(result.folders);
        const std::vector<const cVRFSObjPtr *> objects = result.fileSystem->GetStore().GetObjects();
        ranges_.reserve(ranges_.size() + objects.size());
        for (const cVRFSObjPtr *object : objects) {
            if (!object->IsFile() || IsMadeByRepair(object->GetName(), object->GetSize()))
                continue;
            if ((object->flags & vrfs_flag::kDeleted) != 0) {
                NoteUnclaimed(*object, result.blockSize);
            } else if (result.isFormer) {
                ClaimFormer(*object, result);
            } else {
                Claim(object->GetRunList());
            }
        }
    }
    JoinRanges();
}

void cClaimedRanges::Claim(const cExtentMap &runs)
{
    for (const sExtent &run : runs.GetExtents()) {
        if (run.IsSparse() || run.length == 0)
            continue;
        const auto start = static_cast<uint64_t>(run.volumeOffset);
        const uint64_t end = DivideUp(start + run.length, kBlockSize);
        ranges_.push_back({start / kBlockSize, end - start / kBlockSize});
    }
}

void cClaimedRanges::ClaimFormer(const cVRFSObjPtr &file, const sScanResultEntry &volume)
{
    const uint64_t sector = static_cast<uint64_t>(file.GetFirstRunStart()) / kBlockSize;
    if (found_.BeginsAsNamed(sector, Utf8ToWideText(file.GetName())))
        ranges_.push_back({sector, 1});
    else if (IsImageWithFiles(file, volume.fileSystem->GetRecord(), found_))
        Claim(file.GetRunList());
    else
        NoteUnclaimed(file, volume.blockSize);
}

// What is marked may be another file by now, which nobody has listed.
void cClaimedRanges::NoteUnclaimed(const cVRFSObjPtr &file, uint32_t clusterSize)
{
    const uint64_t sector = static_cast<uint64_t>(file.GetFirstRunStart()) / kBlockSize;
    if (found_.HasHeaderAt(sector) && (file.flags & vrfs_flag::kOverwritten) == 0)
        unclaimed_.emplace(sector, sUnclaimed{&file, clusterSize});
}

bool cClaimedRanges::IsListed(const cFoundFile &found) const
{
    const auto [first, end] = unclaimed_.equal_range(found.GetSectorOf(0));
    return std::any_of(first, end, [&found](const auto &entry) {
        const auto &[file, clusterSize] = entry.second;
        const uint64_t size = file->GetSize();
        const bool endsWithIt = found.GetSize() == size || (!found.IsMeasured() && found.GetSize() > size &&
                                                            found.GetSize() - size < clusterSize);
        if (!endsWithIt)
            return false;
        cExtentMap listed = file->GetRunList(), same = found.GetExtents();
        listed.TruncateAt(size);
        same.TruncateAt(size);
        return std::ranges::equal(listed.GetExtents(), same.GetExtents());
    });
}

void cClaimedRanges::JoinRanges()
{
    std::ranges::sort(ranges_, {}, &sSectorRun::first);
    if (ranges_.empty())
        return;
    auto last = ranges_.begin(); // of those that are joined
    for (const sSectorRun range : ranges_) {
        if (last->End() < range.first)
            *++last = range;
        else
            last->count = std::max(last->End(), range.End()) - last->first;
    }
    ranges_.erase(last + 1, ranges_.end());
}

sSectorRun cClaimedRanges::FindFrom(uint64_t sector) const
{
    const auto found = std::ranges::upper_bound(ranges_, sector, {}, &sSectorRun::End);
    return found == ranges_.end() ? sSectorRun{UINT64_MAX, 0} : *found;
}

} // namespace tessaro::raw_scan
