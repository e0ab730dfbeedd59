#include "scan/workers/xfs/xfs_worker.h"

#include "base/rounding.h"
#include "fs/core/reading/tolerant_read.h"
#include "scan/workers/common/open_range.h"
#include "scan/workers/common/result_trees.h"

#include <algorithm>
#include <list>

namespace tessaro {

using namespace xfs_scan;

namespace {

constexpr uint64_t kInodesAtHalf = 100'000;
// Each is compared with all others. No disk holds so many, not even of images.
constexpr size_t kMostVolumes = 1024;

// The group that begins with this copy of the superblock, by the AGF behind it.
std::optional<uint32_t> FindGroup(cByteView bytes, const sXfsSuperblock &superblock)
{
    const sXfsGeometry &geometry = superblock.geometry;
    const cByteView agf = bytes.Sub(superblock.sectorSize);
    const uint32_t group = agf.U32Be(8);
    const uint32_t length = agf.U32Be(12);
    const bool fits =
        length == geometry.agBlocks || (length < geometry.agBlocks && group + 1 == superblock.agCount);
    if (!agf.StartsWith("XAGF") || !fits || uint64_t{group} * geometry.agBlocks >= geometry.blockCount)
        return std::nullopt;
    return group;
}

// Where old formatters put it: behind the four head sectors, seven blocks of trees and reserve, and a log
// that lies in the first group.
uint64_t EstimateRoot(cByteView bytes, const sXfsSuperblock &superblock)
{
    const sXfsGeometry &geometry = superblock.geometry;
    const uint64_t logStart = bytes.U64Be(48);
    const uint64_t blocks = DivideUp(4 * superblock.sectorSize, geometry.blockSize) + 7 +
                            (logStart != 0 && logStart < geometry.agBlocks ? uint64_t{bytes.U32Be(96)} : 0);
    return blocks * geometry.blockSize / geometry.inodeSize;
}

// Learns what a further copy of its superblock says. False when that one places the volume elsewhere.
bool AddCopy(sVolumeRec &known, const sVolumeRec &copy)
{
    if (copy.Geometry().start < known.Geometry().start && known.origin == eOrigin::SuperblockAlone &&
        !known.IsConfirmed()) {
        // What was taken for its start was a later group that has lost its AGF.
        known.superblock = copy.superblock;
        known.origin = copy.origin;
        known.isRootEstimated = copy.isRootEstimated;
    }
    if (copy.Geometry().start != known.Geometry().start)
        return false;
    ++known.copies;
    if (known.isRootEstimated && !copy.isRootEstimated) {
        known.superblock.rootInode = copy.superblock.rootInode;
        known.isRootEstimated = false;
    }
    return true;
}

} // namespace

bool cVRFSUniScanWorkerXFS::Attach(sPartRecord &source, const sScanSettings &settings)
{
    source_ = &source;
    codePage_ = settings.unixCodePage;
    found_.SetSourceSectors(source.GetBlockCount());
    return source.GetIO() != nullptr;
}

// --- Scanning

void cVRFSUniScanWorkerXFS::ScanSectors(const cScanChunk &chunk)
{
    constexpr uint32_t kLeastInode = 256;
    const cByteView all = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        const cByteView bytes = all.Sub(uint64_t{i} * kBlockSize);
        const uint64_t sector = chunk.GetFirstSector() + i;
        const uint8_t first = bytes.U8(0);
        if ((first == 'X' || first == 'B' || first == 0xFE || (first == 0 && bytes.U8(8) == 0xFE)) &&
            RecordBlock(bytes, sector))
            continue;
        for (uint32_t at = 0; at < kBlockSize; at += kLeastInode) {
            if (bytes.U16Be(at) == ('I' << 8 | 'N'))
                found_.RecordInode(bytes.Sub(at), sector * kBlockSize + at);
        }
    }
}

bool cVRFSUniScanWorkerXFS::RecordBlock(cByteView bytes, uint64_t sector)
{
    return RecordSuperblock(bytes, sector) || found_.RecordSymlinkBlock(bytes, sector) ||
           found_.RecordDirBlock(bytes, sector) || found_.RecordBmapBlock(bytes, sector) ||
           found_.RecordLogRecord(bytes);
}

