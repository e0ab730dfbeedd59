// What the XFS worker saw, little-endian. Lists begin with a u32 count.
//
//   volumes          UUID, u64 first sector, sectors and root, u32 block, folder block, group and inode size,
//                    u8 group log, u8 origin
//   u8               1: the store of the imported volume follows
//   bmap nodes       (u64 count) u64 sector, u64 first child, u16 block size, u16 level, 4 bytes
//   bmap leaves      u64 sector, u64 right, counted records
//   folder blocks    u64 sector, ".", "..", u32 size, u8 consumed, two lists of entries
//   attribute forks  u64 position, u16 length, u8 format, the rest of that length
//   inodes           u64 position, u8 kind; unless that is 0: the size where the kind has one, three u32
//                    times, a tree's u16 level, u8 owner bits, and two lists of entries, a u16 count of u64
//                    candidates, or counted bytes
//
// Counted bytes stand behind their u16 number. An entry is u64 inode, u8 length, name.
//
// An inode of kind 0 at the highest position, where no disk has any, tells that notes follow: for each of the
// above, in the same order. Without them the structures count as those of version 4, which do not know their
// places.
//
//   volumes          u32 copies, u8 displaced, 5 x u64 own inodes
//   bmap leaves      u64 left, owner
//   folder blocks    u64 owner, own sector
//   inodes           u64 own number, u32 volume, u64 last write; not for kind 0

#include "scan/store/scan_state.h"
#include "scan/workers/xfs/xfs_worker.h"

#include <algorithm>

