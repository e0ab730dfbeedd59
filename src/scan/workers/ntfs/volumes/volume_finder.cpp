#include "scan/workers/ntfs/volumes/volume_finder.h"

#include "fs/ntfs/run_list.h"
#include "io/base_io.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <ranges>
#include <tuple>

namespace tessaro::ntfs_scan {
namespace {

// Limits that only forged disks reach.
constexpr size_t kMostTables = 1000;
constexpr size_t kMostTableExtensions = 1000;
constexpr uint32_t kMostConfirming = 100'000; // and so many are enough to compare two volumes by

constexpr int kMostInferred = 6;

constexpr uint32_t kFewestConfirming = 17;

// Where a table would begin if the record stood in its first piece.
uint64_t TablePositionOf(const sFoundRecord &record)
{
    return record.sector * kBlockSize - uint64_t{record.number} * record.Size();
}

} // namespace

cVolumeFinder::cVolumeFinder(cFoundStructures &found, const sPartRecord &source,
                             const cFileByTypeInfoProvider *fileTypes, std::vector<sVolumeCandidate> &volumes)
    : found_(found), records_(found.records), source_(source), sourceSectors_(source.GetBlockCount()),
      fileTypes_(fileTypes), volumes_(volumes)
{
    for (const sFoundIndex &index : found_.indexes) {
        if (index.isFirst)
            firstIndexes_.emplace_back(index.folder, index.sector);
    }
    std::ranges::sort(firstIndexes_);
}

bool cVolumeFinder::Find(cProgressNotifyTarget &progress)
{
    FindTables();
    ClaimTables();
    FindSizes();
    if (DropCopiedTables())
        ClaimTables();
    AddBootSectors();
    CollectGroups();
    bool isWanted = ProveStarts(progress) && AssignGroups(progress);
    for (int i = 0; i < kMostInferred && isWanted && FindByIndexes(); ++i)
        isWanted = AssignGroups(progress);
    if (!isWanted)
        return false;
    FindByUsualStarts();
    AssignByPlace();
    RefuteGuesses();
    FindSizes();
    for (sVolumeCandidate &volume : volumes_) {
        if (volume.origin >= eOrigin::Indexes && volume.sectorCount == sVolumeCandidate::kUnknownSize)
            volume.sectorCount = sourceSectors_ - volume.start;
    }
    return true;
}

uint32_t cVolumeFinder::AddVolume(sVolumeCandidate volume)
{
    volumes_.push_back(std::move(volume));
    return static_cast<uint32_t>(volumes_.size() - 1);
}

// The order in which they are asked for records.
const std::vector<uint32_t> &cVolumeFinder::ByScore()
{
    if (byScore_.size() != volumes_.size()) {
        byScore_.resize(volumes_.size());
        std::iota(byScore_.begin(), byScore_.end(), 0);
        std::ranges::stable_sort(byScore_, std::greater(), [this](uint32_t i) {
            return std::tuple(volumes_[i].score, volumes_[i].formatted);
        });
    }
    return byScore_;
}

// --- Volumes whose table describes itself

void cVolumeFinder::FindTables()
{
    for (uint32_t i = 0; i < records_.GetCount() && tableExtensions_.size() < kMostTableExtensions; ++i) {
        const sFoundRecord &record = records_[i];
        if (record.Is(sFoundRecord::kIsExtension) && RecordNumberOf(record.owner) == 0 &&
            records_.FindPart(record, sFoundPart::Data))
            tableExtensions_.push_back(i);
    }

    // The record stands at the start of the table, or else of the mirror.
    for (const sFoundTable &table :
         std::span(found_.tables).first(std::min(found_.tables.size(), kMostTables))) {
        if (table.clusterSize == 0)
            continue;
        TryTable(table, table.firstCluster);
        if (table.mirrorCluster != 0 && table.mirrorCluster != table.firstCluster)
            TryTable(table, table.mirrorCluster);
    }
}

// Tries the volume in which this copy of record 0 would stand in the given cluster.
void cVolumeFinder::TryTable(const sFoundTable &table, uint64_t cluster)
{
    const uint64_t start = table.sector - cluster * (table.clusterSize / kBlockSize);
    cExtentMap places = MapTable(table, start);
    const uint32_t confirming = CountConfirming(places, table.recordSize);
    // A new volume has too few records to be sure by them alone.
    const auto isOfBootSector = [&](const sFoundBootSector &boot) {
        return boot.IsOf(start, table.clusterSize) &&
               boot.geometry.mftOffset == table.firstCluster * table.clusterSize;
    };
    const bool isSure = confirming >= kFewestConfirming;
    if (!isSure && std::ranges::none_of(found_.bootSectors, isOfBootSector))
        return;

    const auto isSame = [&](const sVolumeCandidate &other) {
        return other.start == start && other.clusterSize == table.clusterSize &&
               other.recordSize == table.recordSize && other.formatted == table.formatted;
    };
    const auto known = std::ranges::find_if(volumes_, isSame);
    if (known == volumes_.end() && volumes_.size() < kMostVolumes) {
        AddVolume({.origin = isSure ? eOrigin::Table : eOrigin::BootSector,
                   .score = isSure ? confirming : 1,
                   .start = start,
                   .clusterSize = table.clusterSize,
                   .recordSize = table.recordSize,
                   .formatted = table.formatted,
                   .table = std::move(places)});
    } else if (known != volumes_.end() && known->score < confirming) { // an older copy of the record
        known->score = confirming;
        known->table = std::move(places);
    }
}

cExtentMap cVolumeFinder::MapTable(const sFoundTable &table, uint64_t start) const
{
    cExtentMap places;
    std::vector<sNtfsRun> runs;
    const auto takePieces = [&](const sFoundRecord &record) {
        const auto data = records_.FindPart(record, sFoundPart::Data);
        if (!data || data->isResident || !DecodeNtfsRunList(data->value, data->firstVcn, runs))
            return;
        for (const sNtfsRun &run : runs) {
            const uint64_t place =
                start * kBlockSize + static_cast<uint64_t>(run.cluster) * table.clusterSize;
            if (run.cluster != kSparse && place / kBlockSize < sourceSectors_ && run.length <= sourceSectors_)
                places.InsertRun(run.vcn * table.clusterSize, static_cast<int64_t>(place),
                                 run.length * table.clusterSize);
        }
    };
    takePieces(records_[records_.FindFrom(table.sector)]);

    // A table in many pieces is described by further records, which stand in the pieces that are known.
    std::vector<uint32_t> rest = tableExtensions_;
    const auto isKnown = [&](uint32_t index) {
        const sFoundRecord &record = records_[index];
        const bool stands = places.MapOffset(uint64_t{record.number} * table.recordSize) ==
                            static_cast<int64_t>(record.sector * kBlockSize);
        if (stands)
            takePieces(record);
        return stands;
    };
    while (std::erase_if(rest, isKnown) != 0) {
    }
    return places;
}

// How many records stand where the table has them.
uint32_t cVolumeFinder::CountConfirming(const cExtentMap &table, uint32_t recordSize) const
{
    constexpr uint32_t kFirstThatCounts = 4; // those before also stand in the mirror
    uint32_t confirming = 0;
    uint32_t seen = 0;
    for (const sExtent &piece : table.GetExtents()) {
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        for (uint32_t i = records_.FindFrom(place / kBlockSize);
             i < records_.GetCount() && records_[i].sector * kBlockSize < place + piece.length &&
             seen < kMostConfirming;
             ++i, ++seen) {
            const sFoundRecord &record = records_[i];
            const uint64_t number = (record.sector * kBlockSize - place + piece.fileOffset) / recordSize;
            if (record.Size() == recordSize && number >= kFirstThatCounts &&
                (record.number == kNoNumber || record.number == number))
                ++confirming;
        }
    }
    return confirming;
}

// Gives each record to the volume in whose MFT it stands, the newest volume first. Earlier assignments are
// undone.
void cVolumeFinder::ClaimTables()
{
    for (uint32_t i = 0; i < records_.GetCount(); ++i) {
        records_[i].volume = sFoundRecord::kNoVolume;
        records_[i].flags &= static_cast<uint16_t>(~(sFoundRecord::kIsInTable | sFoundRecord::kIsMisplaced));
    }
    std::vector<uint32_t> byAge(volumes_.size());
    std::iota(byAge.begin(), byAge.end(), 0);
    std::ranges::stable_sort(byAge, std::greater(), [this](uint32_t i) { return volumes_[i].formatted; });
    for (const uint32_t volume : byAge)
        ClaimTable(volume);
}

void cVolumeFinder::ClaimTable(uint32_t volume)
{
    sVolumeCandidate &owner = volumes_[volume];
    owner.AddTablePositions();
    for (const sExtent &piece : owner.table.GetExtents()) {
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        for (uint32_t i = records_.FindFrom(place / kBlockSize);
             i < records_.GetCount() && records_[i].sector * kBlockSize < place + piece.length; ++i) {
            sFoundRecord &record = records_[i];
            const uint64_t number =
                (record.sector * kBlockSize - place + piece.fileOffset) / owner.recordSize;
            if (record.volume != sFoundRecord::kNoVolume || record.Size() != owner.recordSize ||
                (record.number != kNoNumber && record.number != number) || number >= kNoNumber)
                continue;
            record.number = static_cast<uint32_t>(number);
            record.volume = static_cast<uint16_t>(volume);
            record.flags |= sFoundRecord::kIsInTable;
        }
    }
}

// Tells the copies of an MFT in shadow copies from the clones of a volume, which have its format time too. It
// errs about a clone that overlaps its original and has lost its boot sectors and most of its indexes.
bool cVolumeFinder::DropCopiedTables()
{
    struct sProof {
        bool isVolume; // whatever other tables there are
        uint32_t indexes;
        bool beginsInRange;
        uint64_t score;
        auto operator<=>(const sProof &) const = default;
    };
    const auto sectorOfTable = [](const sVolumeCandidate &volume) {
        return static_cast<uint64_t>(volume.table.MapOffset(0)) / kBlockSize;
    };
    std::vector<sProof> proofs;
    for (const sVolumeCandidate &volume : volumes_) {
        const sExtent *piece = volume.table.FindFloor(0);
        const uint64_t first = sectorOfTable(volume);
        const sMatches matches = CountMatches(
            records_.FindFrom(first), records_.FindFrom(first + (piece ? piece->length : 0) / kBlockSize),
            {volume.start, volume.clusterSize});
        proofs.push_back({.isVolume = volume.origin == eOrigin::Mounted || HasBootSector(volume) ||
                                      2 * matches.foldersFound > matches.folders,
                          .indexes = matches.foldersFound,
                          .beginsInRange = volume.start < sourceSectors_,
                          .score = volume.score});
    }

    std::vector<uint32_t> copies;
    for (uint32_t i = 0; i < volumes_.size(); ++i) {
        const auto isOriginal = [&](size_t other) {
            return proofs[other] > proofs[i] && volumes_[other].formatted == volumes_[i].formatted &&
                   CanHold(volumes_[other], sectorOfTable(volumes_[i]));
        };
        if (proofs[i].isVolume || volumes_[i].formatted == 0)
            continue;
        if (std::ranges::any_of(std::views::iota(size_t{0}, volumes_.size()), isOriginal) ||
            (proofs[i].indexes == 0 && IsCopyOfUnclaimedTable(i)))
            copies.push_back(i);
    }
    for (const uint32_t i : copies | std::views::reverse)
        volumes_.erase(volumes_.begin() + i);
    return !copies.empty();
}

// --- Volumes of which a boot sector is left

bool cVolumeFinder::HasBootSector(const sVolumeCandidate &volume) const
{
    return std::ranges::any_of(found_.bootSectors, [&volume](const sFoundBootSector &boot) {
        return boot.IsOf(volume.start, volume.clusterSize);
    });
}

void cVolumeFinder::AddBootSectors()
{
    const auto add = [this](const sFoundBootSector &boot, uint64_t start) {
        const auto isKnown = [&](const sVolumeCandidate &volume) {
            return volume.start == start && volume.clusterSize == boot.geometry.clusterSize;
        };
        if (std::ranges::any_of(volumes_, isKnown) || volumes_.size() >= kMostVolumes)
            return;
        sVolumeCandidate volume{.origin = eOrigin::BootSector,
                                .score = boot.hasLoader ? 1u : 0u,
                                .start = start,
                                .sectorCount = boot.sectorCount,
                                .clusterSize = boot.geometry.clusterSize,
                                .recordSize = boot.geometry.recordSize};
        volume.tablePositions.insert(start * kBlockSize + boot.geometry.mftOffset);
        AddVolume(std::move(volume));
    };
    for (const sFoundBootSector &boot : found_.bootSectors) {
        add(boot, boot.sector);
        if (!boot.hasLoader) // then it may be the copy at the end
            add(boot, boot.sector - boot.sectorCount);
    }
}

// --- Records that no table claims

void cVolumeFinder::CollectGroups()
{
    for (uint32_t i = 0; i < records_.GetCount(); ++i) {
        const sFoundRecord &record = records_[i];
        if (record.volume != sFoundRecord::kNoVolume || record.number == kNoNumber)
            continue;
        const uint64_t position = TablePositionOf(record);
        const auto goesOn = [&](const sRecordGroup &group) {
            return group.end == i && group.tablePosition == position &&
                   records_[i - 1].End() == record.sector && records_[i - 1].sectors == record.sectors &&
                   (group.clusterSize == 0 || record.clusterShift == 0 ||
                    group.clusterSize == record.ClusterSize());
        };
        if (groups_.empty() || !goesOn(groups_.back()))
            groups_.push_back(
                {.first = i, .end = i, .tablePosition = position, .changed = 0, .clusterSize = 0});
        sRecordGroup &group = groups_.back();
        group.end = i + 1;
        group.clusterSize = std::max(group.clusterSize, record.ClusterSize());
        // The system files have the second in which the volume was formatted, and everything else is later.
        group.changed =
            std::max(group.changed, record.changed + (record.number < kFirstUserNumber ? kSecond : 0));
    }
}

bool cVolumeFinder::AssignGroups(cProgressNotifyTarget &progress)
{
    for (size_t i = 0; i < groups_.size(); ++i) {
        if (!progress.ReportPercent(100.0 * static_cast<double>(i) / static_cast<double>(groups_.size())))
            return false;
        const std::optional<uint32_t> volume = groups_[i].isAssigned ? std::nullopt : FindVolume(groups_[i]);
        if (volume)
            Assign(groups_[i], *volume);
    }
    return true;
}

std::optional<uint32_t> cVolumeFinder::FindVolume(const sRecordGroup &group)
{
    const sFoundRecord &first = records_[group.first];
    std::optional<uint64_t> startInPlace;
    for (const uint32_t index : ByScore()) {
        const sVolumeCandidate &volume = volumes_[index];
        if (volume.recordSize != first.Size() || !volume.tablePositions.contains(group.tablePosition))
            continue;
        if (CanBelong(group, volume))
            return index;
        startInPlace = startInPlace.value_or(volume.start);
    }

    // What speaks for a volume, the weightiest first.
    struct sFit {
        uint32_t foldersFound;
        bool isInPlace;
        uint32_t filesFound;
        bool canBelong;
        int64_t start; // the nearest one, where partitions are exactly alike
        auto operator<=>(const sFit &) const = default;
    };
    std::optional<sFit> bestFit;
    uint32_t best = 0;
    for (const uint32_t index : ByScore()) {
        const sVolumeCandidate &volume = volumes_[index];
        if (volume.recordSize != first.Size() || !CanHold(volume, first.sector) ||
            !group.Allows(volume.start))
            continue;
        const sMatches matches =
            CountMatches(group.first, group.end,
                         {volume.start, group.clusterSize != 0 ? group.clusterSize : volume.clusterSize});
        const sFit fit{matches.foldersFound, volume.start == startInPlace, matches.filesFound,
                       CanBelong(group, volume), static_cast<int64_t>(volume.start)};
        const bool hasKnownFiles = matches.filesFound > 0 && matches.filesFound >= (matches.files + 9) / 10;
        const bool fits = matches.folders > 0 ? matches.foldersFound > 0 : fit.isInPlace || hasKnownFiles;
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
bool cVolumeFinder::FitsElsewhere(const sRecordGroup &group, const sVolumeCandidate &volume,
                                  uint32_t foldersFound) const
{
    constexpr size_t kMostRivals = 16; // those that begin nearest
    const sVote vote = Vote(group);
    return std::ranges::any_of(
        vote.shapes | std::views::reverse | std::views::take(kMostRivals), [&](const sShape &shape) {
            if (shape.start == volume.start)
                return false;
            const uint32_t there = CountMatches(group.first, group.end, shape).foldersFound;
            const uint64_t shift = (shape.start - volume.start) * kBlockSize;
            return there > foldersFound ||
                   (there == foldersFound && volume.tablePositions.contains(group.tablePosition - shift));
        });
}

bool cVolumeFinder::CanHold(const sVolumeCandidate &volume, uint64_t sector) const
{
    return sector - volume.start <
               std::min({volume.sectorCount, volume.ownSectors, sourceSectors_ - volume.start}) &&
           static_cast<int64_t>(volume.start) <= static_cast<int64_t>(sector);
}

// Records that were written before the volume was formatted, or tell of other clusters, are of another one.
bool cVolumeFinder::CanBelong(const sRecordGroup &group, const sVolumeCandidate &volume)
{
    const bool isOlder = volume.formatted != 0 && group.changed < volume.formatted + kSecond;
    return !isOlder && (group.clusterSize == 0 || group.clusterSize == volume.clusterSize);
}

cVolumeFinder::sMatches cVolumeFinder::CountMatches(uint32_t first, uint32_t end, sShape shape) const
{
    constexpr uint32_t kEnough = 1000;
    sMatches matches;
    for (uint32_t i = first; i < end && matches.files + matches.folders < kEnough; ++i) {
        const sFoundRecord &record = records_[i];
        const uint64_t cluster = records_.FirstClusterOf(record);
        if (cluster == 0)
            continue;
        const uint64_t sector = shape.start + cluster * (shape.clusterSize / kBlockSize);
        if (record.Is(sFoundRecord::kIsFolder)) {
            const auto index = std::ranges::lower_bound(found_.indexes, sector, {}, &sFoundIndex::sector);
            ++matches.folders;
            if (index != found_.indexes.end() && index->sector == sector && index->isFirst &&
                RecordNumberOf(index->folder) == record.number)
                ++matches.foldersFound;
        } else if (fileTypes_) {
            ++matches.files;
            matches.filesFound += fileTypes_->HasHeaderAt(sector) ? 1 : 0;
        }
    }
    return matches;
}

void cVolumeFinder::Assign(sRecordGroup &group, uint32_t volume)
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
    group.isAssigned = true;
}

// The volume that had the same start before this one was formatted; it is added when it is not known yet.
uint32_t cVolumeFinder::FormerOf(uint32_t volume, uint32_t clusterSize)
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
        return other.start == former.start && other.clusterSize == former.clusterSize &&
               other.recordSize == former.recordSize && other.replaced == former.replaced;
    };
    const auto known = std::ranges::find_if(volumes_, isSame);
    return known != volumes_.end() ? static_cast<uint32_t>(known - volumes_.begin())
                                   : AddVolume(std::move(former));
}

