#include "scan/workers/jfs/jfs_worker.h"

#include "base/text/code_pages.h"
#include "fs/jfs/vjfs.h"
#include "scan/workers/common/open_range.h"
#include "scan/workers/common/volume_import.h"

#include <algorithm>
#include <set>
#include <tuple>

namespace tessaro {
namespace {

using jfs::kSecondSuperblockSector;
using jfs::kSuperblockSector;
using jfs_scan::sInodeRec;

constexpr uint8_t kFromAggregateInode = 1;
constexpr uint8_t kFromSuperblockPair = 2;
constexpr uint8_t kFromLoneSuperblock = 3;
constexpr uint8_t kFromInodes = 4;
constexpr uint32_t kAggregateFileset = 1;

uint64_t IdOf(uint64_t fileset, uint32_t inode)
{
    return inode == jfs::kRootInode ? (uint64_t{1} << 32) + fileset : jfs::MakeId(fileset, inode);
}

uint64_t IdOf(const sInodeRec *inode) { return IdOf(inode->GetFileset(), inode->number); }

// From the volume's start.
int64_t SectorOfExtent(uint64_t extent, uint32_t blockSize)
{
    return static_cast<int64_t>(jfs_scan::BlocksOf(extent).address * (blockSize / kBlockSize));
}

// An inode knows its own place in its volume, and so tells the sector at which a volume of such blocks
// begins.
int64_t StartByInode(int64_t sector, const sInodeRec &inode, uint32_t blockSize)
{
    return sector - SectorOfExtent(inode.ownExtent, blockSize) - inode.number % jfs::kInodesPerExtent;
}

// Tells to which volumes of the list an inode can belong, by their numbers there.
class cVolumesByStart {
public:
    explicit cVolumesByStart(const std::deque<cVolumeListWorker::sVolumeRec> &volumes)
    {
        for (size_t i = 0; i < volumes.size(); ++i)
            numbers_[{volumes[i].start, volumes[i].blockSize}] = i;
    }
    std::vector<size_t> FindAllOf(int64_t sector, const sInodeRec &inode) const
    {
        std::vector<size_t> found;
        for (uint32_t blockSize = kBlockSize; jfs::IsBlockSize(blockSize); blockSize *= 2) {
            const auto volume = numbers_.find({StartByInode(sector, inode, blockSize), blockSize});
            if (volume != numbers_.end())
                found.push_back(volume->second);
        }
        return found;
    }

private:
    std::map<std::pair<int64_t, uint32_t>, size_t> numbers_;
};

// Only a superblock tells whether folders have an index; nearly all have.
const jfs::sLayout &ReadLayout(cBaseIO &source, int64_t start)
{
    std::array<uint8_t, kBlockSize> bytes;
    for (const int64_t sector : {start + kSuperblockSector, start + kSecondSuperblockSector}) {
        if (sector < 0 || source.ReadBlocksAt(sector, bytes.data(), 1) != 1)
            continue;
        if (const auto superblock = jfs::ParseLinuxSuperblock(bytes))
            return *superblock->layout;
    }
    return jfs::kLinuxLayout;
}

// Puts the inodes of one volume into its store.
struct sRebuild {
    jfs::sTrees trees;
    cVFSRSharedMemoryStorageV4 &store;
    bool isImported;

    void RebuildInode(const sInodeRec &inode)
    {
        const uint32_t fileset = inode.GetFileset();
        const uint64_t id = IdOf(&inode), filesetFolder = IdOf(fileset, jfs::kRootInode);
        if (!store.FindObject(filesetFolder))
            store.PutFolder(filesetFolder, {jfs::kRootId, jfs::NameOfFileset(fileset)});

        const auto root = inode.MakeRoot();
        if (!store.FindObject(id) && Put(inode, root)) {
            const bool isDeleted = isImported || inode.Is(sInodeRec::kDeleted);
            store.AddFlags(id,
                           FlagsFromAttributes(inode.GetRights()) | (isDeleted ? vrfs_flag::kDeleted : 0));
        }
        if (inode.Is(sInodeRec::kFolder))
            trees.ListFolder(root, Naming(inode, eDirEntry::Primary), Naming(inode, eDirEntry::Secondary));
    }

    bool Put(const sInodeRec &inode, cByteView root)
    {
        sVRFSEntry entry{.times = {inode.modified, inode.accessed, inode.changed}};
        if (inode.Is(sInodeRec::kFolder)) {
            entry.parent = IdOf(inode.GetFileset(), std::max(inode.GetParent(), jfs::kRootInode));
            return store.PutFolder(IdOf(&inode), entry) != nullptr;
        }
        const std::optional<cExtentMap> runs = trees.MapFile(root, inode.size);
        return runs && store.PutFile(IdOf(&inode), entry, *runs);
    }

