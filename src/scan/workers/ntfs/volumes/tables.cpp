#include "scan/workers/ntfs/volumes/tables.h"

#include "fs/ntfs/run_list.h"

#include <algorithm>
#include <numeric>
#include <ranges>
#include <span>

namespace tessaro::ntfs_scan {
namespace {

// Limits that only forged disks reach.
constexpr size_t kMostTables = 1000;
constexpr size_t kMostTableExtensions = 1000;
constexpr uint32_t kMostConfirming = 100'000; // and so many are enough to compare two volumes by

// So many records that name a file, from number 4 on and each where the table has it, prove a volume without
// its boot sector. Those of the system files alone, 8 to 15 of them, prove nothing: large clusters make the
// mirror repeat them, and old copies of an MFT's beginning have them, too. From there the volume would begin
// at a wrong sector. It errs about a volume of Linux or Windows XP with hardly any files: that one needs its
// boot sector.
constexpr uint32_t kFewestConfirming = 17;

// --- Tables that describe themselves

class cTableMapper {
public:
    cTableMapper(const cFoundRecords &records, uint64_t rangeSectors);

    // Where the table lies if its volume begins there; holes where that is not known.
    cExtentMap Map(const sFoundTable &table, uint64_t start) const;

private:
    void AddPieces(cExtentMap &places, const sFoundRecord &record, sShape shape) const;