bool cVRFSUniScanWorkerXFS::RecordSuperblock(cByteView bytes, uint64_t sector)
{
    const std::optional<sXfsSuperblock> superblock = ReadXfsSuperblock(bytes);
    if (!superblock)
        return false;
    const std::optional<uint32_t> group = FindGroup(bytes, *superblock);
    sVolumeRec copy{.superblock = *superblock,
                    .origin = group ? eOrigin::WithAgf : eOrigin::SuperblockAlone,
                    .isRootEstimated = superblock->rootInode == kXfsNone};
    copy.superblock.geometry.start =
        static_cast<int64_t>(sector * kBlockSize - group.value_or(0) * superblock->geometry.GetGroupBytes());
    if (copy.isRootEstimated)
        copy.superblock.rootInode = EstimateRoot(bytes, *superblock);

    // A volume keeps its UUID when it is copied or moved. Only a first group behind the end of the known one
    // is believed at once; any other place has to be confirmed.
    for (sVolumeRec &known : volumes_) {
        if (known.superblock.uuid != superblock->uuid)
            continue;
        if (!group || AddCopy(known, copy))
            return true;
        copy.isDisplaced |= group != 0u || copy.Geometry().start < known.Geometry().GetEnd();
    }
    if ((group || !copy.isRootEstimated) && volumes_.size() < kMostVolumes)
        volumes_.push_back(std::move(copy));
    return true;
}

bool cVRFSUniScanWorkerXFS::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    return found_.IsRangeClaimed(firstSector, sectorCount);
}

// --- Results

std::unique_ptr<cVirtualRFS> cVRFSUniScanWorkerXFS::NewResult(uint64_t root) const
{
    return MakeResultTree(*source_, eFsType::Xfs, root, codePage_);
}

void cVRFSUniScanWorkerXFS::BuildResults(const cFileByTypeInfoProvider *fileTypes,
                                         cProgressNotifyTarget &progress, eImported imported)
{
    const std::unique_ptr<cBaseIO> device = OpenRange(*source_);
    const auto read = [&](int64_t position, std::span<uint8_t> buffer) {
        return device && position >= 0 &&
               ReadBytesTolerant(*device, static_cast<uint64_t>(position), buffer, eBadSectors::Zeros) ==
                   buffer.size();
    };
    cOpenEndedProgress steps(progress, kInodesAtHalf);
    cTreeMap<uint64_t, uint32_t> clusterOwners;
    const sRebuildContext context{found_, read, source_->GetBlockCount(), steps, clusterOwners, fileTypes};
    for (auto &[position, inode] : *found_.inodes)
        inode.isProcessed = false;
    for (auto &[sector, block] : *found_.dirBlocks)
        block.consumedBy = 0;

    // A volume comes before the images inside it, though its superblock may have been met later.
    std::ranges::stable_sort(volumes_, {}, [](const sVolumeRec &volume) {
        return std::pair(volume.isDisplaced, volume.Geometry().start);
    });
    std::list<cVolumeRebuild> rebuilds;
    std::vector<const sVolumeRec *> images;
    for (sVolumeRec &volume : volumes_) {
        volume.result.reset();
        if ((volume.isDisplaced && !volume.IsConfirmed()) || std::ranges::count(images, &volume) != 0)
            continue;
        cVolumeRebuild &rebuild = rebuilds.emplace_back(context, volume, ++rebuildCount_);
        std::ranges::copy(rebuild.FindImages(volumes_), std::back_inserter(images));
        const bool isImported = volume.origin == eOrigin::Mounted && imported_;
        volume.result = isImported ? TakeImportedTree(imported_, imported) : NewResult(rebuild.FindRoot());
        if (!volume.result)
            rebuilds.pop_back();
        else if (!rebuild.PutTree())
            return;
    }
    for (const auto step : {&cVolumeRebuild::PutFolders, &cVolumeRebuild::PutOrphans}) {
        if (!std::ranges::all_of(rebuilds, step))
            return;
    }
}

std::vector<sScanResultEntry> cVRFSUniScanWorkerXFS::CollectResults()
{
    std::vector<sScanResultEntry> results;
    for (sVolumeRec &volume : volumes_) {
        if (!volume.result || !volume.result->GetStore().RootHasChildren())
            continue;
        const sXfsGeometry &geometry = volume.Geometry();
        results.push_back({.fileSystem = std::move(volume.result),
                           .name = {},
                           .firstSector = static_cast<uint64_t>(geometry.start / kBlockSize),
                           .sectorCount = geometry.blockCount * (geometry.blockSize / kBlockSize),
                           .blockSize = geometry.blockSize,
                           .type = eFsType::Xfs,
                           .rating = static_cast<uint32_t>(volume.origin)});
    }
    return results;
}

} // namespace tessaro