    // No entry changes an object that the import has put.
    jfs::sTrees::cOnEntry Naming(const sInodeRec &folder, eDirEntry kind)
    {
        return [this, &folder, kind](uint32_t number, const _guardchar<char16_t> &name) {
            const uint64_t id = IdOf(folder.GetFileset(), number);
            const cVRFSObjPtr *known = isImported ? store.FindObject(id) : nullptr;
            if (number != jfs::kRootInode && (!known || (known->flags & vrfs_flag::kDeleted) != 0))
                store.AddDirEntry(id, IdOf(&folder), name, kind);
            return true;
        };
    }
};

} // namespace

bool cVRFSUniScanWorkerJFS::Attach(sPartRecord &source, const sScanSettings &settings)
{
    source_ = &source;
    namesCodePage_ = settings.jfsNamesAreInCodePage ? settings.unixCodePage : kUtf8CodePage;
    ClearRecords();
    return true;
}

void cVRFSUniScanWorkerJFS::ClearRecords()
{
    superblocks_.clear();
    aggregateInodes_.clear();
    inodes_.clear();
    descriptions_.Release();
}

// The inodes are not marked as used: the deleted ones lie between the others.
std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerJFS::MapIntactVolume(cVFS &mounted,
                                                                       cProgressNotifyTarget &progress)
{
    auto *volume = dynamic_cast<cVJFS *>(&mounted);
    if (!volume || volume->GetTypeCode() != eFsType::LinuxJfs)
        return std::nullopt;
    std::unique_ptr<cVirtualRFS> tree = MakeTree();
    sImportRules rules;
    rules.idOf = [](const cFSObject &object) {
        return IdOf(object.id >> 32, static_cast<uint32_t>(object.id));
    };
    rules.onObject = [&tree](const sImportedObject &imported) {
        if (imported.object.name.starts_with(u'.'))
            tree->GetStore().AddFlags(imported.id, vrfs_flag::kHidden);
    };
    std::optional<sFreeSpaceHolder> space = ImportVolume(*volume, tree->GetStore(), progress, rules);
    if (!space)
        return std::nullopt;
    for (const cExtentMap &map : volume->GetInodeMaps())
        space->MarkUsed(map.GetExtents());
    KeepImported(std::move(tree), volume->GetBlockSize());
    return space;
}

// --- Sectors

void cVRFSUniScanWorkerJFS::ScanSectors(const cScanChunk &chunk)
{
    const cByteView all = chunk.From(0);
    std::vector<uint8_t> description;
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        const cByteView bytes = all.Sub(uint64_t{i} * kBlockSize, kBlockSize);
        // An inode has its fileset here, and a superblock its version.
        const uint32_t fileset = bytes.U32(4);
        const auto sector = static_cast<int64_t>(chunk.GetFirstSector() + i);
        if (const auto superblock =
                bytes.StartsWith("JFS1") ? jfs::ParseLinuxSuperblock(bytes) : std::nullopt) {
            superblocks_[sector] = {superblock->blockCount, superblock->blockSize};
        } else if (fileset == kAggregateFileset) {
            TestAggregateInode(bytes, sector);
        } else if (fileset >= jfs::kFirstFileset && fileset <= 255) {
            if (const auto inode = jfs_scan::RecogniseInode(bytes, source_->GetBlockCount(), description))
                AddInode(sector, *inode);
        }
    }
}

// Inode 1 of the aggregate maps its inode table with two pages or more; their blocks tell the block size.
void cVRFSUniScanWorkerJFS::TestAggregateInode(cByteView bytes, int64_t sector)
{
    const uint64_t size = bytes.U64(24), blocks = bytes.U64(32);
    if (bytes.U32(8) == 1 && size >= 8192 && size % kBlockSize == 0 && blocks != 0 &&
        jfs::IsBlockSize(size / blocks))
        aggregateInodes_[sector] = {bytes.U64(16), static_cast<uint32_t>(size / blocks)};
}

bool cVRFSUniScanWorkerJFS::AddInode(int64_t sector, sInodeRec inode)
{
    inode.description = descriptions_.Keep(inode.description);
    return inodes_.emplace(sector, inode).second;
}

bool cVRFSUniScanWorkerJFS::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    return HasKeyIn(superblocks_, firstSector, sectorCount) ||
           HasKeyIn(aggregateInodes_, firstSector, sectorCount) ||
           HasKeyIn(inodes_, firstSector, sectorCount);
}

// --- Results