namespace tessaro {
namespace xfs_scan {
namespace {

constexpr uint64_t kNotesFollow = UINT64_MAX;

template <class Map, class Write> void WriteMap(cScanStateWriter &out, const Map &map, const Write &write)
{
    const auto writeWithKey = [&](const auto &entry) {
        out.Fields(entry.first);
        write(entry.second);
    };
    out.Records(*map, writeWithKey, 4);
}

template <class Map, class Read> bool ReadMap(cScanStateReader &in, Map &map, const Read &read)
{
    map.Reset();
    const auto readWithKey = [&] {
        const auto [slot, isNew] = map->try_emplace(in.Number(8));
        return isNew && read(slot->second);
    };
    return in.Records(readWithKey, 4);
}

void WriteNameList(cScanStateWriter &out, cByteView packed)
{
    uint64_t count = 0;
    for (cByteView rest = packed; !rest.IsEmpty(); UnpackEntry(rest))
        ++count;
    out.Number(count, 4);
    out.Bytes(packed);
}

// Adds them to the packed ones, and answers the bytes of all.
size_t ReadNameList(cScanStateReader &in, std::vector<uint8_t> &packed)
{
    for (uint64_t left = in.Number(4); left > 0 && !in.HasFailed(); --left) {
        const uint64_t inode = in.Number(8);
        PackEntry(packed, inode, in.ShortText());
    }
    return packed.size();
}

int SizeBytesOf(const sInodeRec &inode)
{
    return inode.IsFile() || inode.IsLocalFolder() ? 8 : inode.kind == eInode::EMLink ? 4 : 0;
}

void SaveInode(cScanStateWriter &out, const sInodeRec &inode)
{
    out.Fields(inode.kind);
    if (inode.kind == eInode::None)
        return;
    out.Number(inode.size, SizeBytesOf(inode));
    out.Fields(inode.modified, inode.accessed, inode.changed);
    if (inode.IsTree())
        out.Fields(inode.level);
    out.Fields(inode.ownerBits);
    if (inode.IsLocalFolder()) {
        WriteNameList(out, inode.bytes.Sub(0, inode.liveBytes));
        WriteNameList(out, inode.bytes.Sub(inode.liveBytes));
        return;
    }
    out.Number(inode.bytes.Size() / (inode.IsTree() ? 8 : 1), 2);
    out.Bytes(inode.bytes);
}

void SaveVolume(cScanStateWriter &out, const sVolumeRec &volume)
{
    const sXfsGeometry &geometry = volume.Geometry();
    out.Bytes(volume.superblock.uuid);
    out.Fields(geometry.start / kBlockSize, geometry.blockCount * (geometry.blockSize / kBlockSize),
               volume.superblock.rootInode, geometry.blockSize, geometry.dirBlockSize, geometry.agBlocks,
               geometry.inodeSize, geometry.agBlockLog, volume.origin);
}

bool LoadVolume(cScanStateReader &in, sVolumeRec &volume, uint64_t sourceSectors)
{
    sXfsGeometry &geometry = volume.superblock.geometry;
    std::ranges::copy(in.Bytes(16), volume.superblock.uuid.begin());
    const uint64_t first = in.Number(8);
    const uint64_t sectors = in.Number(8);
    in.Fields(volume.superblock.rootInode, geometry.blockSize, geometry.dirBlockSize, geometry.agBlocks,
              geometry.inodeSize, geometry.agBlockLog, volume.origin);
    geometry.start = static_cast<int64_t>(first * kBlockSize);
    geometry.blockCount = (sectors == sScanResultEntry::kUnknownSize ? sourceSectors - first : sectors) /
                          std::max<uint32_t>(geometry.blockSize / kBlockSize, 1);
    return !in.HasFailed() && geometry.IsSound();
}

} // namespace

void cFindings::Save(cScanStateWriter &out, bool notesFollow) const
{
    out.Records(*bmapNodes, [&](const auto &node) {
        out.Fields(node.first, node.second.firstChild, node.second.blockSize, node.second.level, uint32_t{0});
    });
    WriteMap(out, bmapLeaves, [&](const sXfsBmapBlock &leaf) {
        out.Fields(leaf.right, static_cast<uint16_t>(leaf.records.Size()));
        out.Bytes(leaf.records);
    });
    WriteMap(out, dirBlocks, [&](const sDirBlockRec &block) {
        out.Fields(block.dot, block.dotDot, block.blockSize, block.consumedBy != 0);
        WriteNameList(out, block.live);
        WriteNameList(out, block.salvaged);
    });
    WriteMap(out, attrForks, [&](const sXfsAttrFork &fork) {
        out.Fields(static_cast<uint16_t>(1 + fork.bytes.Size()), fork.format);
        out.Bytes(fork.bytes);
    });
    out.Number(inodes->size() + notesFollow, 4);
    for (const auto &[position, inode] : *inodes) {
        out.Fields(position);
        SaveInode(out, inode);
    }
    if (notesFollow)
        out.Fields(kNotesFollow, eInode::None);
}

void cFindings::SaveNotes(cScanStateWriter &out) const
{
    for (const auto &[sector, leaf] : *bmapLeaves)
        out.Fields(leaf.left, leaf.owner);
    for (const auto &[sector, block] : *dirBlocks)
        out.Fields(block.owner, block.ownSector);
    for (const auto &[position, inode] : *inodes) {
        if (inode.kind != eInode::None)
            out.Fields(inode.ownNumber, inode.volume, inode.lastWrite);
    }
}

void cFindings::LoadNotes(cScanStateReader &in)
{
    for (auto &&[sector, leaf] : *bmapLeaves)
        in.Fields(leaf.left, leaf.owner);
    for (auto &&[sector, block] : *dirBlocks)
        in.Fields(block.owner, block.ownSector);
    for (auto &&[position, inode] : *inodes) {
        if (inode.kind != eInode::None)
            in.Fields(inode.ownNumber, inode.volume, inode.lastWrite);
    }
}

bool cFindings::Load(cScanStateReader &in, bool &notesFollow)
{
    const auto takeNode = [this](cByteView node) {
        return bmapNodes->try_emplace(node.U64(0), sBmapNodeRec{node.U64(8), node.U16(16), node.U16(18)})
            .second;
    };
    const auto readLeaf = [&](sXfsBmapBlock &leaf) {
        in.Fields(leaf.right);
        leaf.records = pages_.Keep(in.Bytes(in.Number(2)));
        return leaf.records.Size() % kXfsExtentSize == 0;
    };
    const auto readDirBlock = [&](sDirBlockRec &block) {
        in.Fields(block.dot, block.dotDot, block.blockSize);
        in.Number(1); // every rebuild consumes anew
        for (cByteView *list : {&block.live, &block.salvaged}) {
            packed_.clear();
            ReadNameList(in, packed_);
            *list = pages_.Keep(packed_);
        }
        return true;
    };
    const auto readAttrFork = [&](sXfsAttrFork &fork) {
        const cByteView capture = pages_.Keep(in.Bytes(in.Number(2)));
        fork = {static_cast<eXfsFork>(capture.U8(0)), capture.Sub(1)};
        return !capture.IsEmpty();
    };
    bmapNodes.Reset();
    if (!in.Records(24, takeNode) || !ReadMap(in, bmapLeaves, readLeaf) ||
        !ReadMap(in, dirBlocks, readDirBlock) || !ReadMap(in, attrForks, readAttrFork) ||
        !ReadMap(in, inodes, [&](sInodeRec &inode) { return LoadInode(in, inode); }))
        return false;
    notesFollow = inodes->erase(kNotesFollow) != 0;
    return true;
}

bool cFindings::LoadInode(cScanStateReader &in, sInodeRec &inode)
{
    in.Fields(inode.kind);
    if (inode.kind == eInode::None || inode.kind > eInode::LclLinkDel)
        return inode.kind == eInode::None;
    inode.size = in.Number(SizeBytesOf(inode));
    in.Fields(inode.modified, inode.accessed, inode.changed);
    if (inode.IsTree())
        in.Fields(inode.level);
    in.Fields(inode.ownerBits);
    if (!inode.IsLocalFolder()) {
        inode.bytes = pages_.Keep(in.Bytes(in.Number(2) * (inode.IsTree() ? 8 : 1)));
        return true;
    }
    packed_.clear();
    const size_t liveBytes = ReadNameList(in, packed_);
    ReadNameList(in, packed_);
    inode.liveBytes = static_cast<uint16_t>(liveBytes);
    inode.bytes = pages_.Keep(packed_);
    return inode.liveBytes == liveBytes;
}

} // namespace xfs_scan

bool cVRFSUniScanWorkerXFS::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    out.Records(
        volumes_, [&out](const auto &volume) { xfs_scan::SaveVolume(out, volume); }, 4);
    out.Number(imported_ != nullptr, 1);
    if (imported_ && VRFSSaveState(imported_->GetStore(), out) != eScanState::Done)
        return false;
    const bool hasNotes = !volumes_.empty() || !found_.inodes->empty();
    found_.Save(out, hasNotes);
    if (hasNotes) {
        for (const xfs_scan::sVolumeRec &volume : volumes_) {
            out.Fields(volume.copies, volume.isDisplaced);
            for (const uint64_t inode : volume.superblock.ownInodes)
                out.Fields(inode);
        }
        found_.SaveNotes(out);
    }
    return out.Finish();
}

