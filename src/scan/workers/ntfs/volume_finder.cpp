/*
 * Works out which NTFS volumes a disk holds or once held, and to which of them each found file
 * record belongs. Volumes come first from tables that describe themselves, then from boot sectors;
 * records that no table claims are joined into groups and matched to the volumes by table
 * position, folder indexes and file headers. Groups left over can vote for further volumes, and at
 * last go to the volume they lie in. The steps share the record list, the groups and the volume
 * list, and refer to volumes by index, so a volume must not be removed or moved while they run.
 */
#include "scan/workers/ntfs/volume_finder.h"

#include "base/text/utf8.h"
#include "fs/ntfs/run_list.h"
#include "io/base_io.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <tuple>

namespace tessaro::ntfs_scan {
namespace {

// CanBelong allows for this much around the time of formatting, and CollectGroups adds it to the
// times of system files so that the two cancel out.
constexpr uint64_t kSecond = 10'000'000; // in the units of Windows

// More is only found on disks that were made to keep us busy.
constexpr size_t kMostTables = 1000;
// AddVolume doesn't check this limit itself: TryTable, AddBootSectors and FindByIndexes look at it
// before they add.
constexpr size_t kMostVolumes = 250;
constexpr size_t kMostTableExtensions = 1000;
constexpr uint32_t kMostConfirming = 100'000; // and so many are enough to compare two volumes by

// Rounds of FindByIndexes, each of which adds at most one volume.
constexpr int kMostInferred = 6;

// With fewer records than this in their places, a table counts only if a boot sector agrees with
// it.
constexpr uint32_t kFewestConfirming = 17;
// Ranks a guessed volume above one known by its boot sector alone, which has 0 or 1, and below a
// sure table, which has at least 17.
constexpr uint64_t kScoreOfInferred = 2;
// Decides between equal votes in FindByIndexes, and is taken for granted in FindByUsualStarts.
constexpr uint32_t kUsualClusterSize = 4096;

// Where a table would begin if the record stood in its first piece.
uint64_t TablePositionOf(const sFoundRecord &record)
{
    // In bytes. With blocks of 512 bytes, record 5 of 1024 bytes at sector 110 gives 56320 - 5120
    // = 51200, and so does every other record of the same piece. For a later piece of the table
    // the result is no real place and may even wrap around, which does no harm here as it is just
    // compared for equality.
    return record.sector * kBlockSize - uint64_t{record.number} * record.Size();
}

} // namespace

// fileTypes may be null. Then files can't speak for a volume, FindByUsualStarts does nothing, and
// groups without a folder are matched by their table position or by where they lie.
cVolumeFinder::cVolumeFinder(cFoundStructures &found, uint64_t sourceSectors,
                             const cFileByTypeInfoProvider *fileTypes, std::vector<sVolumeCandidate> &volumes)
    : found_(found), records_(found.records), sourceSectors_(sourceSectors), fileTypes_(fileTypes),
      volumes_(volumes)
{
}

// Returns false as soon as the progress target asks to stop; the volumes found until then stay in
// the list, but without the later steps.
bool cVolumeFinder::Find(cProgressNotifyTarget &progress)
{
    // Tables go first, as they are the best evidence: AddBootSectors skips what they have already
    // shown, and CollectGroups takes just the records they left unclaimed.
    FindTables();
    AddBootSectors();
    CollectGroups();
    bool isWanted = AssignGroups(progress);
    // A volume inferred from some groups may fit others too, so each new one is followed by
    // another pass over those still unassigned.
    for (int i = 0; i < kMostInferred && isWanted && FindByIndexes(); ++i)
        isWanted = AssignGroups(progress);
    if (!isWanted)
        return false;
    FindByUsualStarts();
    // Has to follow FindByUsualStarts, which adds a volume but assigns nothing to it.
    AssignByPlace();
    // Comes last because it reads the labels and sizes from records that the steps before have
    // assigned and marked as in a table.
    FindSizes();
    return true;
}

// Returns the index, which stays valid as volumes are only appended. References into the list
// don't survive the call, since it may have to grow.
uint32_t cVolumeFinder::AddVolume(sVolumeCandidate volume)
{
    volumes_.push_back(std::move(volume));
    return static_cast<uint32_t>(volumes_.size() - 1);
}

// The order in which they are asked for records.
const std::vector<uint32_t> &cVolumeFinder::ByScore()
{
    // Sorted again only when the number of volumes has changed. That is enough because scores
    // change in TryTable alone, before anything asks for this order. Among equal scores the volume
    // formatted last comes first.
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
    // Extension records of record 0 hold further parts of a table's run list. Which table they
    // belong to is not known yet; MapTable finds out by their places.
    for (uint32_t i = 0; i < records_.GetCount() && tableExtensions_.size() < kMostTableExtensions; ++i) {
        const sFoundRecord &record = records_[i];
        if (record.Is(sFoundRecord::kIsExtension) && RecordNumberOf(record.owner) == 0 &&
            records_.FindPart(record, sFoundPart::Data))
            tableExtensions_.push_back(i);
    }

    // The record stands at the start of the table, or else of the mirror.
    for (const sFoundTable &table :
         std::span(found_.tables).first(std::min(found_.tables.size(), kMostTables))) {
        // Without a cluster size, cluster numbers can't be turned into sectors.
        if (table.clusterSize == 0)
            continue;
        // It isn't known which of the two copies this record is, so both are tried; the wrong one
        // gives a start from which the other records are not where the table says.
        TryTable(table, table.firstCluster);
        if (table.mirrorCluster != 0 && table.mirrorCluster != table.firstCluster)
            TryTable(table, table.mirrorCluster);
    }

    // ClaimTable leaves claimed records alone, so where an old and a new table both cover a
    // record, the one formatted last must go first to get it.
    std::vector<uint32_t> byAge(volumes_.size());
    std::iota(byAge.begin(), byAge.end(), 0);
    std::ranges::stable_sort(byAge, std::greater(), [this](uint32_t i) { return volumes_[i].formatted; });
    for (const uint32_t volume : byAge)
        ClaimTable(volume);
}

// The volume begins where its first record would stand in this cluster.
void cVolumeFinder::TryTable(const sFoundTable &table, uint64_t cluster)
{
    // With blocks of 512 bytes, a record at sector 6293504 that should stand in cluster 786432 of
    // 4096 bytes gives 6293504 - 786432 * 8 = 2048.
    const uint64_t start = table.sector - cluster * (table.clusterSize / kBlockSize);
    cExtentMap places = MapTable(table, start);
    const uint32_t confirming = CountConfirming(places, table.recordSize);
    // A new volume has too few records to be sure by them alone.
    const auto isOfBootSector = [&](const sFoundBootSector &boot) {
        // The boot sector may be the one at the start or the copy behind the last sector. It must
        // also name the same first cluster of the table, even while the mirror's cluster is being
        // tried.
        return (boot.sector == start || boot.sector - boot.sectorCount == start) &&
               boot.geometry.clusterSize == table.clusterSize &&
               boot.geometry.mftOffset == table.firstCluster * table.clusterSize;
    };
    const bool isSure = confirming >= kFewestConfirming;
    if (!isSure && std::ranges::none_of(found_.bootSectors, isOfBootSector))
        return;

    // The time of formatting is part of the comparison, so that two volumes which began at the
    // same sector one after the other stay apart.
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

// Builds the map from offsets in the table to bytes on the disk, first from the table's own record
// and then from those extension records that prove to stand in it. Runs that can't be decoded are
// left out, so the map may have gaps.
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
            // Sparse runs have no place on the disk. The other two tests drop runs that begin
            // behind its end or claim more clusters than it has sectors.
            if (run.cluster != kSparse && place / kBlockSize < sourceSectors_ && run.length <= sourceSectors_)
                places.InsertRun(run.vcn * table.clusterSize, static_cast<int64_t>(place),
                                 run.length * table.clusterSize);
        }
    };
    takePieces(records_[records_.FindFrom(table.sector)]);

    // A table in many pieces is described by further records, which stand in the pieces that are known.
    std::vector<uint32_t> rest = tableExtensions_;
    // Changes the map while it tests: a record that stands exactly where the pieces known so far
    // put its number adds its own pieces at once. Record 30 of 1024 bytes, for instance, must
    // stand where offset 30720 of the table is mapped.
    const auto isKnown = [&](uint32_t index) {
        const sFoundRecord &record = records_[index];
        const bool stands = places.MapOffset(uint64_t{record.number} * table.recordSize) ==
                            static_cast<int64_t>(record.sector * kBlockSize);
        if (stands)
            takePieces(record);
        return stands;
    };
    // A pass may add pieces in which records refused before now turn out to stand, so it is
    // repeated until one accepts nothing. It comes to an end because the list shrinks each time.
    while (std::erase_if(rest, isKnown) != 0) {
    }
    return places;
}