// The block size of a superblock that agrees is trusted before that of the inode.
void cVRFSUniScanWorkerJFS::AddVolumesOfAggregateInodes()
{
    for (const auto &[sector, inode] : aggregateInodes_) {
        const int64_t table = sector - 1;
        const uint64_t extent = inode.value;
        const auto agrees = [&](cLandmarks::const_iterator superblock, int64_t place) {
            return table - SectorOfExtent(extent, superblock->second.blockSize) == superblock->first - place;
        };
        const auto behind = superblocks_.upper_bound(table);
        uint32_t blockSize = inode.blockSize;
        if (behind != superblocks_.begin() && agrees(std::prev(behind), kSuperblockSector))
            blockSize = std::prev(behind)->second.blockSize;
        else if (behind != superblocks_.end() && agrees(behind, kSecondSuperblockSector))
            blockSize = behind->second.blockSize;
        FindOrAddVolume(table - SectorOfExtent(extent, blockSize), blockSize, kFromAggregateInode);
    }
}

// The first of a pair makes the volume, and so the second is passed over.
void cVRFSUniScanWorkerJFS::AddVolumesOfSuperblocks()
{
    std::set<int64_t> starts;
    for (const sVolumeRec &volume : volumes_)
        starts.insert(volume.start);
    for (const auto &[sector, superblock] : superblocks_) {
        const int64_t ifFirst = sector - kSuperblockSector, ifSecond = sector - kSecondSuperblockSector;
        if (starts.contains(ifFirst) || starts.contains(ifSecond))
            continue;
        const bool hasSecond = superblocks_.contains(ifFirst + kSecondSuperblockSector);
        const bool isSecond = !hasSecond && superblocks_.contains(ifSecond + kSuperblockSector);
        const uint8_t rating = hasSecond || isSecond ? kFromSuperblockPair : kFromLoneSuperblock;
        starts.insert(FindOrAddVolume(isSecond ? ifSecond : ifFirst, superblock.blockSize, rating).start);
    }
}

// The head of a volume may be overwritten, with all that tells where it began. Then the inodes that belong to
// no other one vote. Single ones may be left of anything; several that agree are a volume. It has the size of
// block that nearly all have.
void cVRFSUniScanWorkerJFS::AddVolumesOfInodes()
{
    constexpr uint32_t kUsualBlockSize = 4096;
    constexpr size_t kFewestVotes = 8;
    std::map<int64_t, size_t> votes;
    const cVolumesByStart known(volumes_);
    for (const auto &[sector, inode] : inodes_) {
        if (known.FindAllOf(sector, inode).empty())
            ++votes[StartByInode(sector, inode, kUsualBlockSize)];
    }
    for (const auto &[start, count] : votes) {
        if (count >= kFewestVotes)
            FindOrAddVolume(start, kUsualBlockSize, kFromInodes);
    }
}

// Of the inodes with one number, left by earlier file systems at the same start, a volume gets the one that
// is not deleted and was changed last.
std::vector<cVRFSUniScanWorkerJFS::cInodes> cVRFSUniScanWorkerJFS::ShareOutInodes() const
{
    std::vector<cInodes> shares(volumes_.size());
    const cVolumesByStart known(volumes_);
    for (const auto &[sector, inode] : inodes_) {
        for (const size_t volume : known.FindAllOf(sector, inode))
            shares[volume].push_back(&inode);
    }
    for (cInodes &share : shares) {
        std::ranges::stable_sort(share, {}, [](const sInodeRec *inode) {
            return std::tuple(IdOf(inode), inode->Is(sInodeRec::kDeleted), ~inode->changed);
        });
        share.erase(
            std::ranges::unique(share, {}, [](const sInodeRec *inode) { return IdOf(inode); }).begin(),
            share.end());
    }
    return shares;
}

void cVRFSUniScanWorkerJFS::BuildResults(const cFileByTypeInfoProvider *, cProgressNotifyTarget &progress,
                                         eImported imported)
{
    ResetTrees(imported);
    AddVolumesOfAggregateInodes();
    AddVolumesOfSuperblocks();
    AddVolumesOfInodes();
    const std::unique_ptr<cBaseIO> device = OpenRange(*source_);
    if (!device || !progress.ReportPercent(0))
        return;

    const std::vector<cInodes> shares = ShareOutInodes();
    double done = 0;
    for (size_t i = 0; i < volumes_.size(); ++i) {
        sVolumeRec &volume = volumes_[i];
        if (!shares[i].empty()) {
            sRebuild rebuild{{*device, volume.start * kBlockSize, volume.blockSize,
                              ReadLayout(*device, volume.start), namesCodePage_},
                             StoreOf(volume),
                             volume.IsImported()};
            for (const sInodeRec *inode : shares[i]) {
                rebuild.RebuildInode(*inode);
                if (!progress.ReportPercent(
                        std::min(100.0, ++done * 100 / static_cast<double>(inodes_.size()))))
                    return;
            }
        }
        FinishTree(volume);
    }
}

} // namespace tessaro