    const cFoundRecords &records_;
    const uint64_t rangeSectors_;
    std::vector<uint32_t> extensions_; // records that go on with the description of a table
};

cTableMapper::cTableMapper(const cFoundRecords &records, uint64_t rangeSectors)
    : records_(records), rangeSectors_(rangeSectors)
{
    for (uint32_t i = 0; i < records_.GetCount() && extensions_.size() < kMostTableExtensions; ++i) {
        const sFoundRecord &record = records_[i];
        if (record.Is(sFoundRecord::kIsExtension) && RecordNumberOf(record.owner) == 0 &&
            records_.FindPart(record, sFoundPart::Data))
            extensions_.push_back(i);
    }
}

cExtentMap cTableMapper::Map(const sFoundTable &table, uint64_t start) const
{
    const sShape shape{start, table.clusterSize};
    cExtentMap places;
    AddPieces(places, records_[records_.FindFrom(table.sector)], shape);

    // A table in many pieces is described by further records, which stand in the pieces that are known.
    std::vector<uint32_t> rest = extensions_;
    const auto isKnown = [&](uint32_t index) {
        const sFoundRecord &record = records_[index];
        const bool stands = places.MapOffset(uint64_t{record.number} * table.recordSize) ==
                            static_cast<int64_t>(record.sector * kBlockSize);
        if (stands)
            AddPieces(places, record, shape);
        return stands;
    };
    while (std::erase_if(rest, isKnown) != 0) {
    }
    return places;
}

void cTableMapper::AddPieces(cExtentMap &places, const sFoundRecord &record, sShape shape) const
{
    std::vector<sNtfsRun> runs;
    const auto data = records_.FindPart(record, sFoundPart::Data);
    if (!data || data->isResident || !DecodeNtfsRunList(data->value, data->firstVcn, runs))
        return;
    for (const sNtfsRun &run : runs) {
        const uint64_t place =
            shape.start * kBlockSize + static_cast<uint64_t>(run.cluster) * shape.clusterSize;
        if (run.cluster != kSparse && place / kBlockSize < rangeSectors_ && run.length <= rangeSectors_)
            places.InsertRun(run.vcn * shape.clusterSize, static_cast<int64_t>(place),
                             run.length * shape.clusterSize);
    }
}

// How many records stand where the table has them.
uint32_t CountConfirming(const cFoundRecords &records, const cExtentMap &table, uint32_t recordSize)
{
    constexpr uint32_t kFirstThatCounts = 4; // those before also stand in the mirror
    uint32_t confirming = 0;
    uint32_t seen = 0;
    for (const sExtent &piece : table.GetExtents()) {
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        for (uint32_t i = records.FindFrom(place / kBlockSize);
             i < records.GetCount() && records[i].sector * kBlockSize < place + piece.length &&
             seen < kMostConfirming;
             ++i, ++seen) {
            const sFoundRecord &record = records[i];
            const uint64_t number = (record.sector * kBlockSize - place + piece.fileOffset) / recordSize;
            if (record.Size() == recordSize && number >= kFirstThatCounts &&
                (record.number == kNoNumber || record.number == number))
                ++confirming;
        }
    }
    return confirming;
}

// Adds the volume in which this copy of record 0 would stand in the given cluster, if that is proven.
void TryTable(const cFoundStructures &found, const cTableMapper &mapper, const sFoundTable &table,
              uint64_t cluster, std::vector<sVolumeCandidate> &volumes)
{
    const uint64_t start = table.sector - cluster * (table.clusterSize / kBlockSize);
    cExtentMap places = mapper.Map(table, start);
    const uint32_t confirming = CountConfirming(found.records, places, table.recordSize);
    const auto isOfBootSector = [&](const sFoundBootSector &boot) {
        return boot.IsOf(start, table.clusterSize) &&
               boot.geometry.mftOffset == table.firstCluster * table.clusterSize;
    };
    const bool isSure = confirming >= kFewestConfirming;
    if (!isSure && std::ranges::none_of(found.bootSectors, isOfBootSector))
        return;

    const auto isSame = [&](const sVolumeCandidate &other) {
        return other.start == start && other.clusterSize == table.clusterSize &&
               other.recordSize == table.recordSize && other.formatted == table.formatted;
    };
    const auto known = std::ranges::find_if(volumes, isSame);
    if (known == volumes.end() && volumes.size() < kMostVolumes) {
        volumes.push_back({.origin = isSure ? eOrigin::Table : eOrigin::BootSector,
                           .score = isSure ? confirming : 1,
                           .start = start,
                           .clusterSize = table.clusterSize,
                           .recordSize = table.recordSize,
                           .formatted = table.formatted,
                           .table = std::move(places)});
    } else if (known != volumes.end() && known->score < confirming) { // an older copy of the record
        known->score = confirming;
        known->table = std::move(places);
    }
}

void AddVolumesOfTables(const cFoundStructures &found, uint64_t rangeSectors,
                        std::vector<sVolumeCandidate> &volumes)
{
    const cTableMapper mapper(found.records, rangeSectors);
    for (const sFoundTable &table : found.tables | std::views::take(kMostTables)) {
        if (table.clusterSize == 0)
            continue;
        // The record stands at the start of the table, or else of the mirror.
        TryTable(found, mapper, table, table.firstCluster, volumes);
        if (table.mirrorCluster != 0 && table.mirrorCluster != table.firstCluster)
            TryTable(found, mapper, table, table.mirrorCluster, volumes);
    }
}

// --- The records in them

void ClaimTable(cFoundRecords &records, uint16_t volume, const sVolumeCandidate &owner)
{
    for (const sExtent &piece : owner.table.GetExtents()) {
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        for (uint32_t i = records.FindFrom(place / kBlockSize);
             i < records.GetCount() && records[i].sector * kBlockSize < place + piece.length; ++i) {
            sFoundRecord &record = records[i];
            const uint64_t number =
                (record.sector * kBlockSize - place + piece.fileOffset) / owner.recordSize;
            if (record.volume != sFoundRecord::kNoVolume || record.Size() != owner.recordSize ||
                (record.number != kNoNumber && record.number != number) || number >= kNoNumber)
                continue;
            record.number = static_cast<uint32_t>(number);
            record.volume = volume;
            record.flags |= sFoundRecord::kIsInTable;
        }
    }
}

// Gives each record to the volume in whose MFT it stands, the newest volume first. Earlier assignments are
// undone.
void ClaimTables(cFoundRecords &records, std::vector<sVolumeCandidate> &volumes)
{
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        records[i].volume = sFoundRecord::kNoVolume;
        records[i].flags &= static_cast<uint16_t>(~(sFoundRecord::kIsInTable | sFoundRecord::kIsMisplaced));
    }
    std::vector<uint16_t> byAge(volumes.size());
    std::iota(byAge.begin(), byAge.end(), uint16_t{0});
    std::ranges::stable_sort(byAge, std::greater(), [&](uint16_t i) { return volumes[i].formatted; });
    for (const uint16_t volume : byAge) {
        volumes[volume].AddTablePositions();
        ClaimTable(records, volume, volumes[volume]);
    }
}

// --- Tables in shadow copies

uint64_t SectorOfTable(const sVolumeCandidate &volume)
{
    return static_cast<uint64_t>(volume.table.MapOffset(0)) / kBlockSize;
}

// The folders in the first piece of the volume's MFT, and how many have their indexes in its clusters.
sTally CountIndexes(const cFoundRecords &records, const cRecordMatcher &matcher,
                    const sVolumeCandidate &volume)
{
    const sExtent *piece = volume.table.FindFloor(0);
    const uint64_t first = SectorOfTable(volume);
    const uint64_t end = first + (piece ? piece->length : 0) / kBlockSize;
    return matcher.CountStarts(records.FindFrom(first), records.FindFrom(end), volume.GetShape()).folders;
}

bool HasBootSector(const cFoundStructures &found, const sVolumeCandidate &volume)
{
    return std::ranges::any_of(found.bootSectors, [&volume](const sFoundBootSector &boot) {
        return boot.IsOf(volume.start, volume.clusterSize);
    });
}

// The original may have lost its record 0, and with it the format time. Then the copy is known by its first
// files: their records stand once more outside any table, and their data is not where the copy has it.
bool IsCopyOfUnclaimedTable(const cFoundRecords &records, const cRecordMatcher &matcher, uint32_t index,
                            sShape shape)
{
    constexpr size_t kCompared = 32;
    std::vector<uint32_t> own;
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        if (records[i].volume == index && records[i].number >= kFirstUserNumber)
            own.push_back(i);
    }
    const auto isOriginal = [&](uint32_t other) {
        return records[other].volume == sFoundRecord::kNoVolume &&
               std::ranges::any_of(own | std::views::take(kCompared),
                                   [&](uint32_t i) { return records[i].IsSameFileAs(records[other]); });
    };
    return std::ranges::any_of(std::views::iota(0u, records.GetCount()), isOriginal) &&
           matcher.CountEnds(own.front(), own.back() + 1, shape).found == 0;
}