// How many records stand where the table has them.
uint32_t cVolumeFinder::CountConfirming(const cExtentMap &table, uint32_t recordSize) const
{
    // Without this, the mirror's few records would speak for a wrong start too.
    constexpr uint32_t kFirstThatCounts = 4; // those before also stand in the mirror
    uint32_t confirming = 0;
    uint32_t seen = 0;
    // The limit on records seen holds for all pieces together, not for each.
    for (const sExtent &piece : table.GetExtents()) {
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        for (uint32_t i = records_.FindFrom(place / kBlockSize);
             i < records_.GetCount() && records_[i].sector * kBlockSize < place + piece.length &&
             seen < kMostConfirming;
             ++i, ++seen) {
            const sFoundRecord &record = records_[i];
            // The number that the table gives to this place. A record 20480 bytes into a piece
            // that begins at offset 1048576 of the table is number (20480 + 1048576) / 1024 =
            // 1044.
            const uint64_t number = (record.sector * kBlockSize - place + piece.fileOffset) / recordSize;
            // A record that doesn't tell its number can't contradict the table, so it counts as
            // well.
            if (record.Size() == recordSize && number >= kFirstThatCounts &&
                (record.number == kNoNumber || record.number == number))
                ++confirming;
        }
    }
    return confirming;
}

