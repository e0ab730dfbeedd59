#include "scan/workers/ntfs/volumes/group_owners.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <ranges>
#include <tuple>

namespace tessaro::ntfs_scan {
namespace {

constexpr uint64_t kScoreOfInferred = 2;

} // namespace

std::vector<uint32_t> OrderByScore(const std::vector<sVolumeCandidate> &volumes)
{
    std::vector<uint32_t> order(volumes.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&volumes](uint32_t i) {
        return std::tuple(volumes[i].score, volumes[i].formatted);
    });
    return order;
}

cGroupOwners::cGroupOwners(cFoundRecords &records, std::span<const sRecordGroup> groups,
                           const cRecordMatcher &matcher, uint64_t rangeSectors,
                           std::vector<sVolumeCandidate> &volumes)
    : records_(records), groups_(groups), matcher_(matcher), rangeSectors_(rangeSectors), volumes_(volumes),
      byScore_(OrderByScore(volumes))
{
}

uint32_t cGroupOwners::AddVolume(sVolumeCandidate volume)
{
    volumes_.push_back(std::move(volume));
    byScore_ = OrderByScore(volumes_);
    return static_cast<uint32_t>(volumes_.size() - 1);
}

void cGroupOwners::Assign(const sRecordGroup &group, uint32_t volume)
{
    sVolumeCandidate &owner = volumes_[volume];
    // Without a table all we know of its pieces is what was found to fit.
    if (!owner.HasTable())
        owner.tablePositions.insert(group.tablePosition);
    const bool isInTable = owner.tablePositions.contains(group.tablePosition);
    for (uint32_t i = group.first; i < group.end; ++i) {
        records_[i].volume = static_cast<uint16_t>(volume);
        if (isInTable)
            records_[i].flags |= sFoundRecord::kIsInTable;
    }
}

// --- By what the records say

bool cGroupOwners::AssignByEvidence(cProgressNotifyTarget &progress)
{
    constexpr int kMostInferred = 6;
    int inferred = 0;
    do {
        for (size_t i = 0; i < groups_.size(); ++i) {
            if (!progress.ReportPercent(100.0 * static_cast<double>(i) / static_cast<double>(groups_.size())))
                return false;
            const std::optional<uint32_t> volume =
                IsAssigned(groups_[i]) ? std::nullopt : FindOwner(groups_[i]);
            if (volume)
                Assign(groups_[i], *volume);
        }
    } while (inferred++ < kMostInferred && AddVolumeByIndexes());
    return true;
}

std::optional<uint32_t> cGroupOwners::FindOwner(const sRecordGroup &group)
{
    const sFoundRecord &first = records_[group.first];
    std::optional<uint64_t> startInPlace;
    for (const uint32_t index : byScore_) {
        const sVolumeCandidate &volume = volumes_[index];
        if (volume.recordSize != first.Size() || !volume.tablePositions.contains(group.tablePosition))
            continue;
        if (group.CanBelongTo(volume))
            return index;
        startInPlace = startInPlace.value_or(volume.start);
    }

    // What speaks for a volume, the weightiest first. Volumes that are exactly alike match equally well; the
    // group is then of the one in which it lies, which is the last to begin before it.
    struct sFit {
        uint32_t foldersFound;
        bool isInPlace;
        uint32_t filesFound;
        bool canBelong;
        int64_t start;
        auto operator<=>(const sFit &) const = default;
    };
    std::optional<sFit> bestFit;
    uint32_t best = 0;
    for (const uint32_t index : byScore_) {
        const sVolumeCandidate &volume = volumes_[index];
        if (volume.recordSize != first.Size() || !volume.CanHold(first.sector, rangeSectors_) ||
            !group.CanBeginAt(volume.start))
            continue;
        const auto [folders, files] = matcher_.CountStarts(
            group.first, group.end,
            {volume.start, group.clusterSize != 0 ? group.clusterSize : volume.clusterSize});
        const sFit fit{folders.found, volume.start == startInPlace, files.found, group.CanBelongTo(volume),
                       static_cast<int64_t>(volume.start)};
        const bool hasKnownFiles = files.found > 0 && files.found >= (files.asked + 9) / 10;
        const bool fits = folders.asked > 0 ? folders.found > 0 : fit.isInPlace || hasKnownFiles;
        if (fits && fit > bestFit) {
            bestFit = fit;
            best = index;
        }
    }
    if (!bestFit || (!bestFit->isInPlace && FitsElsewhere(group, volumes_[best], bestFit->foldersFound)))
        return std::nullopt;
    return bestFit->canBelong ? best : FormerOf(best, group.clusterSize);
}

