// A volume that still mounts is taken over by its reader's walk. The scan then leaves out the blocks of its
// inodes and folders, so these are looked at here: deleted inodes and entries stand between the live ones.

#include "base/rounding.h"
#include "fs/xfs/vxfs.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/volume_import.h"
#include "scan/workers/xfs/xfs_worker.h"

#include <algorithm>

namespace tessaro {

using namespace xfs_scan;

namespace {

class cMetadataSweep {
public:
    cMetadataSweep(const cVXFS &volume, const cVFSRSharedMemoryStorageV4 &store, cFindings &found,
                   sFreeSpaceHolder &space)
        : volume_(volume), geometry_(volume.GetSuperblock().geometry), store_(store), found_(found),
          space_(space)
    {
    }

    // The blocks of the imported inodes and of the table, in the order of the disk. False when it was
    // stopped.
    bool Run(const cObjectHandle *inodeTable, cProgressNotifyTarget &progress)
    {
        cBitMap blocks;
        if (!blocks.Create(space_.used.GetSize(), false))
            return false;
        for (const cVRFSObjPtr *object : store_.GetObjects()) {
            if (const std::optional<int64_t> position = geometry_.PositionOfInode(object->GetId()))
                blocks.SetRange(BlockAt(*position), 1, true);
        }
        for (const sExtent &run : inodeTable ? inodeTable->GetExtents() : std::span<const sExtent>())
            blocks.SetRange(BlockAt(run.volumeOffset), DivideUp(run.length, geometry_.blockSize), true);

        for (uint64_t block = blocks.CountClearRun(0); block < blocks.GetSize();
             block += 1 + blocks.CountClearRun(block + 1)) {
            if (!progress.ReportPercent(100.0 * static_cast<double>(block) /
                                        static_cast<double>(blocks.GetSize())))
                return false;
            TakeInodeBlock(block * geometry_.blockSize);
        }
        return true;
    }

private:
    uint64_t BlockAt(int64_t position) const { return static_cast<uint64_t>(position) / geometry_.blockSize; }

    bool ReadAndMark(int64_t position, std::span<uint8_t> buffer)
    {
        if (!read_(position, buffer))
            return false;
        space_.used.SetRange(BlockAt(position), buffer.size() / geometry_.blockSize, true);
        return true;
    }

    void TakeInodeBlock(uint64_t start)
    {
        if (!ReadAndMark(static_cast<int64_t>(start), inodeBlock_))
            return;
        for (uint64_t at = 0; at < inodeBlock_.size(); at += geometry_.inodeSize) {
            const sXfsInode inode{cByteView(inodeBlock_).Sub(at, geometry_.inodeSize)};
            const cVRFSObjPtr *imported =
                store_.FindObject(geometry_.InodeAt(start + at).value_or(kNoObject));
            if (!imported || imported->IsFolder())
                found_.RecordInode(inode.bytes, start + at);
            if (imported && inode.IsValid() && inode.GetType() != eXfsType::Free)
                TakeBlocksOf(imported->GetId(), inode);
        }
    }

    // More than the reader's handles tell: the blocks of the tree, reserved space, links and attributes.
    void TakeBlocksOf(uint64_t number, const sXfsInode &inode)
    {
        if (const auto fork = FindXfsAttrFork(inode); fork && fork->format == eXfsFork::Extents)
            MarkExtents(fork->bytes);
        const auto records = volume_.ReadExtentRecords(
            number, inode, UINT64_MAX,
            [this](int64_t position, std::span<uint8_t> block) { return ReadAndMark(position, block); });
        if (!records)
            return;
        MarkExtents(*records);
        const uint64_t size = std::min(inode.GetSize(), kXfsFolderDataEnd);
        if (const auto runs =
                inode.GetType() == eXfsType::Folder ? MapXfsExtents(*records, geometry_, size) : std::nullopt)
            TakeDirBlocks(*runs);
    }