// Gives the volume the records that stand where its table has them, and remembers the position of
// each piece so that FindVolume can recognise groups by it later.
void cVolumeFinder::ClaimTable(uint32_t volume)
{
    sVolumeCandidate &owner = volumes_[volume];
    for (const sExtent &piece : owner.table.GetExtents()) {
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        // The same value that TablePositionOf gives for a record of this piece, which is what
        // makes the two comparable.
        owner.tablePositions.insert(place - piece.fileOffset);
        for (uint32_t i = records_.FindFrom(place / kBlockSize);
             i < records_.GetCount() && records_[i].sector * kBlockSize < place + piece.length; ++i) {
            sFoundRecord &record = records_[i];
            const uint64_t number =
                (record.sector * kBlockSize - place + piece.fileOffset) / owner.recordSize;
            // Records of another size, with another number or already claimed by a volume
            // formatted later are left for the groups. A number that reaches kNoNumber could not
            // be told from a missing one.
            if (record.volume != sFoundRecord::kNoVolume || record.Size() != owner.recordSize ||
                (record.number != kNoNumber && record.number != number) || number >= kNoNumber)
                continue;
            // Fills in the number for records that don't tell it. CollectGroups skips records
            // without one, so tables must be claimed before it runs.
            record.number = static_cast<uint32_t>(number);
            record.volume = static_cast<uint16_t>(volume);
            record.flags |= sFoundRecord::kIsInTable;
        }
    }
}

// --- Volumes of which a boot sector is left

