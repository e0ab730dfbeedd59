// What the worker has seen, for a later session. Little-endian, without gaps; "times" are those of
// modification, access and change, u32 each.
//
//   u64 sector of the pending descriptors
//   u8 whether a volume was imported; then u32 unit size, u32 block size, u8 UFS version, u8 type, its store
//   inodes with a block map: ext, UFS1, Snap, big-endian UFS1. Each: u64 count, 96 bytes for each:
//       u64 place, u64 size, times, 15 x u32 pointers, u8 kind, u8 permissions, 6 zeros
//   the same for UFS2 and big-endian UFS2, 152 bytes for each:
//       u64 place, u64 size, 15 x u64 pointers, times, u8 kind, u8 permissions, 2 zeros
//   inodes with extents, u64 count: u64 place, u64 size, times, u16 length, u8 permissions, u8 type, the node
//   UFS volumes, u64 count, 64 bytes for each
//   ext volumes, u32 count: UUID, geometry, a u64 inode table for each group, u64 count of votes, u64 u32
//   each extent leaves, u32 count: u32 logical block, u32 count: u64 sector, u32 span, u16 count, the entries
//   first folder blocks, u32 count: u64 sector, u32 "..", u32 ".", u32 count: u32 inode, u8 length, name
//
// The kind of an ext inode is its type; that of a UFS inode is 1 for a file.

#include "fs/ext/ext_inode.h"
#include "fs/unix/block_map.h"
#include "scan/store/scan_state.h"
#include "scan/workers/ext/ext_worker.h"

#include <bit>

