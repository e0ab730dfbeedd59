#include "scan/workers/raw/claimed_ranges.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "fs/core/walk.h"
#include "fs/detection/detect_manager.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/repair_names.h"
#include "scan/workers/raw/found_file.h"
#include "scan/workers/raw/raw_worker.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>

namespace tessaro::raw_scan {
namespace {

// Of a file on the disc whose image has these runs.
void AppendPiece(cExtentMap &runs, const cExtentMap &image, const sExtent &piece)
{
    uint64_t at = static_cast<uint64_t>(piece.volumeOffset), left = piece.IsSparse() ? 0 : piece.length;
    while (left > 0) {
        const sExtent *run = image.FindFloor(at);
        if (!run || run->IsSparse() || run->End() <= at)
            return;
        const uint64_t length = std::min(left, run->End() - at);
        runs.AppendRun(image.MapOffset(at), length);
        at += length;
        left -= length;
    }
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
        ClaimFolders(result);
        const std::vector<const cVRFSObjPtr *> objects = result.fileSystem->GetStore().GetObjects();
        ranges_.reserve(ranges_.size() + objects.size());
        for (const cVRFSObjPtr *object : objects) {
            if (!object->IsFile() || IsMadeByRepair(object->GetName(), object->GetSize()))
                continue;
            if ((object->flags & vrfs_flag::kDeleted) != 0) {
                // What is marked may be another file by now, which nobody has listed.
                if ((object->flags & vrfs_flag::kOverwritten) == 0)
                    NoteUnclaimed(object->GetRunList(), object->GetSize(), result.blockSize);
            } else if (result.isFormer || (object->flags & vrfs_flag::kOverwritten) != 0) {
                ClaimStart(*object, result);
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

// A folder rarely fills its cluster. Where a file begins in it, that was written over the rest.
void cClaimedRanges::ClaimFolders(const sScanResultEntry &volume)
{
    const uint64_t most = DivideUp(volume.blockSize, kBlockSize);
    for (const sExtent &run : volume.folders.GetExtents()) {
        const uint64_t end = (static_cast<uint64_t>(run.volumeOffset) + run.length) / kBlockSize;
        for (uint64_t first = end - run.length / kBlockSize; first < end; first += most) {
            if (const uint64_t count = std::min(most, end - first); !found_.IsRangeClaimed(first, count))
                ranges_.push_back({first, count});
        }
    }
}

void cClaimedRanges::ClaimStart(const cVRFSObjPtr &file, const sScanResultEntry &volume)
{
    const uint64_t sector = static_cast<uint64_t>(file.GetFirstRunStart()) / kBlockSize;
    if (found_.BeginsAsNamed(sector, Utf8ToWideText(file.GetName()))) {
        ranges_.push_back({sector, 1});
    } else if ((file.flags & vrfs_flag::kOverwritten) == 0) {
        NoteUnclaimed(file.GetRunList(), file.GetSize(), volume.blockSize);
        NoteFilesOnDisc(file, volume.fileSystem->GetRecord());
    }
}

void cClaimedRanges::NoteUnclaimed(const cExtentMap &runs, uint64_t size, uint32_t clusterSize)
{
    const uint64_t sector = static_cast<uint64_t>(runs.MapOffset(0)) / kBlockSize;
    if (found_.HasHeaderAt(sector))
        unclaimed_.emplace(sector, sUnclaimed{runs, size, clusterSize});
}

// For a file that is the image of a disc. Few large files have others inside, so it costs little to look for
// a disc there. It is mounted from the first piece of the image, where its folders are.
void cClaimedRanges::NoteFilesOnDisc(const cVRFSObjPtr &image, const sPartRecord &range)
{
    if (image.GetFirstRunStart() < 0)
        return;
    const cExtentMap imageRuns = image.GetRunList();
    const sExtent &run = imageRuns.GetExtents().front();
    const uint64_t first = static_cast<uint64_t>(run.volumeOffset) / kBlockSize;
    const uint64_t count = run.length / kBlockSize;
    sPartRecord place(*range.GetIO(), range.GetFirstBlock() + first, count);
    if (count <= kDiscDescriptor ||
        !found_.IsRangeClaimed(first + kDiscDescriptor, count - kDiscDescriptor) ||
        !ReadDiscDescriptor(*place.GetIO(), place.GetFirstBlock() + kDiscDescriptor))
        return;
    const std::unique_ptr<cVFS> disc = cVFSDetectManager().Detect(place);
    const std::optional<cFSObject> root = disc ? disc->GetObjectById(disc->GetRootId()) : std::nullopt;
    if (!root)
        return;
    WalkFolders(*disc, *root, [&](const sWalkStep &step) {
        const auto data = step.object.IsFolder() ? nullptr : disc->OpenObject(step.object);
        const cExtentMap *onDisc = data ? data->GetPlainRuns() : nullptr;
        if (!onDisc)
            return eWalk::Continue;
        cExtentMap runs;
        for (const sExtent &piece : onDisc->GetExtents())
            AppendPiece(runs, imageRuns, piece);
        NoteUnclaimed(runs, data->GetSize(), disc->GetBlockSize());
        return eWalk::Continue;
    });
}

bool cClaimedRanges::IsListed(const cFoundFile &found) const
{
    const auto [first, end] = unclaimed_.equal_range(found.GetSectorOf(0));
    return std::any_of(first, end, [&found](const auto &entry) {
        const auto &[runs, size, clusterSize] = entry.second;
        const bool endsWithIt = found.GetSize() == size || (!found.IsMeasured() && found.GetSize() > size &&
                                                            found.GetSize() - size < clusterSize);
        if (!endsWithIt)
            return false;
        cExtentMap listed = runs, same = found.GetExtents();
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