    void MarkExtents(cByteView records)
    {
        for (uint64_t at = 0; at < records.Size(); at += kXfsExtentSize) {
            const sXfsExtent extent = UnpackXfsBmbtRecord(records.Sub(at));
            if (const auto position = geometry_.PositionOfBlocks(extent.startBlock, extent.blockCount))
                space_.used.SetRange(BlockAt(*position), extent.blockCount, true);
        }
    }

    // A folder block may consist of several blocks, which need not be neighbours.
    void TakeDirBlocks(const cExtentMap &runs)
    {
        uint64_t first = 0;
        for (const sExtent &run : runs.GetExtents()) {
            for (uint64_t at = run.fileOffset; !run.IsSparse() && at < run.End(); at += geometry_.blockSize) {
                const int64_t position = runs.MapOffset(at);
                const std::span<uint8_t> piece =
                    std::span(dirBlock_).subspan(at % dirBlock_.size(), geometry_.blockSize);
                if (piece.data() == dirBlock_.data())
                    first = static_cast<uint64_t>(position);
                if (!read_(position, piece))
                    return;
                if ((at + piece.size()) % dirBlock_.size() == 0 &&
                    !found_.RecordDirBlock(dirBlock_, first / kBlockSize))
                    return;
            }
        }
    }

    const cVXFS &volume_;
    const sXfsGeometry &geometry_;
    const cVFSRSharedMemoryStorageV4 &store_;
    cFindings &found_;
    sFreeSpaceHolder &space_;
    const cXfsRead read_ = volume_.GetReader();
    std::vector<uint8_t> inodeBlock_ = std::vector<uint8_t>(geometry_.blockSize);
    std::vector<uint8_t> dirBlock_ = std::vector<uint8_t>(geometry_.dirBlockSize);
};

// The head of every group.
cExtentMap MapSuperblocks(const sXfsSuperblock &superblock, uint64_t blockCount)
{
    const sXfsGeometry &geometry = superblock.geometry;
    const uint64_t length = geometry.blockSize == superblock.sectorSize ? 20480 : 16384;
    cExtentMap runs;
    for (uint64_t block = 0; block < blockCount; block += geometry.agBlocks)
        runs.AppendRun(static_cast<int64_t>(block * geometry.blockSize), length);
    return runs;
}

void PutMetadataFile(cVFSRSharedMemoryStorageV4 &store, uint64_t id, std::u16string_view name,
                     const cExtentMap &runs)
{
    if (cVRFSObjPtr *file = store.PutFile(id, {store.GetRootId(), name, {0}}, runs))
        file->flags |= kMetadataFlags;
}

} // namespace

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerXFS::MapIntactVolume(cVFS &mounted,
                                                                       cProgressNotifyTarget &progress)
{
    const auto *volume = dynamic_cast<const cVXFS *>(&mounted);
    if (!volume)
        return std::nullopt;
    codePage_ = mounted.GetCodePage();
    std::unique_ptr<cVirtualRFS> result = NewResult(mounted.GetRootId());
    if (!result)
        return std::nullopt;
    cVFSRSharedMemoryStorageV4 &store = result->GetStore();

    cPartialProgress walking(progress, 0, 80);
    cPartialProgress sweeping(progress, 80, 100);
    std::optional<sFreeSpaceHolder> space = ImportVolume(mounted, store, walking);
    const std::unique_ptr<cObjectHandle> table = volume->OpenInodeTableHandle();
    if (!space || !cMetadataSweep(*volume, store, found_, *space).Run(table.get(), sweeping))
        return std::nullopt;

    if (table)
        PutMetadataFile(store, kInodesId, u"$Inodes", *table->GetPlainRuns());
    PutMetadataFile(store, kSuperblocksId, u"$Superblocks",
                    MapSuperblocks(volume->GetSuperblock(), space->used.GetSize()));
    store.LinkObjectsIntoTree(nullptr); // a saved state holds further names only as hard links
    volumes_.clear();
    volumes_.push_back({.superblock = volume->GetSuperblock(), .origin = eOrigin::Mounted});
    imported_ = std::move(result);
    return space;
}

} // namespace tessaro