bool cVRFSUniScanWorkerXFS::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    volumes_.clear();
    imported_.reset();
    std::optional<uint64_t> mountedRoot;
    const auto readVolume = [&] {
        xfs_scan::sVolumeRec volume;
        if (!xfs_scan::LoadVolume(in, volume, source_->GetBlockCount()))
            return false;
        if (volume.origin == xfs_scan::eOrigin::Mounted && volume.superblock.rootInode != kXfsNone)
            mountedRoot = volume.superblock.rootInode;
        volumes_.push_back(std::move(volume));
        return true;
    };
    if (!in.Records(readVolume, 4))
        return false;
    if (in.Number(1) != 0) {
        imported_ = mountedRoot ? NewResult(*mountedRoot) : nullptr;
        if (!imported_ || VRFSLoadState(imported_->GetStore(), in) != eScanState::Done)
            return false;
    }
    bool hasNotes = false;
    if (!found_.Load(in, hasNotes))
        return false;
    if (hasNotes) {
        for (xfs_scan::sVolumeRec &volume : volumes_) {
            in.Fields(volume.copies, volume.isDisplaced);
            for (uint64_t &inode : volume.superblock.ownInodes)
                in.Fields(inode);
        }
        found_.LoadNotes(in);
    }
    return !in.HasFailed();
}

} // namespace tessaro
