// A mounted volume is taken over from its inode tables, not from its folders: the tables also hold the files
// that no folder lists any more.

#include "fs/ext/vext23.h"
#include "fs/ufs/vufs.h"
#include "scan/workers/ext/ext_worker.h"

#include <algorithm>

namespace tessaro {

using namespace ext_scan;

namespace {

constexpr uint64_t kLargestPiece = 1 << 20;

// False when it cannot be read. What lies behind its written part is left to the scan.
bool ImportTable(cInodeConverter &converter, const sIGrpInfo::sTable &table, uint32_t inodeSize,
                 uint64_t writtenBytes, cByteView bitmap)
{
    const uint64_t size = uint64_t{table.inodeCount} * inodeSize;
    std::vector<uint8_t> piece;
    for (uint64_t done = 0; done < size; done += piece.size()) {
        piece.resize(std::min(size - done, kLargestPiece));
        if (!converter.GetReader()(table.offset + done, piece))
            return false;
        for (uint64_t at = 0; at < piece.size(); at += inodeSize)
            converter.ConvertInode(cByteView(piece).Sub(at, inodeSize), table, (done + at) / inodeSize,
                                   bitmap);
    }
    const sExtent place{0, static_cast<int64_t>(table.offset), std::min(size, writtenBytes)};
    converter.GetTarget().space->MarkUsed({&place, 1});
    return true;
}

} // namespace

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerExtFS::MapIntactVolume(cVFS &mounted,
                                                                         cProgressNotifyTarget &progress)
{
    const auto *ext = dynamic_cast<const cVExt23 *>(&mounted);
    const auto *ufs = dynamic_cast<const cVUFS *>(&mounted);
    if (!ext && !ufs)
        return std::nullopt;
    const sUnixFormat &format = ext ? ext->GetFormat() : ufs->GetFormat();
    sVolumeCandidate candidate{
        {format.type, ufs ? ufs->GetGeometry().version : 0, 0, format.unitSize, format.blockSize},
        MakeResult(format.type),
        true};
    auto space = MakeFreeSpace(mounted, source_->GetSize() / kBlockSize);
    if (!candidate.result || !space)
        return std::nullopt;

    cInodeConverter converter(
        *source_, candidate.result->GetStore(),
        {.format = format,
         .ufsInode = ufs ? &ufs->GetGeometry().GetInodeLayout() : nullptr,
         .inodesPerGroup = ufs ? ufs->GetGeometry().inodesPerGroup : ext->GetSuperblock().inodesPerGroup,
         .space = &*space});
    if (!(ext ? ImportExt(*ext, converter, progress) : ImportUfs(*ufs, converter, progress)))
        return std::nullopt;
    candidate.TakeNotes(converter);
    candidate.numbering = converter.numbering;
    import_ = std::move(candidate);
    return space;
}

bool cVRFSUniScanWorkerExtFS::ImportExt(const cVExt23 &mounted, cInodeConverter &converter,
                                        cProgressNotifyTarget &progress)
{
    const sExtSuperblock &superblock = mounted.GetSuperblock();
    if (superblock.hasOddDescriptorSize)
        return false;
    sExtVolumeRec volume;
    volume.SetGeometry(superblock, 0);
    volume.votes[0] = sExtVolumeRec::kVotesOfMounted;
    for (uint32_t group = 0; group < volume.groupCount; ++group) {
        if (mounted.GetInodeTableBlock(group) < 0)
            return false;
        volume.inodeTables[group] = static_cast<uint64_t>(mounted.GetInodeTableBlock(group));
    }

    for (sIGrpInfo::sTable table : ListTables(volume).tables) {
        table.inodeCount = static_cast<uint32_t>(
            std::min<uint64_t>(table.inodeCount, superblock.inodeCount - (table.firstInode - 1)));
        const sExtGroup &group = mounted.GetGroups()[table.group];
        if (!progress.ReportPercent(100.0 * table.group / volume.groupCount) ||
            !ImportTable(converter, table, volume.inodeSize,
                         uint64_t{superblock.GetWrittenTableBlocks(group)} * superblock.blockSize,
                         converter.ReadInodeBitmap(group)))
            return false;
    }
    converter.ReadFolders();
    converter.NameSystemFiles(superblock.journalInode, superblock);
    if (superblock.group != 0xFFFF)
        found_->extVolumes.emplace(KeyOf(superblock.uuid), std::move(volume));
    return true;
}

bool cVRFSUniScanWorkerExtFS::ImportUfs(const cVUFS &mounted, cInodeConverter &converter,
                                        cProgressNotifyTarget &progress)
{
    const sUFSVolumeRec volume{0, mounted.GetGeometry(), true};
    const sIGrpInfo geometry = ListTables(volume);
    if (geometry.tables.size() != volume.geometry.groupCount)
        return false;
    for (const sIGrpInfo::sTable &table : geometry.tables) {
        if (!progress.ReportPercent(100.0 * table.group / volume.geometry.groupCount) ||
            !ImportTable(converter, table, geometry.inodeSize, UINT64_MAX,
                         converter.ReadInodeBitmap(volume.geometry, table.group)))
            return false;
    }
    converter.ReadFolders();
    found_->ufsVolumes.emplace(mounted.GetVolumeId(), volume);
    return true;
}

} // namespace tessaro