// Tells the copies of an MFT in shadow copies from the clones of a volume, which have its format time too. It
// errs about a clone that overlaps its original and has lost its boot sectors and most of its indexes.
std::vector<uint32_t> FindCopiedTables(const cFoundStructures &found, const cRecordMatcher &matcher,
                                       uint64_t rangeSectors, const std::vector<sVolumeCandidate> &volumes)
{
    struct sProof {
        bool isVolume; // whatever other tables there are
        uint32_t indexes;
        bool beginsInRange;
        uint64_t score;
        auto operator<=>(const sProof &) const = default;
    };
    std::vector<sProof> proofs;
    for (const sVolumeCandidate &volume : volumes) {
        const sTally folders = CountIndexes(found.records, matcher, volume);
        proofs.push_back({.isVolume = volume.origin == eOrigin::Mounted || HasBootSector(found, volume) ||
                                      2 * folders.found > folders.asked,
                          .indexes = folders.found,
                          .beginsInRange = volume.start < rangeSectors,
                          .score = volume.score});
    }

    std::vector<uint32_t> copies;
    for (uint32_t i = 0; i < volumes.size(); ++i) {
        const auto isOriginal = [&](size_t other) {
            return proofs[other] > proofs[i] && volumes[other].formatted == volumes[i].formatted &&
                   volumes[other].CanHold(SectorOfTable(volumes[i]), rangeSectors);
        };
        if (proofs[i].isVolume || volumes[i].formatted == 0)
            continue;
        if (std::ranges::any_of(std::views::iota(size_t{0}, volumes.size()), isOriginal) ||
            (proofs[i].indexes == 0 &&
             IsCopyOfUnclaimedTable(found.records, matcher, i, volumes[i].GetShape())))
            copies.push_back(i);
    }
    return copies;
}

