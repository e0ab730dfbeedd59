// What the JFS worker has seen, behind its volumes:
//
//   u64 superblocks        u64 sector, u64 blocks, u32 block size, 4 spare
//   u64 aggregate inodes   u64 sector, u64 own extent, u32 block size, 4 spare
//   u32 inodes             u64 sector, u64 own extent, u64 size, u32 number, u32 modification, access and
//                          change time, u16 length and the description

#include "scan/workers/jfs/jfs_worker.h"

namespace tessaro {

bool cVRFSUniScanWorkerJFS::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    if (!SaveVolumes(out))
        return false;
    for (const cLandmarks *landmarks : {&superblocks_, &aggregateInodes_}) {
        out.Records(*landmarks, [&out](const auto &landmark) {
            out.Number(static_cast<uint64_t>(landmark.first), 8);
            out.Number(landmark.second.value, 8);
            out.Number(landmark.second.blockSize, 8);
        });
    }
    out.Number(inodes_.size(), 4);
    for (const auto &[sector, inode] : inodes_) {
        for (const uint64_t number : {static_cast<uint64_t>(sector), inode.ownExtent, inode.size})
            out.Number(number, 8);
        for (const uint32_t number : {inode.number, inode.modified, inode.accessed, inode.changed})
            out.Number(number, 4);
        out.Number(inode.description.Size(), 2);
        out.Bytes(inode.description);
    }
    return out.Finish();
}

bool cVRFSUniScanWorkerJFS::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    ClearRecords();
    if (!LoadVolumes(in, jfs::IsBlockSize))
        return false;
    for (cLandmarks *landmarks : {&superblocks_, &aggregateInodes_}) {
        const auto take = [landmarks](cByteView record) {
            return IsPossibleSector(record.U64(0)) && jfs::IsBlockSize(record.U32(16)) &&
                   landmarks->emplace(record.U64(0), sLandmark{record.U64(8), record.U32(16)}).second;
        };
        if (!in.Records(24, take))
            return false;
    }
    for (uint64_t left = in.Number(4); left > 0; --left) {
        const std::vector<uint8_t> bytes = in.Bytes(40);
        const std::vector<uint8_t> description = in.Bytes(in.Number(2));
        const cByteView head(bytes);
        if (in.HasFailed() || !IsPossibleSector(head.U64(0)) ||
            !AddInode(static_cast<int64_t>(head.U64(0)),
                      {head.U64(8), head.U64(16), head.U32(24), head.U32(28), head.U32(32), head.U32(36),
                       description}))
            return false;
    }
    return !in.HasFailed();
}

} // namespace tessaro
