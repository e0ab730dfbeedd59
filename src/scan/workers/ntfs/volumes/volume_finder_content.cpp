// The part of cVolumeFinder that asks the files themselves where their volume begins, and that knows the
// copies of records by their originals.

#include "base/text/utf8.h"
#include "fs/ntfs/run_list.h"
#include "scan/workers/common/disk_clues.h"
#include "scan/workers/ntfs/volumes/volume_finder.h"

#include <algorithm>
#include <bitset>
#include <ranges>

namespace tessaro::ntfs_scan {
namespace {

constexpr size_t kMostPlacedByContent = 32; // each of these MFTs costs some hundred reads
constexpr uint64_t kUsualStarts[] = {0, 63, 2048, 65664, 1126400, 264292, 409640};
constexpr uint32_t kFewestToRefute = 8; // files, none of which ends where it should

// Whether both are records of one file.
bool AreTwins(const sFoundRecord &one, const sFoundRecord &other)
{
    return one.Reference() == other.Reference() && one.created == other.created && one.created != kNoTime;
}

// Whether the file's data ends where its record says, in a volume of this start and cluster size. Nothing
// when the file cannot tell, as one that is resident or compressed.
std::optional<bool> EndsInPlace(const sPartRecord &source, const sFoundPart &data, uint64_t start,
                                uint32_t clusterSize)
{
    std::vector<sNtfsRun> runs;
    if (data.isResident || data.unit != 0 || !CanTellItsEnd(data.size) ||
        !DecodeNtfsRunList(data.value, data.firstVcn, runs))
        return std::nullopt;
    const uint64_t vcn = data.size / clusterSize;
    const auto run =
        std::ranges::find_if(runs, [vcn](const sNtfsRun &one) { return vcn - one.vcn < one.length; });
    if (run == runs.end() || run->cluster == kSparse)
        return std::nullopt;
    const uint64_t cluster = static_cast<uint64_t>(run->cluster) + (vcn - run->vcn);
    return EndsInSector(source, data.size,
                        start + (cluster * clusterSize + data.size % clusterSize) / kBlockSize);
}

} // namespace

// The original may have lost its record 0, and with it the format time. Then the copy is known by its first
// files: their records stand once more outside any table, and their data is not where the copy has it.
bool cVolumeFinder::IsCopyOfUnclaimedTable(uint32_t index) const
{
    constexpr size_t kCompared = 32;
    const sVolumeCandidate &volume = volumes_[index];
    std::vector<uint32_t> own;
    for (uint32_t i = 0; i < records_.GetCount(); ++i) {
        if (records_[i].volume == index && records_[i].number >= kFirstUserNumber)
            own.push_back(i);
    }
    const auto isOriginal = [&](uint32_t other) {
        return records_[other].volume == sFoundRecord::kNoVolume &&
               std::ranges::any_of(own | std::views::take(kCompared),
                                   [&](uint32_t i) { return AreTwins(records_[i], records_[other]); });
    };
    return std::ranges::any_of(std::views::iota(0u, records_.GetCount()), isOriginal) &&
           CountEnds(own.front(), own.back() + 1, {volume.start, volume.clusterSize}).filesFound == 0;
}

// Whether the group holds the first record behind those of the system files.
bool cVolumeFinder::BeginsTable(const sRecordGroup &group) const
{
    return records_[group.first].number <= kFirstUserNumber &&
           records_[group.end - 1].number >= kFirstUserNumber;
}

// The groups from one beginning of an MFT to the next.
std::vector<std::span<cVolumeFinder::sRecordGroup>> cVolumeFinder::SplitAtTables()
{
    std::vector<std::span<sRecordGroup>> tables;
    for (auto first = groups_.begin(); first != groups_.end() && tables.size() < kMostPlacedByContent;) {
        const auto end =
            std::find_if(first + 1, groups_.end(), [this](const auto &one) { return BeginsTable(one); });
        tables.emplace_back(first, end);
        first = end;
    }
    return tables;
}

// The groups that are one piece of an MFT but for some lost records; the largest pieces first.
std::vector<std::span<cVolumeFinder::sRecordGroup>> cVolumeFinder::FindLargestPieces()
{
    std::vector<std::span<sRecordGroup>> pieces;
    for (auto first = groups_.begin(); first != groups_.end();) {
        const auto end = std::find_if(first + 1, groups_.end(), [first](const sRecordGroup &group) {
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

// The start of the last partition that begins before the group.
std::optional<uint64_t> cVolumeFinder::PartitionOf(const sRecordGroup &group)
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

uint32_t cVolumeFinder::ClusterSizeOf(std::span<const sRecordGroup> groups)
{
    const auto telling = std::ranges::find_if(groups, &sRecordGroup::clusterSize);
    return telling != groups.end() ? telling->clusterSize : kUsualClusterSize;
}

// Partitions that began alike have some indexes in the same clusters, so an MFT whose own indexes are lost
// would go to its neighbour. The ends of its files tell better.
bool cVolumeFinder::ProveStarts(cProgressNotifyTarget &progress)
{
    for (const std::span<sRecordGroup> piece : FindLargestPieces()) {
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
                ProveCopiesOf(first, {known->start, known->clusterSize});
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
void cVolumeFinder::ProveCopiesOf(const sRecordGroup &original, sShape shape)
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
bool cVolumeFinder::Repeats(const sRecordGroup &group, const sRecordGroup &other) const
{
    constexpr uint32_t kCompared = 32;
    for (uint32_t i = group.first; i < std::min(group.end, group.first + kCompared); ++i) {
        const uint64_t place = other.tablePosition + uint64_t{records_[i].number} * records_[i].Size();
        const uint32_t twin = records_.FindFrom(place / kBlockSize);
        if (twin < records_.GetCount() && records_[twin].sector == place / kBlockSize &&
            AreTwins(records_[i], records_[twin]))
            return true;
    }
    return false;
}

// The starts that anything speaks for, of the volume of this group.
std::set<uint64_t> cVolumeFinder::ProposeStarts(const sRecordGroup &group)
{
    constexpr uint64_t kUsualTableOffsets[] = {16 << 10, uint64_t{3} << 30}; // of Linux, of Windows
    constexpr size_t kMostOfAKind = 4;
    const uint64_t sector = records_[group.first].sector;

    std::set<uint64_t> starts(std::begin(kUsualStarts), std::end(kUsualStarts));
    starts.insert(PartitionOf(group).value_or(0));
    for (const uint64_t offset : kUsualTableOffsets)
        starts.insert((group.tablePosition - offset) / kBlockSize);
    const sVote vote = Vote(group);
    for (const sShape &shape : vote.shapes | std::views::reverse | std::views::take(kMostOfAKind))
        starts.insert(shape.start);
    const auto holds = [&](uint32_t i) { return CanHold(volumes_[i], sector); };
    for (const uint32_t i : ByScore() | std::views::filter(holds) | std::views::take(kMostOfAKind))
        starts.insert(volumes_[i].start);
    starts.erase(starts.upper_bound(sector), starts.end());
    return starts;
}

// The start from which most files end where they should, if half of them do. Of several that are as good, it
// is that of the partition, or else the nearest: the others are clones.
std::optional<cVolumeFinder::sShape> cVolumeFinder::FindShapeByEnds(std::span<const sRecordGroup> groups)
{
    constexpr uint32_t kFewestToProve = 2;
    std::optional<sShape> best;
    std::pair most(kFewestToProve, false);
    for (const uint64_t start : ProposeStarts(groups.front())) {
        const sShape shape{start, ClusterSizeOf(groups)};
        const sMatches ends = CountEnds(groups.front().first, groups.back().end, shape);
        const std::pair strength(ends.filesFound, start == PartitionOf(groups.front()));
        if (strength >= most && 2 * ends.filesFound >= ends.files) {
            most = strength;
            best = shape;
        }
    }
    return best;
}

// A volume for groups that agree on a start at which none begins yet.
void cVolumeFinder::AddVolumeOf(std::span<sRecordGroup> groups, sShape shape)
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
    for (sRecordGroup &group : groups) {
        if (!group.isAssigned && group.tablePosition == first.tablePosition &&
            CanBelong(group, volumes_[volume]))
            Assign(group, volume);
    }
}

// For the MFTs that no volume has taken. Where the start is not proven, a vote decides: on a disk without any
// other trace of a volume, and in a partition without one.
void cVolumeFinder::FindByUsualStarts()
{
    const bool isDiskBare = volumes_.empty();
    for (const std::span<sRecordGroup> piece : FindLargestPieces()) {
        if (!piece.front().isAssigned && piece.front().proven)
            AddVolumeOf(piece, *piece.front().proven);
    }
    for (const std::span<sRecordGroup> table : SplitAtTables()) {
        const sRecordGroup &first = table.front();
        if (first.isAssigned || first.proven || !(isDiskBare || BeginsTableOfBarePartition(first)))
            continue;
        const std::optional<sShape> shape = VoteByContent(table);
        if (shape && (isDiskBare || shape->start == PartitionOf(first)))
            AddVolumeOf(table, *shape);
    }
}

// No volume begins between the start of its partition and the group, and none is known to reach it.
bool cVolumeFinder::BeginsTableOfBarePartition(const sRecordGroup &group)
{
    const std::optional<uint64_t> partition = BeginsTable(group) ? PartitionOf(group) : std::nullopt;
    return partition && std::ranges::none_of(volumes_, [&](const sVolumeCandidate &volume) {
               return volume.score > 0 && CanHold(volume, records_[group.first].sector) &&
                      (volume.start >= *partition || volume.sectorCount != sVolumeCandidate::kUnknownSize);
           });
}

// Marks the records of an MFT that lies in a foreign volume and whose own start nothing names: from there,
// its files would hold the neighbours' data. It errs about one whose files have all been overwritten, and
// they are no loss.
void cVolumeFinder::RefuteGuesses()
{
    for (const std::span<sRecordGroup> piece : FindLargestPieces()) {
        const uint32_t first = piece.front().first;
        if (!piece.front().isGuessed)
            continue;
        const sVolumeCandidate &volume = volumes_[records_[first].volume];
        const sMatches ends = CountEnds(first, piece.back().end, {volume.start, volume.clusterSize});
        if (ends.files < kFewestToRefute || ends.filesFound != 0)
            continue;
        for (const sRecordGroup &group : piece | std::views::filter(&sRecordGroup::isGuessed)) {
            for (uint32_t i = group.first; i < group.end; ++i) {
                records_[i].flags |= sFoundRecord::kIsMisplaced;
                records_[i].flags &= static_cast<uint16_t>(~sFoundRecord::kIsInTable);
            }
        }
    }
}

// How many files begin at a header, and how many of them at one of the kind that their name promises.
cVolumeFinder::sMatches cVolumeFinder::CountHeaders(uint32_t first, uint32_t end, sShape shape) const
{
    sMatches matches;
    for (uint32_t i = first; fileTypes_ && i < end; ++i) {
        const sFoundRecord &record = records_[i];
        const uint64_t cluster = record.Is(sFoundRecord::kIsFolder) ? 0 : records_.FirstClusterOf(record);
        const uint64_t sector = shape.start + cluster * (shape.clusterSize / kBlockSize);
        if (cluster == 0 || !fileTypes_->HasHeaderAt(sector))
            continue;
        ++matches.files;
        const std::optional<sFoundPart> name = records_.FindPart(record, sFoundPart::Name);
        if (name && fileTypes_->IsTypeAt(sector, fileTypes_->TypeIdByFileName(Utf8ToWideText(name->name))))
            ++matches.filesFound;
    }
    return matches;
}

// Of the files that can tell, how many end where their records say. Files of one size end alike, and one
// would pass for the other: only the first of them is asked.
cVolumeFinder::sMatches cVolumeFinder::CountEnds(uint32_t first, uint32_t end, sShape shape) const
{
    constexpr uint32_t kEnough = 30; // each is a read
    sMatches matches;
    std::bitset<kBlockSize> asked;
    for (uint32_t i = first; i < end && matches.files < kEnough; ++i) {
        const std::optional<sFoundPart> data = records_.FindPart(records_[i], sFoundPart::Data);
        if (!data || asked[data->size % kBlockSize])
            continue;
        if (const std::optional<bool> ends = EndsInPlace(source_, *data, shape.start, shape.clusterSize)) {
            asked.set(data->size % kBlockSize);
            ++matches.files;
            matches.filesFound += *ends ? 1 : 0;
        }
        if (matches.files == kFewestToRefute && matches.filesFound == 0)
            break;
    }
    return matches;
}

// A file votes for the start from which a known kind of file begins in its first cluster, or from which its
// data ends where it should, if half of them do. Where files lie close together, one or another begins at a
// header from any start: so a header that fits the file's name counts twice, and no other one counts against
// the ends. Where no file can vote, an MFT is believed to be of the partition that it lies in.
std::optional<cVolumeFinder::sShape> cVolumeFinder::VoteByContent(std::span<const sRecordGroup> groups)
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
        const sMatches ends = CountEnds(first.first, groups.back().end, shape);
        const sMatches headers = CountHeaders(first.first, groups.back().end, shape);
        const bool isRefuted = ends.files >= kFewestToRefute && ends.filesFound == 0;
        const uint32_t votes = headers.filesFound + (isRefuted ? headers.filesFound : headers.files) +
                               (2 * ends.filesFound >= ends.files ? ends.filesFound : 0);
        const bool isBelieved = start == partition && ends.files == 0 && BeginsTable(first) &&
                                (first.tablePosition - start * kBlockSize) % shape.clusterSize == 0;
        if (votes > most || (isBelieved && !best)) {
            most = votes;
            best = shape;
        }
    }
    return best;
}

} // namespace tessaro::ntfs_scan