// Whether the group is rather of a volume that is not known yet: more of its folders find their indexes from
// another start; or as many do, and it stands behind that start where this volume has its own table.
bool cGroupOwners::FitsElsewhere(const sRecordGroup &group, const sVolumeCandidate &volume,
                                 uint32_t foldersFound) const
{
    constexpr size_t kMostRivals = 16; // the last to begin before the group
    const cRecordMatcher::sVote vote = matcher_.VoteByIndexes(group);
    return std::ranges::any_of(
        vote.shapes | std::views::reverse | std::views::take(kMostRivals), [&](const sShape &shape) {
            if (shape.start == volume.start)
                return false;
            const uint32_t there = matcher_.CountStarts(group.first, group.end, shape).folders.found;
            const uint64_t shift = (shape.start - volume.start) * kBlockSize;
            return there > foldersFound ||
                   (there == foldersFound && volume.tablePositions.contains(group.tablePosition - shift));
        });
}

// The volume that had the same start before this one was formatted; it is added when it is not known yet.
uint32_t cGroupOwners::FormerOf(uint32_t volume, uint32_t clusterSize)
{
    const sVolumeCandidate &later = volumes_[volume];
    sVolumeCandidate former{.origin = eOrigin::Indexes,
                            .score = kScoreOfInferred,
                            .start = later.start,
                            .sectorCount = std::min(later.sectorCount, later.ownSectors),
                            .clusterSize = clusterSize != 0 ? clusterSize : later.clusterSize,
                            .recordSize = later.recordSize,
                            .replaced = later.formatted != 0 ? later.formatted + kSecond : UINT64_MAX};
    const auto isSame = [&former](const sVolumeCandidate &other) {
        return other.GetShape() == former.GetShape() && other.recordSize == former.recordSize &&
               other.replaced == former.replaced;
    };
    const auto known = std::ranges::find_if(volumes_, isSame);
    return known != volumes_.end() ? static_cast<uint32_t>(known - volumes_.begin())
                                   : AddVolume(std::move(former));
}

