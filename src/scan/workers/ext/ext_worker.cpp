#include "scan/workers/ext/ext_worker.h"

#include "fs/core/reading/lost_sectors.h"
#include "fs/ext/ext_inode.h"
#include "scan/store/last_owners.h"
#include "scan/workers/common/empty_folders.h"
#include "scan/workers/common/open_range.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/result_trees.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <tuple>

namespace tessaro {

using namespace ext_scan;

namespace {

// The ids of the volumes in one result lie this far apart, above those of versions and below the store's own.
constexpr uint64_t kVolumeStep = uint64_t{1} << 48;
constexpr uint64_t kMostVolumes = cVFSRSharedMemoryStorageV4::kFirstMadeId / kVolumeStep;

// The journal's transactions count from here on, which is later than any date.
constexpr int64_t kFirstTransaction = int64_t{1} << 62;

// Each is tried at the start of every other one. Only a disk that was made to hold us up has more.
constexpr size_t kMostVolumesToPlace = 16;

// Groups of UFS are never smaller; a superblock that says so would cost a table for every sector.
constexpr uint64_t kSmallestUfsGroup = 32768;

eInodeMap MapOf(const sUfsGeometry &geometry)
{
    using enum eInodeMap;
    if (geometry.type == eFsType::AdaptecUfs)
        return Snap;
    if (geometry.version == 2)
        return geometry.IsBigEndian() ? Ufs2BigEndian : Ufs2;
    return geometry.IsBigEndian() ? Ufs1BigEndian : Ufs1;
}

struct sFoundInode {
    uint64_t index;
    const sInodeRec *record;
    eInodeMap map;
};
// The inodes that the scan found in a table, in the order of their indexes.
using cFoundInTable = std::vector<sFoundInode>;

cFoundInTable FindInTable(const cFoundStructures &found, std::span<const eInodeMap> maps, int64_t start,
                          uint32_t inodeCount, uint32_t inodeSize)
{
    cFoundInTable inTable;
    for (const eInodeMap map : maps | std::views::reverse) { // where two have a slot, the later one holds
        const auto known = std::ssize(inTable);
        const cInodeRecs &inodes = found.GetInodes(map);
        const auto first = static_cast<uint64_t>(std::max<int64_t>(start, 0));
        for (auto inode = std::ranges::lower_bound(inodes, first, {}, &sInodeRec::place);
             inode != inodes.end(); ++inode) {
            const uint64_t offset = inode->place - static_cast<uint64_t>(start);
            if (offset / inodeSize >= inodeCount)
                break;
            if (offset % inodeSize == 0)
                inTable.push_back({offset / inodeSize, &*inode, map});
        }
        std::ranges::inplace_merge(inTable, inTable.begin() + known, {}, &sFoundInode::index);
    }
    inTable.erase(std::ranges::unique(inTable, {}, &sFoundInode::index).begin(), inTable.end());
    return inTable;
}

// The scan's tests are too strict for empty and sparse files, and its records too short for attributes. So a
// block in which it found an inode is read again; the records serve for the sectors of which that fails.
void ConvertTable(cInodeConverter &converter, const sIGrpInfo::sTable &table, uint32_t inodeSize,
                  const cFoundInTable &found, cByteView bitmap)
{
    const sTarget &target = converter.GetTarget();
    const uint64_t perBlock = target.format.blockSize / inodeSize;
    std::vector<uint8_t> block;
    for (auto inode = found.begin(); inode != found.end();) {
        const uint64_t first = inode->index - inode->index % perBlock;
        const uint64_t end = std::min<uint64_t>(first + perBlock, table.inodeCount);
        block.resize((end - first) * inodeSize);
        ReadAroundLostSectors(converter.GetReader(), table.offset + first * inodeSize, block);
        const auto slotOf = [&](uint64_t index) {
            return cByteView(block).Sub((index - first) * inodeSize, inodeSize);
        };
        for (uint64_t index = first; index < end; ++index)
            converter.ConvertInode(slotOf(index), table, index, bitmap);
        for (; inode != found.end() && inode->index < end; ++inode) {
            if (IsZeroFilled(slotOf(inode->index)))
                converter.ConvertRecord(inode->record->Unpack(inode->map), table.firstInode + inode->index);
        }
    }
}

// Only the original descriptor tells of the bitmap: the flags of a backup are those of the day of formatting.
std::vector<uint8_t> ReadExtBitmap(const cInodeConverter &converter, const sExtSuperblock &superblock,
                                   const sIGrpInfo::sTable &table)
{
    const uint32_t perBlock = superblock.GetDescriptorsPerBlock();
    const uint64_t block = superblock.GetDescriptorBlock(table.group / perBlock, 0);
    std::vector<uint8_t> bytes(superblock.descriptorSize);
    if (!converter.GetReader()(block * superblock.blockSize + table.group % perBlock * bytes.size(), bytes))
        return {};
    const sExtGroup group = ReadExtDescriptor(bytes);
    if (!group.IsPlausible(superblock.blockCount) || group.inodeTable * superblock.blockSize != table.offset)
        return {};
    return converter.ReadInodeBitmap(group);
}

// The sectors of the copies, the original first, in groups of the usual size.
std::vector<uint64_t> ListSuperblocks(int64_t startSector, uint64_t blockSize)
{
    const auto start = static_cast<uint64_t>(startSector);
    std::vector<uint64_t> sectors{start + kExtSuperblockOffset / kBlockSize};
    for (const uint64_t group : kExtBackupGroups)
        sectors.push_back(start + (group * 8 * blockSize + (blockSize == 1024)) * (blockSize / kBlockSize));
    return sectors;
}

// The same for all inodes that tell of one file.
using cIdentity = std::tuple<int64_t, uint64_t, uint32_t, std::string_view>;
cIdentity IdentityOf(const cVRFSObjPtr &file)
{
    return {file.GetFirstRunStart(), file.GetSize(), file.GetModifyTime(), file.GetData().Text()};
}

} // namespace

bool cVRFSUniScanWorkerExtFS::Attach(sPartRecord &source, const sScanSettings &settings)
{
    std::unique_ptr<cBaseIO> device = OpenRange(source);
    if (!device)
        return false;
    range_ = &source;
    codePage_ = settings.unixCodePage;
    source_.emplace(std::move(device));
    found_.emplace(source.GetBlockCount());
    return true;
}

std::unique_ptr<cVirtualRFS> cVRFSUniScanWorkerExtFS::MakeResult(eFsType type) const
{
    return MakeResultTree(*range_, type, kRootInode, codePage_);
}

sIGrpInfo cVRFSUniScanWorkerExtFS::ListTables(const sExtVolumeRec &volume)
{
    sIGrpInfo geometry{volume.inodeSize, {}};
    for (const auto &[group, block] : volume.inodeTables)
        geometry.tables.push_back({group, block * volume.blockSize,
                                   uint64_t{group} * volume.inodesPerGroup + 1, volume.inodesPerGroup});
    return geometry;
}

// Those that lie in the source.
sIGrpInfo cVRFSUniScanWorkerExtFS::ListTables(const sUFSVolumeRec &volume) const
{
    const sUfsGeometry &ufs = volume.geometry;
    sIGrpInfo geometry{ufs.GetInodeLayout().inodeSize, {}};
    if (ufs.GetGroupSize() < kSmallestUfsGroup)
        return geometry;
    const int64_t start = volume.start * kBlockSize;
    const auto groupAt = [&](int64_t place) {
        const uint64_t group =
            static_cast<uint64_t>(std::max<int64_t>(place - start, 0)) / ufs.GetGroupSize();
        return static_cast<uint32_t>(std::min<uint64_t>(group, ufs.groupCount - 1));
    };
    for (uint32_t group = groupAt(0); group <= groupAt(static_cast<int64_t>(source_->GetSize())); ++group)
        geometry.tables.push_back({group, ufs.GetInodeTableOffset(group),
                                   uint64_t{group} * ufs.inodesPerGroup, ufs.inodesPerGroup});
    return geometry;
}

// --- The rebuild

void cVRFSUniScanWorkerExtFS::BuildResults(const cFileByTypeInfoProvider *, cProgressNotifyTarget &progress,
                                           eImported imported)
{
    candidates_.clear();
    TakeImport(imported);

    for (auto &[uuid, volume] : found_->extVolumes) {
        if (found_->extVolumes.size() <= kMostVolumesToPlace)
            PlaceFormerVolume(uuid, volume);
    }
    std::vector<std::pair<cVolumeKey, sExtVolumeRec>> clones;
    for (const auto &[uuid, volume] : found_->extVolumes) {
        for (sExtVolumeRec &clone : FindClones(uuid, volume))
            clones.emplace_back(uuid, std::move(clone));
        if (std::optional<sExtVolumeRec> former = FindLargerFormer(uuid, volume))
            clones.emplace_back(uuid, std::move(*former));
    }
    const double share = 100.0 / static_cast<double>(found_->extVolumes.size() + clones.size() +
                                                     found_->ufsVolumes.size() + 1);
    double done = 0;
    const auto rebuild = [&](const std::function<void(cProgressNotifyTarget &)> &ofVolume) {
        cPartialProgress part(progress, done, done + share);
        done += share;
        if (part.ReportPercent(0))
            ofVolume(part);
    };
    // The mounted volume comes first: the tables that a former one shares with it are its own.
    for (const bool isMounted : {true, false}) {
        for (auto &volume : found_->extVolumes) {
            if (volume.second.IsMounted() == isMounted && !volume.second.IsFormer() &&
                volume.second.blockSize != 0)
                rebuild([&](cProgressNotifyTarget &part) { RebuildExt(volume.first, volume.second, part); });
        }
        for (const auto &volume : found_->ufsVolumes) {
            if (volume.second.isMounted == isMounted)
                rebuild([&](cProgressNotifyTarget &part) { RebuildUfs(volume.second, part); });
        }
    }
    for (auto &volume : found_->extVolumes) {
        if (volume.second.IsFormer())
            rebuild([&](cProgressNotifyTarget &part) { RebuildExt(volume.first, volume.second, part); });
    }
    for (auto &clone : clones)
        rebuild([&](cProgressNotifyTarget &part) { RebuildExt(clone.first, clone.second, part); });
}

void cVRFSUniScanWorkerExtFS::TakeImport(eImported imported)
{
    if (!import_)
        return;
    if (imported == eImported::HandOver) {
        candidates_.push_back(std::move(*import_));
        import_.reset();
    } else if (auto copy = TakeImportedTree(import_->result, imported)) {
        candidates_.push_back({.shape = import_->shape,
                               .result = std::move(copy),
                               .isImported = true,
                               .liveFolders = import_->liveFolders,
                               .liveMetadata = import_->liveMetadata,
                               .numbering = import_->numbering,
                               .lastChanges = import_->lastChanges});
    }
}

cVRFSUniScanWorkerExtFS::sVolumeCandidate *cVRFSUniScanWorkerExtFS::FindOrAddCandidate(const sShape &shape)
{
    const auto known = std::ranges::find(candidates_, shape, &sVolumeCandidate::shape);
    if (known != candidates_.end())
        return known->volumeCount + 1 < kMostVolumes ? &*known : nullptr;
    std::unique_ptr<cVirtualRFS> result = MakeResult(shape.type);
    return result ? &candidates_.emplace_back(sVolumeCandidate{shape, std::move(result)}) : nullptr;
}

// Each volume of a result has ids of its own, or the folders of one would list the files of the other.
sTarget cVRFSUniScanWorkerExtFS::sVolumeCandidate::MakeTarget(const sUnixFormat &format,
                                                              uint32_t inodesPerGroup, bool isFormer) const
{
    return {.start = shape.start * kBlockSize,
            .format = format,
            .inodesPerGroup = inodesPerGroup,
            .idBase = (volumeCount + isFormer) * kVolumeStep,
            .isFormer = isFormer};
}

void cVRFSUniScanWorkerExtFS::sVolumeCandidate::TakeNotes(const cInodeConverter &converter)
{
    for (const cInodeConverter::sFolder &folder : converter.GetFolders()) {
        if (!folder.isDeleted)
            liveFolders.push_back(folder);
    }
    std::ranges::copy(converter.GetLiveMetadata(), std::back_inserter(liveMetadata));
    lastChanges.insert(converter.GetLastChanges().begin(), converter.GetLastChanges().end());
}

void cVRFSUniScanWorkerExtFS::RebuildExt(const cVolumeKey &uuid, sExtVolumeRec &volume,
                                         cProgressNotifyTarget &progress)
{
    sVolumeCandidate *candidate =
        FindOrAddCandidate({eFsType::Ext, 0, volume.start, volume.blockSize, volume.blockSize});
    if (!candidate)
        return;
    const std::optional<sExtSuperblock> superblock = ReadSuperblockAgain(uuid, volume);
    if (superblock)
        ReadMetaGroups(*superblock, volume);

    const bool isMounted = candidate->isImported && volume.IsMounted();
    const bool isFormer = volume.IsFormer() || (candidate->isImported && !isMounted);
    sTarget target = candidate->MakeTarget({.type = eFsType::Ext,
                                            .unitSize = volume.blockSize,
                                            .blockSize = volume.blockSize,
                                            .volumeBytes = volume.blockCount * volume.blockSize},
                                           volume.inodesPerGroup, isFormer);
    cInodeConverter converter(*source_, candidate->result->GetStore(), target);
    if (isMounted)
        converter.numbering = candidate->numbering;
    const auto readBitmap = [&](const sIGrpInfo::sTable &table) {
        return superblock ? ReadExtBitmap(converter, *superblock, table) : std::vector<uint8_t>();
    };
    sIGrpInfo geometry = ListTables(volume);
    constexpr eInodeMap kMaps[] = {eInodeMap::ExtBlockMap, eInodeMap::ExtExtents};
    cPartialProgress ofTables(progress, 0, 70);
    cPartialProgress ofJournal(progress, 70, 100);
    const bool hasInodes =
        ConvertTables(*candidate, converter, geometry, kMaps, readBitmap, isMounted, ofTables);
    if (superblock)
        RestoreJournalFile(converter, *superblock);
    converter.NameSystemFiles(volume.journalInode, superblock);

    // The smaller volume that lies over this one has the same journal, and took from it what concerns the
    // tables of both.
    if (volume.presentSectors != 0) {
        std::erase_if(geometry.tables, [&](const sIGrpInfo::sTable &table) {
            const auto known = candidate->tables.find(table.offset);
            return known != candidate->tables.end() && known->second < target.idBase;
        });
    }
    const auto &folders = isMounted ? candidate->liveFolders : converter.GetFolders();
    std::vector<sVersion> versions =
        RecoverFromJournal(converter, volume.journalInode, geometry, folders, *found_, ofJournal);
    if (volume.presentSectors != 0)
        converter.GetStore().EraseObject(converter.IdOf(volume.journalInode));
    if (!hasInodes && !isMounted && versions.empty())
        return;
    if (!isFormer) // else they are older than the files that were there in the end
        std::ranges::move(versions, std::back_inserter(candidate->versions));
    candidate->lastChanges.insert(converter.GetLastChanges().begin(), converter.GetLastChanges().end());
    candidate->volumeCount += !isMounted;
    converter.LinkDirBlocks(FindStrayDirBlocks(*candidate, volume.blockCount * volume.blockSize), geometry);
    if (volume.presentSectors != 0 && superblock)
        JudgeLargerFormer(*candidate, converter, volume, superblock->lastCheck);
}

// A volume that was made smaller has moved the files from behind its end to other inodes, and the former
// inodes are left there: a moved one has kept its generation, which is a random number. Where none was moved,
// an image was written over the larger volume, and nothing is left of what that had in its place. The image
// may have been made smaller itself. But a volume is always checked before that, so files behind its end that
// changed later than its last check tell of an image, too.
void cVRFSUniScanWorkerExtFS::JudgeLargerFormer(const sVolumeCandidate &candidate,
                                                const cInodeConverter &converter, const sExtVolumeRec &former,
                                                uint32_t lastCheck)
{
    std::map<uint64_t, uint64_t> tables; // offsets, by the ids of their first inodes
    for (const auto &[offset, firstId] : candidate.tables)
        tables.emplace(firstId, offset);
    // 0 where the inode cannot be read, or was made by a tool that gives none.
    const auto generationOf = [&](const cVRFSObjPtr &file) {
        const auto behind = tables.upper_bound(file.GetId());
        if (behind == tables.begin())
            return uint32_t{0};
        const auto [firstId, offset] = *std::prev(behind);
        const uint64_t index = file.GetId() - firstId;
        std::array<uint8_t, 128> inode;
        return index < former.inodesPerGroup &&
                       converter.GetReader()(offset + index * former.inodeSize, inode)
                   ? GetExtInodeGeneration(inode)
                   : 0;
    };

    cVFSRSharedMemoryStorageV4 &store = converter.GetStore();
    const std::vector<const cVRFSObjPtr *> objects = store.GetObjects();
    const uint64_t firstFormerId = converter.GetTarget().idBase;
    std::map<std::tuple<uint32_t, uint64_t, uint32_t>, uint64_t> left; // ids, by generation, size and date
    bool wasMadeSmaller = false;
    for (const cVRFSObjPtr *file : objects | std::views::reverse) { // those of the former volume first
        const bool isLeft = file->GetId() >= firstFormerId;
        const bool isListed = (file->flags & vrfs_flag::kDeleted) == 0 && !file->GetName().empty();
        const uint32_t generation = file->IsFile() && (isLeft || isListed) ? generationOf(*file) : 0;
        if (generation == 0)
            continue;
        const std::tuple identity(generation, file->GetSize(), file->GetModifyTime());
        if (isLeft) {
            left.emplace(identity, file->GetId());
        } else if (const auto moved = left.find(identity); moved != left.end()) {
            store.EraseObject(moved->second);
            wasMadeSmaller = true;
        }
    }
    const auto isLaterThanCheck = [&](const auto &change) { // of an inode's id, and its time above 30 bits
        return change.first >= firstFormerId && change.second >> 30 > lastCheck;
    };
    if (wasMadeSmaller && std::ranges::none_of(converter.GetLastChanges(), isLaterThanCheck))
        return;
    const int64_t end = (former.start + static_cast<int64_t>(former.presentSectors)) * kBlockSize;
    const auto isOverwritten = [end](const sExtent &run) {
        return !run.IsSparse() && run.volumeOffset < end;
    };
    for (const cVRFSObjPtr *object : objects) {
        if (object->GetId() >= firstFormerId && object->IsFile() &&
            std::ranges::any_of(object->GetRunList().GetExtents(), isOverwritten))
            store.AddFlags(object->GetId(), vrfs_flag::kOverwritten);
    }
}

void cVRFSUniScanWorkerExtFS::RebuildUfs(const sUFSVolumeRec &volume, cProgressNotifyTarget &progress)
{
    const sUfsGeometry &ufs = volume.geometry;
    sVolumeCandidate *candidate =
        FindOrAddCandidate({ufs.type, ufs.version, volume.start, ufs.fragmentSize, ufs.blockSize});
    if (!candidate)
        return;
    const bool isMounted = candidate->isImported && volume.isMounted;
    sTarget target =
        candidate->MakeTarget(ufs.GetFormat(), ufs.inodesPerGroup, candidate->isImported && !isMounted);
    target.ufsInode = &ufs.GetInodeLayout();
    cInodeConverter converter(*source_, candidate->result->GetStore(), target);
    const eInodeMap map = MapOf(ufs);
    const auto readBitmap = [&](const sIGrpInfo::sTable &table) {
        return converter.ReadInodeBitmap(ufs, table.group);
    };
    sIGrpInfo geometry = ListTables(volume);
    candidate->volumeCount +=
        ConvertTables(*candidate, converter, geometry, {&map, 1}, readBitmap, isMounted, progress);
}

// The record has only what is needed of every volume.
std::optional<sExtSuperblock> cVRFSUniScanWorkerExtFS::ReadSuperblockAgain(const cVolumeKey &uuid,
                                                                           const sExtVolumeRec &volume) const
{
    std::vector<uint64_t> sectors = ListSuperblocks(volume.start, volume.blockSize);
    sectors.insert(sectors.begin() + 1, volume.superblockSector);
    for (const uint64_t sector : sectors) {
        if (const auto superblock = ReadSuperblock(uuid, volume.blockSize, sector))
            return superblock;
    }
    return std::nullopt;
}

std::optional<sExtSuperblock>
cVRFSUniScanWorkerExtFS::ReadSuperblock(const cVolumeKey &uuid, uint32_t blockSize, uint64_t sector) const
{
    std::array<uint8_t, kExtSuperblockSize> bytes;
    const auto superblock = source_->Read(static_cast<int64_t>(sector * kBlockSize), bytes)
                                ? ReadExtSuperblock(bytes)
                                : std::nullopt;
    const bool isIts = superblock && !superblock->hasOddDescriptorSize && KeyOf(superblock->uuid) == uuid &&
                       superblock->blockSize == blockSize;
    return isIts ? superblock : std::nullopt;
}

// Where a volume was formatted again, the new superblocks lie on all of the old ones. Those in the former
// journal are left, but do not say where their volume began: mostly where the new one does. The inodes that
// stand in its tables then tell.
void cVRFSUniScanWorkerExtFS::PlaceFormerVolume(const cVolumeKey &uuid, sExtVolumeRec &volume) const
{
    const auto superblock = volume.votes.size() == 1 && !volume.IsMounted()
                                ? ReadSuperblock(uuid, volume.blockSize, volume.superblockSector)
                                : std::nullopt;
    // Smaller groups would be too many.
    if (!superblock || superblock->group != 0 || superblock->blocksPerGroup < superblock->blockSize)
        return;
    constexpr eInodeMap kMaps[] = {eInodeMap::ExtBlockMap, eInodeMap::ExtExtents};
    const auto countTables = [&](const sExtVolumeRec &at) {
        return std::ranges::count_if(ListTables(at).tables, [&](const sIGrpInfo::sTable &table) {
            return !FindInTable(*found_, kMaps, at.start * kBlockSize + static_cast<int64_t>(table.offset),
                                table.inodeCount, at.inodeSize)
                        .empty();
        });
    };
    auto most = countTables(volume);
    sExtVolumeRec moved = volume;
    moved.inodeTables.clear();
    const uint64_t sourceBlocks = source_->GetSize() / superblock->blockSize;
    for (uint32_t group = 0; group < volume.groupCount && superblock->GetFirstBlockOf(group) < sourceBlocks;
         ++group) {
        if (const uint64_t table = GuessInodeTableBlock(*superblock, group); table != 0)
            moved.inodeTables[group] = table;
    }
    for (const sExtVolumeRec &other : found_->extVolumes | std::views::values) {
        moved.start = other.start;
        if (const auto count = countTables(moved); &other != &volume && count > most) {
            most = count;
            volume = moved;
        }
    }
}

// The volume at that start, of which these are superblocks: as large as the first of them says, with the
// tables that stand behind them.
sExtVolumeRec cVRFSUniScanWorkerExtFS::ReadVolumeAt(const cVolumeKey &uuid, uint32_t blockSize, int64_t start,
                                                    std::span<const uint64_t> superblocks) const
{
    sExtVolumeRec volume;
    for (const uint64_t sector : superblocks) {
        const std::optional<sExtSuperblock> superblock = ReadSuperblock(uuid, blockSize, sector);
        if (!superblock || (volume.blockSize != 0 && volume.inodeTables.size() == volume.groupCount))
            continue;
        if (volume.blockSize == 0) {
            volume.SetGeometry(*superblock, start);
            volume.superblockSector = sector;
        }
        std::vector<uint8_t> bytes(blockSize);
        const uint64_t first = superblock->GetBlockBehindSuperblock(superblock->group);
        const uint64_t count =
            std::min<uint64_t>(superblock->GetLeadingDescriptorBlocks(), source_->GetSize() / blockSize);
        for (uint64_t i = 0; i < count; ++i) {
            if (source_->Read(start * kBlockSize + static_cast<int64_t>((first + i) * blockSize), bytes))
                volume.AddDescriptors(i * superblock->GetDescriptorsPerBlock(), bytes);
        }
    }
    return volume;
}

// A clone has the UUID of its volume, so its superblocks only count as votes for another start. Two of them
// must stand there, for the journal holds single ones. One of the two may have grown since.
std::vector<sExtVolumeRec> cVRFSUniScanWorkerExtFS::FindClones(const cVolumeKey &uuid,
                                                               const sExtVolumeRec &volume) const
{
    std::vector<sExtVolumeRec> clones;
    if (volume.blockSize == 0)
        return clones;
    for (const uint64_t vote : volume.votes | std::views::keys) {
        const auto start = static_cast<int64_t>(vote);
        const auto liesApart = [&](uint64_t sectorCount) {
            const auto isApart = [&](const sExtVolumeRec &other) {
                return LieApart(start, sectorCount, other.start, other.GetSectorCount());
            };
            return isApart(volume) && std::ranges::all_of(clones, isApart);
        };
        if (vote >= source_->GetSize() / kBlockSize || !liesApart(1))
            continue;
        std::vector<uint64_t> superblocks = ListSuperblocks(start, volume.blockSize);
        std::erase_if(superblocks, [&](uint64_t sector) {
            return !ReadSuperblock(uuid, volume.blockSize, sector).has_value();
        });
        if (superblocks.size() < 2)
            continue;
        sExtVolumeRec clone = ReadVolumeAt(uuid, volume.blockSize, start, superblocks);
        // The volume may have been written over the end of a larger one.
        if (liesApart(std::min(clone.GetSectorCount(), volume.GetSectorCount())))
            clones.push_back(std::move(clone));
    }
    return clones;
}

// The image of a system grows to the size of the card that it is written to. Who writes it there once more
// leaves a small volume over a larger one with the same UUID, of which the backups behind the small one tell.
// So do they after a volume was made smaller; see JudgeLargerFormer.
std::optional<sExtVolumeRec> cVRFSUniScanWorkerExtFS::FindLargerFormer(const cVolumeKey &uuid,
                                                                       const sExtVolumeRec &volume) const
{
    constexpr int kMostTried = 8; // only a file in the place of the first ones could hide the others
    const auto present = volume.blockSize != 0 ? ReadSuperblockAgain(uuid, volume) : std::nullopt;
    if (!present || present->blocksPerGroup < present->blockSize) // smaller groups would be too many
        return std::nullopt;
    const uint64_t end = source_->GetSize() / present->blockSize;
    int tried = 0;
    for (uint32_t group = volume.groupCount; present->GetFirstBlockOf(group) < end && tried < kMostTried;
         ++group) {
        if (!present->HasSuperblockIn(group))
            continue;
        ++tried;
        const uint64_t sector = static_cast<uint64_t>(volume.start) +
                                present->GetFirstBlockOf(group) * (present->blockSize / kBlockSize);
        sExtVolumeRec former = ReadVolumeAt(uuid, volume.blockSize, volume.start, {&sector, 1});
        if (former.groupCount <= group)
            continue;
        former.presentSectors = volume.GetSectorCount();
        former.votes = {{sector, 1}}; // none for its start makes it a former one
        return former;
    }
    return std::nullopt;
}

// Descriptors that stand with their groups follow no superblock, so the scan has not seen them.
void cVRFSUniScanWorkerExtFS::ReadMetaGroups(const sExtSuperblock &superblock, sExtVolumeRec &volume) const
{
    const uint32_t perBlock = superblock.GetDescriptorsPerBlock();
    std::vector<uint8_t> bytes(superblock.blockSize);
    for (uint32_t i = superblock.GetLeadingDescriptorBlocks(); i < superblock.GetDescriptorBlockCount();
         ++i) {
        const uint32_t first = i * perBlock;
        const uint32_t end = std::min(first + perBlock, volume.groupCount);
        for (const uint64_t block : superblock.GetMetaGroupBlocks(i)) {
            const auto known = std::distance(volume.inodeTables.lower_bound(first),
                                             volume.inodeTables.lower_bound(first + perBlock));
            const int64_t place =
                volume.start * kBlockSize + static_cast<int64_t>(block * superblock.blockSize);
            if (first + known < end && source_->Read(place, bytes))
                volume.AddDescriptors(first, bytes);
        }
    }
}

// False when none of the tables had anything to add.
bool cVRFSUniScanWorkerExtFS::ConvertTables(sVolumeCandidate &candidate, cInodeConverter &converter,
                                            sIGrpInfo &geometry, std::span<const eInodeMap> maps,
                                            const cReadBitmap &readBitmap, bool isMounted,
                                            cProgressNotifyTarget &progress) const
{
    bool hasInodes = false;
    double done = 0;
    for (sIGrpInfo::sTable &table : geometry.tables) {
        if (!progress.ReportPercent(100 * done++ / static_cast<double>(geometry.tables.size())))
            break;
        const cFoundInTable found =
            isMounted
                ? cFoundInTable()
                : FindInTable(*found_, maps, converter.GetTarget().start + static_cast<int64_t>(table.offset),
                              table.inodeCount, geometry.inodeSize);
        table.firstId = converter.GetTarget().idBase + table.firstInode;
        if (!isMounted && found.empty())
            continue;
        const auto [known, isNew] = candidate.tables.emplace(table.offset, table.firstId);
        table.firstId = known->second;
        if (isNew && !found.empty()) {
            ConvertTable(converter, table, geometry.inodeSize, found, readBitmap(table));
            hasInodes = true;
        }
    }
    converter.ReadFolders(geometry);
    candidate.TakeNotes(converter);
    return hasInodes;
}

// Folders whose inode is lost still say, in their first block, who they are and where they stood. Such a
// block inside a live file is a copy in the journal, or belongs to the image of another volume.
std::vector<const sDirBlockRec *>
cVRFSUniScanWorkerExtFS::FindStrayDirBlocks(const sVolumeCandidate &candidate, uint64_t volumeBytes) const
{
    const int64_t start = candidate.shape.start;
    const int64_t end = start + static_cast<int64_t>(volumeBytes / kBlockSize);
    const auto &blocks = found_->GetDirBlocks();
    std::map<uint64_t, const sDirBlockRec *> strays;
    for (auto at = blocks.lower_bound(static_cast<uint64_t>(std::max<int64_t>(start, 0)));
         at != blocks.end() && static_cast<int64_t>(at->first) < end; ++at)
        strays.emplace(at->first, &at->second);

    const auto dropThoseIn = [&](const cExtentMap &runs) {
        for (const sExtent &run : runs.GetExtents()) {
            const auto place = static_cast<uint64_t>(run.volumeOffset);
            if (!run.IsSparse())
                strays.erase(strays.lower_bound(place / kBlockSize),
                             strays.lower_bound((place + run.length) / kBlockSize));
        }
    };
    for (const cInodeConverter::sFolder &folder : candidate.liveFolders)
        dropThoseIn(PlaceRuns(folder.runs, start * kBlockSize));
    if (strays.empty())
        return {};
    for (const cVRFSObjPtr *object : candidate.result->GetStore().GetObjects()) {
        if ((object->flags & vrfs_flag::kDeleted) == 0)
            dropThoseIn(object->GetRunList());
    }
    std::vector<const sDirBlockRec *> inOrder;
    for (const auto &stray : strays)
        inOrder.push_back(stray.second);
    return inOrder;
}

// --- Results

// Where a volume was formatted again, the inode tables of both may lie on the same sectors, and the journal
// of the former one has copies of its inodes. What one of them calls by its name the others then have without
// one.
void cVRFSUniScanWorkerExtFS::DropNamelessTwins(cVFSRSharedMemoryStorageV4 &store)
{
    const std::vector<const cVRFSObjPtr *> objects = store.GetObjects();
    const auto isNameless = [](const cVRFSObjPtr *object) {
        return object->IsFile() && object->GetName().empty() && (object->flags & vrfs_flag::kDeleted) != 0;
    };
    std::set<cIdentity> known;
    for (const cVRFSObjPtr *object : objects) {
        if (object->IsFile() && !object->GetName().empty())
            known.insert(IdentityOf(*object));
    }
    for (const cVRFSObjPtr *object : objects) {
        if (isNameless(object) && !known.insert(IdentityOf(*object)).second)
            store.EraseObject(object->GetId());
    }
}

void cVRFSUniScanWorkerExtFS::FlagHidden(cVFSRSharedMemoryStorageV4 &store)
{
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        if (object->GetName().starts_with('.'))
            store.AddFlags(object->GetId(), vrfs_flag::kHidden);
    }
}

