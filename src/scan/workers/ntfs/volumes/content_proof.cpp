#include "scan/workers/ntfs/volumes/content_proof.h"

#include "scan/workers/common/disk_clues.h"

#include <algorithm>
#include <ranges>

namespace tessaro::ntfs_scan {
namespace {

constexpr size_t kMostPlacedByContent = 32; // each of these MFTs costs some hundred reads
constexpr uint64_t kUsualStarts[] = {0, 63, 2048, 65664, 1126400, 264292, 409640};

// The groups that are one piece of an MFT but for some lost records; the largest pieces first.
std::vector<std::span<sRecordGroup>> FindLargestPieces(std::span<sRecordGroup> groups)
{
    std::vector<std::span<sRecordGroup>> pieces;
    for (auto first = groups.begin(); first != groups.end();) {
        const auto end = std::find_if(first + 1, groups.end(), [first](const sRecordGroup &group) {
            return group.tablePosition != first->tablePosition;
        });
        pieces.emplace_back(first, end);
        first = end;
    }
    std::ranges::stable_sort(pieces, std::greater(),
                             [](auto piece) { return piece.back().end - piece.front().first; });
    pieces.resize(std::min(pieces.size(), kMostPlacedByContent));
    return pieces;
}

uint32_t ClusterSizeOf(std::span<const sRecordGroup> groups)
{
    const auto telling = std::ranges::find_if(groups, &sRecordGroup::clusterSize);
    return telling != groups.end() ? telling->clusterSize : kUsualClusterSize;
}

} // namespace

cContentProof::cContentProof(cFoundRecords &records, std::span<sRecordGroup> groups,
                             const cRecordMatcher &matcher, const sPartRecord &source,
                             const std::vector<sVolumeCandidate> &volumes)
    : records_(records), groups_(groups), pieces_(FindLargestPieces(groups)), matcher_(matcher),
      source_(source), volumes_(volumes)
{
}

// The start of the last partition that begins before the group.
std::optional<uint64_t> cContentProof::PartitionOf(const sRecordGroup &group)
{
    if (!partitions_)
        partitions_ = FindPartitionStarts(source_);
    std::optional<uint64_t> partition;
    for (const uint64_t start : *partitions_) {
        if (start < records_[group.first].sector)
            partition = std::max(start, partition.value_or(0));
    }
    return partition;
}

// --- Before the groups are assigned

// Partitions that began alike have some indexes in the same clusters, so an MFT whose own indexes are lost
// would go to its neighbour. The ends of its files tell better.
bool cContentProof::ProveStarts(cProgressNotifyTarget &progress)
{
    for (const cGroups piece : pieces_) {
        if (!progress.ReportPercent(0))
            return false;
        const sRecordGroup &first = piece.front();
        if (first.proven)
            continue;
        const auto known = std::ranges::find_if(volumes_, [&first](const sVolumeCandidate &volume) {
            return volume.tablePositions.contains(first.tablePosition);
        });
        if (known != volumes_.end()) {
            if (!known->HasTable())
                ProveCopiesOf(first, known->GetShape());
        } else if (const std::optional<sShape> shape = FindShapeByEnds(piece)) {
            for (sRecordGroup &group : piece)
                group.proven = shape;
            ProveCopiesOf(first, *shape);
        }
    }
    return true;
}

// Shadow copies keep old pieces of the MFT and old indexes side by side, which would agree on a start of
// their own. What repeats the records of a partition's volume inside that partition is of that volume.
void cContentProof::ProveCopiesOf(const sRecordGroup &original, sShape shape)
{
    constexpr size_t kMostCompared = 16;
    if (PartitionOf(original) != shape.start)
        return;
    // A copy may hold records that the original has lost, and so tell of further copies.
    std::vector<const sRecordGroup *> known{&original};
    for (size_t i = 0; i < std::min(known.size(), kMostCompared); ++i) {
        for (sRecordGroup &group : groups_) {
            if (!group.proven && PartitionOf(group) == shape.start && Repeats(group, *known[i])) {
                group.proven = shape;
                known.push_back(&group);
            }
        }
    }
}

// Whether one of the group's first records stands in the other group's piece of an MFT too.
bool cContentProof::Repeats(const sRecordGroup &group, const sRecordGroup &other) const
{
    constexpr uint32_t kCompared = 32;
    for (uint32_t i = group.first; i < std::min(group.end, group.first + kCompared); ++i) {
        const uint64_t place = other.tablePosition + uint64_t{records_[i].number} * records_[i].Size();
        const uint32_t there = records_.FindFrom(place / kBlockSize);
        if (there < records_.GetCount() && records_[there].sector == place / kBlockSize &&
            records_[i].IsSameFileAs(records_[there]))
            return true;
    }
    return false;
}

// The starts that anything speaks for, of the volume of this group.
std::set<uint64_t> cContentProof::ProposeStarts(const sRecordGroup &group)
{
    constexpr uint64_t kUsualTableOffsets[] = {16 << 10, uint64_t{3} << 30}; // of Linux, of Windows
    constexpr size_t kMostOfAKind = 4;
    const uint64_t sector = records_[group.first].sector;

    std::set<uint64_t> starts(std::begin(kUsualStarts), std::end(kUsualStarts));
    starts.insert(PartitionOf(group).value_or(0));
    for (const uint64_t offset : kUsualTableOffsets)
        starts.insert((group.tablePosition - offset) / kBlockSize);
    const cRecordMatcher::sVote vote = matcher_.VoteByIndexes(group);
    for (const sShape &shape : vote.shapes | std::views::reverse | std::views::take(kMostOfAKind))
        starts.insert(shape.start);
    const auto holds = [&](uint32_t i) { return volumes_[i].CanHold(sector, source_.GetBlockCount()); };
    const std::vector<uint32_t> order = OrderByScore(volumes_);
    for (const uint32_t i : order | std::views::filter(holds) | std::views::take(kMostOfAKind))
        starts.insert(volumes_[i].start);
    starts.erase(starts.upper_bound(sector), starts.end());
    return starts;
}

// The start from which most files end where they should, if half of them do. The clones of a volume give as
// good ones: then the group's own is that of its partition, or else the last before it.
std::optional<sShape> cContentProof::FindShapeByEnds(cGroups groups)
{
    constexpr uint32_t kFewestToProve = 2;
    std::optional<sShape> best;
    std::pair most(kFewestToProve, false);
    for (const uint64_t start : ProposeStarts(groups.front())) {
        const sShape shape{start, ClusterSizeOf(groups)};
        const sTally ends = matcher_.CountEnds(groups.front().first, groups.back().end, shape);
        const std::pair strength(ends.found, start == PartitionOf(groups.front()));
        if (strength >= most && ends.HasHalf()) {
            most = strength;
            best = shape;
        }
    }
    return best;
}

// --- For the MFTs that no volume has taken

// Where the start is not proven, a vote decides: on a disk without any other trace of a volume, and in a
// partition without one.
void cContentProof::AddVolumes(cGroupOwners &owners)
{
    const bool isDiskBare = volumes_.empty();
    for (const cGroups piece : pieces_) {
        if (!owners.IsAssigned(piece.front()) && piece.front().proven)
            owners.AddVolumeOf(piece, *piece.front().proven);
    }
    for (const cGroups table : SplitAtTables()) {
        const sRecordGroup &first = table.front();
        if (owners.IsAssigned(first) || first.proven ||
            !(isDiskBare || (BeginsTable(first) && IsInBarePartition(first))))
            continue;
        const std::optional<sShape> shape = VoteByContent(table);
        if (shape && (isDiskBare || shape->start == PartitionOf(first)))
            owners.AddVolumeOf(table, *shape);
    }
}

// Whether the group holds the first record behind those of the system files.
bool cContentProof::BeginsTable(const sRecordGroup &group) const
{
    return records_[group.first].number <= kFirstUserNumber &&
           records_[group.end - 1].number >= kFirstUserNumber;
}

// The groups from one beginning of an MFT to the next.
std::vector<cContentProof::cGroups> cContentProof::SplitAtTables() const
{
    std::vector<cGroups> tables;
    for (auto first = groups_.begin(); first != groups_.end() && tables.size() < kMostPlacedByContent;) {
        const auto end =
            std::find_if(first + 1, groups_.end(), [this](const auto &one) { return BeginsTable(one); });
        tables.emplace_back(first, end);
        first = end;
    }
    return tables;
}

// No volume begins between the start of its partition and the group, and none is known to reach it.
bool cContentProof::IsInBarePartition(const sRecordGroup &group)
{
    const std::optional<uint64_t> partition = PartitionOf(group);
    return partition && std::ranges::none_of(volumes_, [&](const sVolumeCandidate &volume) {
               return volume.score > 0 &&
                      volume.CanHold(records_[group.first].sector, source_.GetBlockCount()) &&
                      (volume.start >= *partition || volume.sectorCount != sVolumeCandidate::kUnknownSize);
           });
}

// A file votes for the start from which a known kind of file begins in its first cluster, or from which its
// data ends where it should, if half of them do. Where files lie close together, one or another begins at a
// header from any start: so a header that fits the file's name counts twice, and no other one counts against
// the ends. Where no file can vote, an MFT is believed to be of the partition that it lies in.
std::optional<sShape> cContentProof::VoteByContent(cGroups groups)
{
    const sRecordGroup &first = groups.front();
    const std::optional<uint64_t> partition = PartitionOf(first);
    std::vector<uint64_t> starts{partition.value_or(0)};
    starts.insert(starts.end(), std::begin(kUsualStarts), std::end(kUsualStarts));

    std::optional<sShape> best;
    uint32_t most = 0;
    for (const uint64_t start : starts) {
        if (start > records_[first.first].sector)
            continue;
        const sShape shape{start, ClusterSizeOf(groups)};
        const sTally ends = matcher_.CountEnds(first.first, groups.back().end, shape);
        const sTally headers = matcher_.CountNamedHeaders(first.first, groups.back().end, shape);
        const uint32_t votes = headers.found + (ends.Refutes() ? headers.found : headers.asked) +
                               (ends.HasHalf() ? ends.found : 0);
        const bool isBelieved = start == partition && ends.asked == 0 && BeginsTable(first) &&
                                (first.tablePosition - start * kBlockSize) % shape.clusterSize == 0;
        if (votes > most || (isBelieved && !best)) {
            most = votes;
            best = shape;
        }
    }
    return best;
}

// --- After the groups are assigned

// From the start of a foreign volume the files would hold the neighbours' data. It errs about an MFT whose
// files have all been overwritten, and they are no loss.
void cContentProof::RefuteGuesses(std::span<const sRecordGroup *const> guessed)
{
    const auto isGuessed = [guessed](const sRecordGroup &group) {
        return std::ranges::binary_search(guessed, &group);
    };
    for (const cGroups piece : pieces_) {
        const uint32_t first = piece.front().first;
        if (!isGuessed(piece.front()))
            continue;
        const sShape shape = volumes_[records_[first].volume].GetShape();
        if (!matcher_.CountEnds(first, piece.back().end, shape).Refutes())
            continue;
        for (const sRecordGroup &group : piece | std::views::filter(isGuessed)) {
            for (uint32_t i = group.first; i < group.end; ++i) {
                records_[i].flags |= sFoundRecord::kIsMisplaced;
                records_[i].flags &= static_cast<uint16_t>(~sFoundRecord::kIsInTable);
            }
        }
    }
}

} // namespace tessaro::ntfs_scan