void cVolumeFinder::AddBootSectors()
{
    const auto add = [this](const sFoundBootSector &boot, uint64_t start) {
        // The time of formatting is not compared, as a boot sector is not asked for one here: a
        // table with the same start and cluster size already covers it.
        const auto isKnown = [&](const sVolumeCandidate &volume) {
            return volume.start == start && volume.clusterSize == boot.geometry.clusterSize;
        };
        if (std::ranges::any_of(volumes_, isKnown) || volumes_.size() >= kMostVolumes)
            return;
        // With a score of 0 the volume gets nothing by place in AssignByPlace unless some group
        // has been matched to it first.
        sVolumeCandidate volume{.origin = eOrigin::BootSector,
                                .score = boot.hasLoader ? 1u : 0u,
                                .start = start,
                                .sectorCount = boot.sectorCount,
                                .clusterSize = boot.geometry.clusterSize,
                                .recordSize = boot.geometry.recordSize};
        // The one position known without a table: that of its first piece. Groups from later
        // pieces have to be matched by their folders or files.
        volume.tablePositions.insert(start * kBlockSize + boot.geometry.mftOffset);
        AddVolume(std::move(volume));
    };
    for (const sFoundBootSector &boot : found_.bootSectors) {
        add(boot, boot.sector);
        // The copy stands right behind the sectors that are counted: one at sector 206847 with a
        // count of 204799 belongs to a volume that starts at 2048. Both readings are added, as
        // nothing here decides between them.
        if (!boot.hasLoader) // then it may be the copy at the end
            add(boot, boot.sector - boot.sectorCount);
    }
}

// --- Records that no table claims

void cVolumeFinder::CollectGroups()
{
    // Builds runs of neighbouring records that must be of one table, so that evidence found for
    // some of them holds for the whole run.
    for (uint32_t i = 0; i < records_.GetCount(); ++i) {
        const sFoundRecord &record = records_[i];
        if (record.volume != sFoundRecord::kNoVolume || record.number == kNoNumber)
            continue;
        const uint64_t position = TablePositionOf(record);
        // The test of end comes first for two reasons: a skipped record in between ends the group,
        // and it makes sure that i - 1 is a valid index. A cluster size of 0 means unknown and
        // goes with any other.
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
        // Thanks to goesOn the sizes are equal or 0, so the larger is the one that is known.
        group.clusterSize = std::max(group.clusterSize, record.ClusterSize());
        // The system files have the second in which the volume was formatted, and everything else is later.
        group.changed =
            std::max(group.changed, record.changed + (record.number < kFirstUserNumber ? kSecond : 0));
    }
}

// May run several times, as groups already assigned are passed over. Each assignment can add a
// table position to its volume, which helps the groups after it; false means that the progress
// target asked to stop.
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

// Takes the first volume by score that the group fits and can belong to. If it fits some volume by
// place or content but none of those by age and cluster size, it goes to the former volume at the
// start of the first that fitted.
std::optional<uint32_t> cVolumeFinder::FindVolume(const sRecordGroup &group)
{
    std::optional<uint32_t> laterVolume;
    for (const uint32_t index : ByScore()) {
        const sVolumeCandidate &volume = volumes_[index];
        if (volume.recordSize != records_[group.first].Size())
            continue;
        const bool isInPlace = volume.tablePositions.contains(group.tablePosition);
        const bool canBelong = CanBelong(group, volume);
        // Saves the search for indexes and headers when position, age and cluster size already
        // agree.
        if (isInPlace && canBelong)
            return index;
        const sMatches matches = CountMatches(
            group, {volume.start, group.clusterSize != 0 ? group.clusterSize : volume.clusterSize});
        // Where folders can be checked, one index in its place decides and files are not
        // considered. Otherwise the table position is enough, or a tenth of the files, rounded up,
        // beginning with a known header: for 25 files that is (25 + 9) / 10 = 3.
        const bool fits = matches.folders > 0 ? matches.foldersFound > 0
                                              : isInPlace || (matches.filesFound > 0 &&
                                                              matches.filesFound >= (matches.files + 9) / 10);
        if (fits && canBelong)
            return index;
        // Not returned yet, because a volume further down may fit and be of the right age too.
        if (fits && !laterVolume)
            laterVolume = index;
    }
    return laterVolume ? std::optional(FormerOf(*laterVolume, group.clusterSize)) : std::nullopt;
}

