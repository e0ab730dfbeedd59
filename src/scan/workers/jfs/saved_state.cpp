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
            out.Fields(landmark.first, landmark.second.value, uint64_t{landmark.second.blockSize});
        });
    }
    const auto saveInode = [&out](const auto &entry) {
        const auto &[sector, inode] = entry;
        out.Fields(sector, inode.ownExtent, inode.size, inode.number, inode.modified, inode.accessed,
                   inode.changed, static_cast<uint16_t>(inode.description.Size()));
        out.Bytes(inode.description);
    };
    out.Records(inodes_, saveInode, 4);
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
    const auto loadInode = [&] {
        const uint64_t sector = in.Number(8);
        jfs_scan::sInodeRec inode;
        in.Fields(inode.ownExtent, inode.size, inode.number, inode.modified, inode.accessed, inode.changed);
        const std::vector<uint8_t> description = in.Bytes(in.Number(2));
        inode.description = description;
        return !in.HasFailed() && IsPossibleSector(sector) && AddInode(static_cast<int64_t>(sector), inode);
    };
    return in.Records(loadInode, 4);
}

} // namespace tessaro