// Adds the volume on which most folders agree. False when none tells of a new one.
bool cGroupOwners::AddVolumeByIndexes()
{
    constexpr size_t kMostShapes = 100'000;
    if (volumes_.size() >= kMostVolumes)
        return false;
    std::map<std::pair<sShape, uint32_t>, uint32_t> votes; // by shape and record size
    for (const sRecordGroup &group : groups_) {
        if (votes.size() >= kMostShapes)
            break;
        if (IsAssigned(group))
            continue;
        const cRecordMatcher::sVote vote = matcher_.VoteByIndexes(group);
        for (const sShape &shape : vote.shapes)
            votes[{shape, records_[group.first].Size()}] += vote.folders;
    }
    const auto isInferred = [](const sVolumeCandidate &volume, const std::pair<sShape, uint32_t> &kind) {
        return volume.origin == eOrigin::Indexes && kind == std::pair(volume.GetShape(), volume.recordSize);
    };
    // A volume that is known already gets no votes: these groups were tried against it and did not fit.
    std::erase_if(votes, [&](const auto &entry) {
        return std::ranges::any_of(volumes_, [&](const sVolumeCandidate &volume) {
            return isInferred(volume, entry.first) && volume.sectorCount == sVolumeCandidate::kUnknownSize;
        });
    });
    if (votes.empty())
        return false;

    // Where several shapes have as many votes:
    //
    //   One folder alone finds its index with every cluster size, from another start for each. Then the size
    //   is taken that most volumes have.
    //
    //   A folder also finds its index from the starts of exactly alike volumes before its own, but not from
    //   those behind. So the votes are all of the last of these volumes.
    const auto strength = [](const auto &entry) {
        const sShape &shape = entry.first.first;
        return std::tuple(entry.second, shape.clusterSize == kUsualClusterSize,
                          static_cast<int64_t>(shape.start));
    };
    const auto kind = std::ranges::max_element(votes, {}, strength)->first;
    const auto former =
        std::ranges::find_if(volumes_, [&](const auto &volume) { return isInferred(volume, kind); });
    if (former != volumes_.end()) { // it was larger than the volume that took its place
        former->sectorCount = sVolumeCandidate::kUnknownSize;
        return true;
    }
    AddVolume({.origin = eOrigin::Indexes,
               .score = kScoreOfInferred,
               .start = kind.first.start,
               .clusterSize = kind.first.clusterSize,
               .recordSize = kind.second});
    return true;
}

void cGroupOwners::AddVolumeOf(std::span<const sRecordGroup> groups, sShape shape)
{
    const sRecordGroup &first = groups.front();
    if (volumes_.size() >= kMostVolumes ||
        std::ranges::count(volumes_, shape.start, &sVolumeCandidate::start) != 0)
        return;
    const uint32_t volume = AddVolume({.origin = eOrigin::UsualStart,
                                       .score = kScoreOfInferred,
                                       .start = shape.start,
                                       .clusterSize = shape.clusterSize,
                                       .recordSize = records_[first.first].Size()});
    for (const sRecordGroup &group : groups) {
        if (!IsAssigned(group) && group.tablePosition == first.tablePosition &&
            group.CanBelongTo(volumes_[volume]))
            Assign(group, volume);
    }
}

// --- By their place

// A group that tells nothing of its volume belongs to one in which it lies; of several, to the last that was
// formatted before it was written, and where that is not known, to the last that begins before it.
std::vector<const sRecordGroup *> cGroupOwners::AssignByPlace()
{
    std::vector<bool> isSure(volumes_.size());
    for (size_t i = 0; i < volumes_.size(); ++i)
        isSure[i] = volumes_[i].score > 0;
    for (const sRecordGroup &group : groups_) {
        if (IsAssigned(group))
            isSure[records_[group.first].volume] = true;
    }

    std::vector<uint32_t> order = byScore_;
    std::erase_if(order, [&](uint32_t i) { return !isSure[i]; });
    std::ranges::stable_sort(order, std::greater(), [this](uint32_t i) {
        return std::tuple(volumes_[i].formatted, static_cast<int64_t>(volumes_[i].start));
    });
    std::vector<const sRecordGroup *> assigned;
    for (const sRecordGroup &group : groups_) {
        if (IsAssigned(group))
            continue;
        const sFoundRecord &first = records_[group.first];
        const auto holds = [&](uint32_t i) {
            return volumes_[i].CanHold(first.sector, rangeSectors_) &&
                   volumes_[i].recordSize == first.Size() && group.CanBeginAt(volumes_[i].start);
        };
        const auto last = std::ranges::find_if(order, holds);
        if (last == order.end())
            continue;
        const auto fitting = std::ranges::find_if(
            order, [&](uint32_t i) { return holds(i) && group.CanBelongTo(volumes_[i]); });
        Assign(group, fitting != order.end() ? *fitting : FormerOf(*last, group.clusterSize));
        assigned.push_back(&group);
    }
    return assigned;
}

} // namespace tessaro::ntfs_scan