// Records that were written before the volume was formatted, or tell of other clusters, are of another one.
bool cVolumeFinder::CanBelong(const sRecordGroup &group, const sVolumeCandidate &volume)
{
    // A system file written in the second of formatting, at time T, has T + kSecond in its group
    // and so is not older. A user file changed half a second after T still is. Volumes without a
    // known time take groups of any age.
    const bool isOlder = volume.formatted != 0 && group.changed < volume.formatted + kSecond;
    return !isOlder && (group.clusterSize == 0 || group.clusterSize == volume.clusterSize);
}

// Checks for up to 1000 records whether the disk holds what they point to if the volume had this
// start and cluster size. Needs the found indexes sorted by sector.
cVolumeFinder::sMatches cVolumeFinder::CountMatches(const sRecordGroup &group, sShape shape)
{
    constexpr uint32_t kEnough = 1000;
    sMatches matches;
    for (uint32_t i = group.first; i < group.end && matches.files + matches.folders < kEnough; ++i) {
        const sFoundRecord &record = records_[i];
        const uint64_t cluster = records_.FirstClusterOf(record);
        // Such a record names no cluster that could be checked, so it counts neither for nor
        // against.
        if (cluster == 0)
            continue;
        // With blocks of 512 bytes, a start of 2048 and clusters of 4096 bytes, cluster 100 is at
        // sector 2048 + 100 * 8 = 2848.
        const uint64_t sector = shape.start + cluster * (shape.clusterSize / kBlockSize);
        if (record.Is(sFoundRecord::kIsFolder)) {
            const auto index = std::ranges::lower_bound(found_.indexes, sector, {}, &sFoundIndex::sector);
            ++matches.folders;
            if (index != found_.indexes.end() && index->sector == sector && index->isFirst &&
                RecordNumberOf(index->folder) == record.number) {
                ++matches.foldersFound;
                break; // one that fits says it all
            }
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
    // A volume with a table can also get groups by content or place that its table doesn't cover.
    // Those keep the flag unset, and FindSizes won't take a label or size from them.
    const bool isInTable = owner.tablePositions.contains(group.tablePosition);
    for (uint32_t i = group.first; i < group.end; ++i) {
        records_[i].volume = static_cast<uint16_t>(volume);
        if (isInTable)
            records_[i].flags |= sFoundRecord::kIsInTable;
    }
    group.isAssigned = true;
}

// The volume that began there before.
uint32_t cVolumeFinder::FormerOf(uint32_t volume, uint32_t clusterSize)
{
    const sVolumeCandidate &later = volumes_[volume];
    // Copies what it needs from the later volume before AddVolume may move the list. The end of
    // its time is set to the second after the later one was formatted, or left open if that is
    // unknown.
    sVolumeCandidate former{.origin = eOrigin::Indexes,
                            .score = kScoreOfInferred,
                            .start = later.start,
                            .sectorCount = later.sectorCount,
                            .clusterSize = clusterSize != 0 ? clusterSize : later.clusterSize,
                            .recordSize = later.recordSize,
                            .replaced = later.formatted != 0 ? later.formatted + kSecond : UINT64_MAX};
    // Lets further groups of the same former volume share one entry instead of adding one each.
    const auto isSame = [&former](const sVolumeCandidate &other) {
        return other.start == former.start && other.clusterSize == former.clusterSize &&
               other.recordSize == former.recordSize && other.replaced == former.replaced;
    };
    const auto known = std::ranges::find_if(volumes_, isSame);
    return known != volumes_.end() ? static_cast<uint32_t>(known - volumes_.begin())
                                   : AddVolume(std::move(former));
}

// --- Volumes of which only pieces are left

// Each folder and its index stand for a start and a cluster size with which they go together. The volume is
// where most of them agree.
bool cVolumeFinder::FindByIndexes()
{
    constexpr size_t kMostFolders = 10'000;
    constexpr size_t kMostIndexes = 64; // of one folder
    constexpr int kClusterSizes = 13;   // from one sector on
    if (volumes_.size() >= kMostVolumes)
        return false;

    // Sorted by folder and then by sector, so that the search below with sector 0 lands on the
    // first index of a folder.
    std::vector<std::pair<uint64_t, uint64_t>> indexes; // folder, sector
    for (const sFoundIndex &index : found_.indexes) {
        if (index.isFirst)
            indexes.emplace_back(index.folder, index.sector);
    }
    std::ranges::sort(indexes);

    struct sVotes {
        uint32_t count = 0;
        uint32_t recordSize = 0;
    };
    std::map<sShape, sVotes> votes;
    size_t folders = 0;
    for (const sRecordGroup &group : groups_) {
        for (uint32_t i = group.first; !group.isAssigned && i < group.end && folders < kMostFolders; ++i) {
            const sFoundRecord &record = records_[i];
            const uint64_t cluster = record.Is(sFoundRecord::kIsFolder) ? records_.FirstClusterOf(record) : 0;
            if (cluster == 0)
                continue;
            ++folders;
            // Compares the whole reference, not just the record number as CountMatches does.
            auto index = std::ranges::lower_bound(indexes, std::pair(record.Reference(), uint64_t{0}));
            for (size_t n = 0;
                 n < kMostIndexes && index != indexes.end() && index->first == record.Reference();
                 ++n, ++index) {
                for (int shift = 0; shift < kClusterSizes; ++shift) {
                    if (group.clusterSize != 0 && group.clusterSize != kBlockSize << shift)
                        continue;
                    // Folders at clusters 100 and 200 with indexes at sectors 2848 and 3648 agree
                    // for 8 sectors a cluster, as 2848 - 800 and 3648 - 1600 are both 2048. For 4
                    // sectors they vote for 2448 and 2848. So wrong sizes scatter their votes
                    // while the right one gathers them.
                    sVotes &shape = votes[{index->second - (cluster << shift), kBlockSize << shift}];
                    ++shape.count;
                    shape.recordSize = record.Size();
                }
            }
        }
    }
    // There must be an entry for max_element to point to; and without votes another round would
    // find nothing either, so Find stops here.
    if (votes.empty())
        return false;

    // A single pair fits all sizes; then it is the one that most volumes have.
    const auto strength = [](const auto &entry) {
        return std::tuple(entry.second.count, entry.first.clusterSize == kUsualClusterSize);
    };
    const auto &[shape, best] = *std::ranges::max_element(votes, {}, strength);
    AddVolume({.origin = eOrigin::Indexes,
               .score = kScoreOfInferred,
               .start = shape.start,
               .clusterSize = shape.clusterSize,
               .recordSize = best.recordSize});
    return true;
}

// A piece of a table whose files are known by their content, on a disk without any other trace of a volume.
void cVolumeFinder::FindByUsualStarts()
{
    constexpr uint64_t kUsualStarts[] = {0, 63, 2048, 65664, 1126400, 264292, 409640};
    constexpr uint32_t kUsualRecordSize = 1024;
    // A guess as weak as this is made only when nothing else has given a volume.
    if (!volumes_.empty() || !fileTypes_)
        return;
    uint32_t most = 0;
    uint64_t best = 0;
    for (const uint64_t start : kUsualStarts) {
        uint32_t count = 0;
        for (const sRecordGroup &group : groups_)
            count += CountMatches(group, {start, kUsualClusterSize}).filesFound;
        // For equal counts the start listed first stays, and a count of 0 never gives a volume.
        if (count > most) {
            most = count;
            best = start;
        }
    }
    if (most > 0)
        AddVolume({.origin = eOrigin::UsualStart,
                   .score = kScoreOfInferred,
                   .start = best,
                   .clusterSize = kUsualClusterSize,
                   .recordSize = kUsualRecordSize});
}

// What tells nothing of its volume belongs to the one in which it lies; of several, to the last that was
// formatted before it was written.
void cVolumeFinder::AssignByPlace()
{
    std::vector<bool> isSure(volumes_.size());
    for (size_t i = 0; i < volumes_.size(); ++i)
        isSure[i] = volumes_[i].score > 0;
    // A volume that has been matched to some group is real enough to be given others by place,
    // even with a score of 0.
    for (const sRecordGroup &group : groups_) {
        if (group.isAssigned)
            isSure[records_[group.first].volume] = true;
    }

    // A copy, as it is filtered and sorted anew. Volumes that FormerOf adds below are not in it,
    // but its indexes stay valid.
    std::vector<uint32_t> order = ByScore();
    std::erase_if(order, [&](uint32_t i) { return !isSure[i]; });
    std::ranges::stable_sort(order, std::greater(), [this](uint32_t i) { return volumes_[i].formatted; });
    for (sRecordGroup &group : groups_) {
        if (group.isAssigned)
            continue;
        const uint64_t sector = records_[group.first].sector;
        const auto holds = [&](uint32_t i) {
            const sVolumeCandidate &volume = volumes_[i];
            const uint64_t size = std::min(volume.sectorCount, sourceSectors_ - volume.start);
            // For a group that lies before the volume the subtraction wraps around to a huge
            // number, so this one test covers both ends.
            return sector - volume.start < size && volume.recordSize == records_[group.first].Size();
        };
        const auto last = std::ranges::find_if(order, holds);
        if (last == order.end())
            continue;
        // Of volumes formatted at 100 s and 200 s that both hold a group changed at 150 s, the
        // first gets it. Had it changed at 50 s, neither could, and it would go to a former volume
        // at the start of the one formatted at 200 s.
        const auto fitting = std::ranges::find_if(
            order, [&](uint32_t i) { return holds(i) && CanBelong(group, volumes_[i]); });
        Assign(group, fitting != order.end() ? *fitting : FormerOf(*last, group.clusterSize));
    }
}

// --- What else is known of the volumes

void cVolumeFinder::FindSizes()
{
    constexpr uint32_t kVolumeRecord = 3;
    constexpr uint32_t kBadClustersRecord = 8;
    for (uint32_t i = 0; i < records_.GetCount(); ++i) {
        const sFoundRecord &record = records_[i];
        // The flag is set together with the volume, so the index below is valid for records that
        // pass.
        if (!record.Is(sFoundRecord::kIsInTable) || record.number > kBadClustersRecord)
            continue;
        sVolumeCandidate &volume = volumes_[record.volume];
        if (record.number == kVolumeRecord && volume.label.empty()) {
            if (const auto label = records_.FindPart(record, sFoundPart::Label))
                volume.label = label->value.WideText();
        } else if (record.number == kBadClustersRecord &&
                   volume.sectorCount == sVolumeCandidate::kUnknownSize) {
            // It has a stream as long as the volume.
            if (const auto bad = records_.FindPart(record, sFoundPart::Data, "$Bad");
                bad && bad->size >= volume.clusterSize)
                volume.sectorCount = bad->size / kBlockSize;
        }
    }
    // Runs after the records so that a boot sector can enlarge a size taken from them, but not
    // reduce it.
    for (const sFoundBootSector &boot : found_.bootSectors) {
        for (sVolumeCandidate &volume : volumes_) {
            const bool isOfVolume =
                boot.sector == volume.start || boot.sector - boot.sectorCount == volume.start;
            if (isOfVolume && boot.geometry.clusterSize == volume.clusterSize &&
                (volume.sectorCount == sVolumeCandidate::kUnknownSize ||
                 volume.sectorCount < boot.sectorCount))
                volume.sectorCount = boot.sectorCount;
        }
    }
}

} // namespace tessaro::ntfs_scan