void cVRFSUniScanWorkerExtFS::FlagOverwritten(const sVolumeCandidate &candidate) const
{
    cVFSRSharedMemoryStorageV4 &store = candidate.result->GetStore();
    const std::vector<const cVRFSObjPtr *> objects = store.GetObjects();
    const auto isDeleted = [](const cVRFSObjPtr *object) {
        return (object->flags & vrfs_flag::kDeleted) != 0;
    };
    if (std::ranges::none_of(objects, isDeleted))
        return;

    cOccupiedSpace occupied(source_->GetSize() / kBlockSize, candidate.shape.start * kBlockSize,
                            candidate.shape.unitSize);
    occupied.Mark(candidate.liveMetadata);
    for (const cInodeConverter::sFolder &folder : candidate.liveFolders)
        occupied.Mark(PlaceRuns(folder.runs, candidate.shape.start * kBlockSize));
    for (const cVRFSObjPtr *object : objects) {
        if (!isDeleted(object))
            occupied.Mark(object->GetRunList());
    }
    cLastOwners owners(occupied);
    std::set<uint64_t> versions;
    for (const sVersion &version : candidate.versions) {
        if (const cVRFSObjPtr *file = store.FindObject(version.id)) {
            const auto lastChange = static_cast<uint64_t>(kFirstTransaction + version.time);
            owners.Add({.file = version.id, .lastChange = lastChange}, file->GetRunList());
            owners.Add({.owner = version.id, .lastChange = lastChange}, version.nodes);
            versions.insert(version.id);
        }
    }
    // What a formatting left is older than all that the journal knows. It may come from the journal of the
    // former volume, and so show one place as it was at several times. The inodes' change times tell which.
    std::map<cIdentity, uint64_t> leftovers;
    for (const cVRFSObjPtr *object : objects) {
        if (isDeleted(object) && object->IsFile() && !versions.contains(object->GetId())) {
            const uint64_t owner = leftovers.emplace(IdentityOf(*object), object->GetId()).first->second;
            const auto known = candidate.lastChanges.find(object->GetId());
            const uint64_t lastChange = known != candidate.lastChanges.end()
                                            ? known->second
                                            : uint64_t{object->GetCreateTime()} << 30;
            owners.Add({object->GetId(), owner, lastChange}, object->GetRunList());
        }
    }
    owners.Flag(store);
}

std::vector<sScanResultEntry> cVRFSUniScanWorkerExtFS::CollectResults()
{
    std::vector<sScanResultEntry> results;
    for (sVolumeCandidate &candidate : std::exchange(candidates_, {})) {
        cVFSRSharedMemoryStorageV4 &store = candidate.result->GetStore();
        DropNamelessTwins(store);
        FlagHidden(store);
        FlagOverwritten(candidate);
        store.LinkObjectsIntoTree(nullptr);
        LinkLiveFolders(store);
        if (!store.RootHasChildren())
            continue;
        const auto start = static_cast<uint64_t>(candidate.shape.start);
        results.push_back({std::move(candidate.result),
                           {},
                           start,
                           range_->GetBlockCount() - start,
                           candidate.shape.blockSize,
                           candidate.shape.type,
                           candidate.isImported ? 0u : 1u});
    }
    return results;
}

} // namespace tessaro