// --- Volumes of which a boot sector is left

void AddVolumesOfBootSectors(std::span<const sFoundBootSector> bootSectors,
                             std::vector<sVolumeCandidate> &volumes)
{
    const auto add = [&volumes](const sFoundBootSector &boot, uint64_t start) {
        const auto isKnown = [&](const sVolumeCandidate &volume) {
            return volume.start == start && volume.clusterSize == boot.geometry.clusterSize;
        };
        if (std::ranges::any_of(volumes, isKnown) || volumes.size() >= kMostVolumes)
            return;
        volumes.push_back({.origin = eOrigin::BootSector,
                           .score = boot.hasLoader ? 1u : 0u,
                           .start = start,
                           .sectorCount = boot.sectorCount,
                           .clusterSize = boot.geometry.clusterSize,
                           .recordSize = boot.geometry.recordSize,
                           .tablePositions = {start * kBlockSize + boot.geometry.mftOffset}});
    };
    for (const sFoundBootSector &boot : bootSectors) {
        add(boot, boot.sector);
        if (!boot.hasLoader) // then it may be the copy at the end
            add(boot, boot.sector - boot.sectorCount);
    }
}

} // namespace

void FindDescribedVolumes(cFoundStructures &found, const cRecordMatcher &matcher, uint64_t rangeSectors,
                          std::vector<sVolumeCandidate> &volumes)
{
    AddVolumesOfTables(found, rangeSectors, volumes);
    ClaimTables(found.records, volumes);
    ReadLabelsAndSizes(found, volumes);
    const std::vector<uint32_t> copies = FindCopiedTables(found, matcher, rangeSectors, volumes);
    for (const uint32_t i : copies | std::views::reverse)
        volumes.erase(volumes.begin() + i);
    if (!copies.empty())
        ClaimTables(found.records, volumes);
    AddVolumesOfBootSectors(found.bootSectors, volumes);
}

void ReadLabelsAndSizes(const cFoundStructures &found, std::vector<sVolumeCandidate> &volumes)
{
    for (uint32_t i = 0; i < found.records.GetCount(); ++i) {
        const sFoundRecord &record = found.records[i];
        if (!record.Is(sFoundRecord::kIsInTable) || record.number > kBadClustersRecord)
            continue;
        sVolumeCandidate &volume = volumes[record.volume];
        if (record.number == kVolumeRecord && volume.label.empty()) {
            if (const auto label = found.records.FindPart(record, sFoundPart::Label))
                volume.label = label->value.WideText();
        } else if (record.number == kBadClustersRecord &&
                   volume.sectorCount == sVolumeCandidate::kUnknownSize) {
            // $BadClus has a stream as long as the volume.
            if (const auto bad = found.records.FindPart(record, sFoundPart::Data, "$Bad");
                bad && bad->size >= volume.clusterSize)
                volume.sectorCount = bad->size / kBlockSize;
        }
    }
    for (const sFoundBootSector &boot : found.bootSectors) {
        for (sVolumeCandidate &volume : volumes) {
            if (boot.IsOf(volume.start, volume.clusterSize) &&
                (volume.sectorCount == sVolumeCandidate::kUnknownSize ||
                 volume.sectorCount < boot.sectorCount))
                volume.sectorCount = boot.sectorCount;
        }
    }
}

} // namespace tessaro::ntfs_scan