namespace tessaro {
namespace ext_scan {
namespace {

constexpr uint64_t kMostSectors = uint64_t{1} << 52;

bool IsPossibleStart(int64_t sector)
{
    return static_cast<uint64_t>(sector) + kMostSectors < 2 * kMostSectors;
}

void SaveTimes(cScanStateWriter &out, const sInodeRec &inode)
{
    out.Fields(inode.modified, inode.accessed, inode.changed);
}

void LoadTimes(cByteView times, sInodeInfo &inode)
{
    inode.modified = times.U32(0);
    inode.accessed = times.U32(4);
    inode.changed = times.U32(8);
}

// From the byte order of the volume into that of the stream, or back.
void TurnPointers(sInodeInfo &inode, eInodeMap map)
{
    const uint32_t width = LayoutOf(map).width;
    for (uint32_t i = 0; i < kInodePointers && IsBigEndian(map); ++i)
        std::ranges::reverse(std::span(inode.area).subspan(i * width, width));
}

void SaveUfsVolume(cScanStateWriter &out, uint64_t id, const sUFSVolumeRec &volume)
{
    const sUfsGeometry &ufs = volume.geometry;
    out.Fields(id, volume.start, ufs.fragmentCount, ufs.fragmentsPerGroup, ufs.inodesPerGroup, ufs.groupCount,
               ufs.blockSize, ufs.fragmentSize, ufs.inodeTableFragment, ufs.fragmentsPerGroup,
               ufs.staggerOffset, ufs.staggerMask);
    out.Number(static_cast<uint64_t>(ufs.type), 1);
    out.Number(ufs.version, 3);
}

bool IsOwnType(eFsType type)
{
    using enum eFsType;
    return type == Ext || type == Ufs || type == UfsBigEndian || type == AdaptecUfs;
}

bool LoadUfsVolume(cByteView record, cFoundStructures &found)
{
    const sUFSVolumeRec volume{static_cast<int64_t>(record.U64(8)),
                               {.type = static_cast<eFsType>(record.U8(60)),
                                .version = record.U8(61),
                                .fragmentSize = record.U32(40),
                                .blockSize = record.U32(36),
                                .fragmentsPerGroup = record.U32(48),
                                .inodesPerGroup = record.U32(28),
                                .groupCount = record.U32(32),
                                .inodeTableFragment = record.U32(44),
                                .staggerOffset = record.U32(52),
                                .staggerMask = record.U32(56),
                                .fragmentCount = record.U64(16)}};
    if (!IsPossibleStart(volume.start) || !IsOwnType(volume.geometry.type) || !volume.geometry.IsSound())
        return false;
    found.ufsVolumes.emplace(record.U64(0), volume);
    return true;
}

void SaveExtVolume(cScanStateWriter &out, const cVolumeKey &uuid, const sExtVolumeRec &volume)
{
    out.Fields(uuid.first, uuid.second, volume.groupCount, volume.start, volume.blockCount,
               volume.descriptorSize, volume.blockSize, volume.inodeSize, volume.journalInode,
               volume.inodesPerGroup, uint32_t{0});
    for (uint32_t group = 0; group < volume.groupCount; ++group)
        out.Number(volume.inodeTables.contains(group) ? volume.inodeTables.at(group) : 0, 8);
    out.Records(volume.votes, [&](const auto &vote) { out.Fields(vote.first, vote.second); });
}

// One that has only got votes has no geometry.
bool IsSound(const sExtVolumeRec &volume)
{
    return volume.blockSize == 0 ||
           (std::has_single_bit(volume.blockSize) && volume.blockSize >= 1024 && volume.blockSize <= 65536 &&
            std::has_single_bit(volume.inodeSize) && volume.inodeSize >= kExtInodeCoreSize &&
            volume.inodeSize <= volume.blockSize && volume.descriptorSize >= 32 &&
            volume.inodesPerGroup != 0 && volume.inodesPerGroup <= 8 * volume.blockSize && // bits of a bitmap
            volume.blockCount <= kMostSectors / (volume.blockSize / kBlockSize) &&
            IsPossibleStart(volume.start));
}

bool LoadExtVolume(cScanStateReader &in, cFoundStructures &found)
{
    const std::vector<uint8_t> bytes = in.Bytes(60);
    const cByteView head(bytes);
    sExtVolumeRec volume{.start = static_cast<int64_t>(head.U64(20)),
                         .blockCount = head.U64(28),
                         .groupCount = head.U32(16),
                         .descriptorSize = head.U32(36),
                         .blockSize = head.U32(40),
                         .inodeSize = head.U32(44),
                         .journalInode = head.U32(48),
                         .inodesPerGroup = head.U32(52)};
    for (uint32_t group = 0; group < volume.groupCount && !in.HasFailed(); ++group) {
        if (const uint64_t table = in.Number(8); table != 0 && table <= volume.blockCount)
            volume.inodeTables[group] = table;
    }
    const auto takeVote = [&](cByteView vote) {
        return volume.votes.emplace(vote.U64(0), vote.U32(8)).second;
    };
    return in.Records(12, takeVote) && IsSound(volume) &&
           found.extVolumes.emplace(cVolumeKey(head.U64(0), head.U64(8)), std::move(volume)).second;
}

} // namespace

void cFoundStructures::SaveInodes(cScanStateWriter &out, eInodeMap map) const
{
    const uint32_t width = LayoutOf(map).width;
    out.Records(GetInodes(map), [&](const sInodeRec &record) {
        out.Fields(record.place, record.size);
        if (map == eInodeMap::ExtExtents) {
            SaveTimes(out, record);
            out.Number(record.areaSize + 1u, 2);
            out.Number(record.permissions, 1);
            out.Number(static_cast<uint8_t>(record.type), 1);
            out.Bytes({record.area, record.areaSize});
            return;
        }
        sInodeInfo inode = record.Unpack(map);
        TurnPointers(inode, map);
        if (width == 4)
            SaveTimes(out, record);
        out.Bytes(cByteView(inode.area).Sub(0, kInodePointers * width));
        if (width == 8)
            SaveTimes(out, record);
        out.Number(map == eInodeMap::ExtBlockMap ? static_cast<uint8_t>(record.type)
                                                 : record.type == eInodeType::File,
                   1);
        out.Number(record.permissions, width == 4 ? 7 : 3);
    });
}

bool cFoundStructures::LoadInodes(cScanStateReader &in, eInodeMap map)
{
    const bool isWide = LayoutOf(map).width == 8;
    return in.Records(isWide ? 152 : 96, [&](cByteView record) {
        sInodeInfo inode;
        inode.size = record.U64(8);
        LoadTimes(record.Sub(isWide ? 136 : 16), inode);
        inode.SetArea(isWide ? record.Sub(16, 120) : record.Sub(28, 60));
        TurnPointers(inode, map);
        const uint8_t kind = record.U8(isWide ? 148 : 88);
        inode.type = map == eInodeMap::ExtBlockMap ? static_cast<eInodeType>(kind)
                     : kind != 0                   ? eInodeType::File
                                                   : eInodeType::Folder;
        inode.permissions = record.U8(isWide ? 149 : 89) & 7;
        return AddInode(map, record.U64(0), inode);
    });
}

bool cFoundStructures::LoadExtentInodes(cScanStateReader &in)
{
    const auto readInode = [&] {
        const std::vector<uint8_t> bytes = in.Bytes(31);
        const cByteView head(bytes);
        const std::vector<uint8_t> area = in.Bytes(head.U16(28));
        sInodeInfo inode;
        inode.size = head.U64(8);
        LoadTimes(head.Sub(16), inode);
        inode.permissions = head.U8(30) & 7;
        inode.type = static_cast<eInodeType>(cByteView(area).U8(0));
        inode.SetArea(cByteView(area).Sub(1));
        return AddInode(eInodeMap::ExtExtents, head.U64(0), inode);
    };
    return in.Records(readInode);
}

bool cFoundStructures::LoadExtentLeaves(cScanStateReader &in)
{
    const auto [leaves, isNew] = extentLeaves_.try_emplace(static_cast<uint32_t>(in.Number(4)));
    const auto readLeaf = [&, &bySector = leaves->second] {
        sExtentLeafRec &leaf = bySector[in.Number(8)];
        in.Fields(leaf.logicalSpan);
        leaf.entries = pages_.Keep(in.Bytes(in.Number(2) * cExtentNode::kEntrySize));
        return true;
    };
    return isNew && in.Records(readLeaf, 4);
}

bool cFoundStructures::LoadDirBlock(cScanStateReader &in)
{
    const uint64_t sector = in.Number(8);
    sDirBlockRec block;
    in.Fields(block.parent, block.self);
    std::string packed;
    const auto readEntry = [&] {
        const std::vector<uint8_t> head = in.Bytes(5);
        packed.append(cByteView(head).Text()).append(cByteView(in.Bytes(cByteView(head).U8(4))).Text());
        ++block.entryCount;
        return true;
    };
    const bool isWhole = in.Records(readEntry, 4);
    block.entries = pages_.Keep(packed);
    return isWhole && dirBlocks_.emplace(sector, block).second;
}

void cFoundStructures::Save(cScanStateWriter &out) const
{
    for (size_t map = 0; map < kInodeMaps; ++map)
        SaveInodes(out, static_cast<eInodeMap>(map));
    out.Records(ufsVolumes, [&](const auto &volume) { SaveUfsVolume(out, volume.first, volume.second); });
    const auto saveExtVolume = [&](const auto &volume) { SaveExtVolume(out, volume.first, volume.second); };
    const auto saveLeaf = [&](const auto &entry) {
        const auto &[sector, leaf] = entry;
        out.Fields(sector, leaf.logicalSpan);
        out.Number(leaf.entries.Size() / cExtentNode::kEntrySize, 2);
        out.Bytes(leaf.entries);
    };
    const auto saveLeaves = [&](const auto &leaves) {
        out.Fields(leaves.first);
        out.Records(leaves.second, saveLeaf, 4);
    };
    const auto saveDirBlock = [&](const auto &entry) {
        const auto &[sector, block] = entry;
        out.Fields(sector, block.parent, block.self, block.entryCount);
        out.Bytes(block.entries);
    };
    out.Records(extVolumes, saveExtVolume, 4);
    out.Records(extentLeaves_, saveLeaves, 4);
    out.Records(dirBlocks_, saveDirBlock, 4);
}

bool cFoundStructures::Load(cScanStateReader &in)
{
    for (size_t map = 0; map < static_cast<size_t>(eInodeMap::ExtExtents); ++map) {
        if (!LoadInodes(in, static_cast<eInodeMap>(map)))
            return false;
    }
    return LoadExtentInodes(in) &&
           in.Records(64, [&](cByteView record) { return LoadUfsVolume(record, *this); }) &&
           in.Records([&] { return LoadExtVolume(in, *this); }, 4) &&
           in.Records([&] { return LoadExtentLeaves(in); }, 4) &&
           in.Records([&] { return LoadDirBlock(in); }, 4);
}

} // namespace ext_scan

bool cVRFSUniScanWorkerExtFS::SaveState(cFileIOTarget &stream) const
{
    if (!found_)
        return false;
    cScanStateWriter out(stream);
    out.Number(found_->pending.start, 8);
    out.Number(import_.has_value(), 1);
    if (import_) {
        out.Fields(import_->shape.unitSize, import_->shape.blockSize);
        out.Number(import_->shape.version, 1);
        out.Number(static_cast<uint64_t>(import_->shape.type), 1);
        // Only a linked store can be saved, and linking would give the nameless their place for good.
        cVFSRSharedMemoryStorageV4 linked;
        linked.CopyFrom(import_->result->GetStore());
        linked.LinkObjectsIntoTree(nullptr);
        if (VRFSSaveState(linked, out) != eScanState::Done)
            return false;
    }
    found_->Save(out);
    return out.Finish();
}

bool cVRFSUniScanWorkerExtFS::LoadState(cFileIOTarget &stream)
{
    if (!range_)
        return false;
    cScanStateReader in(stream);
    found_.emplace(range_->GetBlockCount());
    found_->pending.start = in.Number(8);
    import_.reset();
    if (in.Number(1) != 0) {
        sShape shape;
        in.Fields(shape.unitSize, shape.blockSize);
        shape.version = static_cast<uint32_t>(in.Number(1));
        shape.type = static_cast<eFsType>(in.Number(1));
        std::unique_ptr<cVirtualRFS> result =
            ext_scan::IsOwnType(shape.type) ? MakeResult(shape.type) : nullptr;
        if (!result || VRFSLoadState(result->GetStore(), in) != eScanState::Done)
            return false;
        result->GetStore().RemoveSyntheticFolders();
        import_ = {shape, std::move(result), true};
    }
    return found_->Load(in);
}

} // namespace tessaro