// --- Volumes of which only pieces are left

// Each pair of a folder record and its index block votes for the starts and cluster sizes that put the index
// where it was found.
cVolumeFinder::sVote cVolumeFinder::Vote(const sRecordGroup &group) const
{
    constexpr size_t kMostFolders = 1000;
    constexpr size_t kMostIndexes = 64; // of one folder
    constexpr int kClusterSizes = 13;   // from one sector on
    const auto firstSector = static_cast<int64_t>(records_[group.first].sector);
    std::map<sShape, uint32_t> counts;
    size_t folders = 0;
    for (uint32_t i = group.first; i < group.end && folders < kMostFolders; ++i) {
        const sFoundRecord &record = records_[i];
        const uint64_t cluster = record.Is(sFoundRecord::kIsFolder) ? records_.FirstClusterOf(record) : 0;
        if (cluster == 0)
            continue;
        ++folders;
        const auto indexes = std::ranges::equal_range(firstIndexes_, record.Reference(), {},
                                                      &std::pair<uint64_t, uint64_t>::first);
        for (const auto &[folder, sector] : indexes | std::views::take(kMostIndexes)) {
            for (int shift = 0; shift < kClusterSizes; ++shift) {
                const sShape shape{sector - (cluster << shift), kBlockSize << shift};
                if ((group.clusterSize == 0 || group.clusterSize == shape.clusterSize) &&
                    static_cast<int64_t>(shape.start) <= firstSector && group.Allows(shape.start))
                    ++counts[shape];
            }
        }
    }

    sVote vote;
    for (const auto &[shape, count] : counts) {
        if (count > vote.folders)
            vote = {.shapes = {}, .folders = count};
        if (count == vote.folders)
            vote.shapes.push_back(shape);
    }
    return vote;
}

// Adds the volume on which most folders agree. False when none tells of a new one.
bool cVolumeFinder::FindByIndexes()
{
    constexpr size_t kMostShapes = 100'000;
    if (volumes_.size() >= kMostVolumes)
        return false;
    std::map<std::pair<sShape, uint32_t>, uint32_t> votes; // by shape and record size
    for (const sRecordGroup &group : groups_) {
        if (group.isAssigned || votes.size() >= kMostShapes)
            continue;
        const sVote vote = Vote(group);
        for (const sShape &shape : vote.shapes)
            votes[{shape, records_[group.first].Size()}] += vote.folders;
    }
    const auto isInferred = [](const sVolumeCandidate &volume, const std::pair<sShape, uint32_t> &kind) {
        return volume.origin == eOrigin::Indexes &&
               kind == std::pair(sShape{volume.start, volume.clusterSize}, volume.recordSize);
    };
    // A volume that is known already gets no votes: these groups were tried against it and did not fit.
    std::erase_if(votes, [&](const auto &entry) {
        return std::ranges::any_of(volumes_, [&](const sVolumeCandidate &volume) {
            return isInferred(volume, entry.first) && volume.sectorCount == sVolumeCandidate::kUnknownSize;
        });
    });
    if (votes.empty())
        return false;

    // A single pair fits all sizes; then it is the one that most volumes have. Of partitions that are exactly
    // alike, the earlier ones get the votes of the later ones too.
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

// What tells nothing of its volume belongs to the one in which it lies; of several, to the last that was
// formatted before it was written, and where that is not known, to the one that begins nearest.
void cVolumeFinder::AssignByPlace()
{
    std::vector<bool> isSure(volumes_.size());
    for (size_t i = 0; i < volumes_.size(); ++i)
        isSure[i] = volumes_[i].score > 0;
    for (const sRecordGroup &group : groups_) {
        if (group.isAssigned)
            isSure[records_[group.first].volume] = true;
    }

    std::vector<uint32_t> order = ByScore();
    std::erase_if(order, [&](uint32_t i) { return !isSure[i]; });
    std::ranges::stable_sort(order, std::greater(), [this](uint32_t i) {
        return std::tuple(volumes_[i].formatted, static_cast<int64_t>(volumes_[i].start));
    });
    for (sRecordGroup &group : groups_) {
        if (group.isAssigned)
            continue;
        const uint64_t sector = records_[group.first].sector;
        const auto holds = [&](uint32_t i) {
            return CanHold(volumes_[i], sector) && volumes_[i].recordSize == records_[group.first].Size() &&
                   group.Allows(volumes_[i].start);
        };
        const auto last = std::ranges::find_if(order, holds);
        if (last == order.end())
            continue;
        const auto fitting = std::ranges::find_if(
            order, [&](uint32_t i) { return holds(i) && CanBelong(group, volumes_[i]); });
        Assign(group, fitting != order.end() ? *fitting : FormerOf(*last, group.clusterSize));
        group.isGuessed = true;
    }
}

// --- What else is known of the volumes

void cVolumeFinder::FindSizes()
{
    for (uint32_t i = 0; i < records_.GetCount(); ++i) {
        const sFoundRecord &record = records_[i];
        if (!record.Is(sFoundRecord::kIsInTable) || record.number > kBadClustersRecord)
            continue;
        sVolumeCandidate &volume = volumes_[record.volume];
        if (record.number == kVolumeRecord && volume.label.empty()) {
            if (const auto label = records_.FindPart(record, sFoundPart::Label))
                volume.label = label->value.WideText();
        } else if (record.number == kBadClustersRecord &&
                   volume.sectorCount == sVolumeCandidate::kUnknownSize) {
            // $BadClus has a stream as long as the volume.
            if (const auto bad = records_.FindPart(record, sFoundPart::Data, "$Bad");
                bad && bad->size >= volume.clusterSize)
                volume.sectorCount = bad->size / kBlockSize;
        }
    }
    for (const sFoundBootSector &boot : found_.bootSectors) {
        for (sVolumeCandidate &volume : volumes_) {
            if (boot.IsOf(volume.start, volume.clusterSize) &&
                (volume.sectorCount == sVolumeCandidate::kUnknownSize ||
                 volume.sectorCount < boot.sectorCount))
                volume.sectorCount = boot.sectorCount;
        }
    }
}

} // namespace tessaro::ntfs_scan
