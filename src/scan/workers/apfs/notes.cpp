#include "scan/workers/apfs/notes.h"

#include "fs/core/reading/tolerant_read.h"
#include "scan/workers/common/result_trees.h"

namespace tessaro::apfs_scan {

void sVolumeRec::AddVersion(const apfs::cVolumeSuperblock &superblock)
{
    if (superblock.GetXid() >= xid) {
        xid = superblock.GetXid();
        isEncrypted = superblock.IsEncrypted();
        name = superblock.GetName();
    }
    versions.try_emplace(superblock.GetXid(), superblock.GetObjectMap(), superblock.GetRootTreeId());
}

apfs::sLayout sSource::LayoutOf(const sContainerRec &container) const
{
    return {container.blockSize, static_cast<int64_t>(container.start * kBlockSize), memberStarts};
}

apfs::sBlockSource sSource::BlocksOf(const sContainerRec &container) const
{
    return {container.blockSize,
            [device = io, layout = LayoutOf(container)](uint64_t block, std::span<uint8_t> buffer) {
                const std::optional<uint64_t> position = layout.PositionOf(block);
                return position &&
                       ReadBytesTolerant(*device, *position, buffer, eBadSectors::Zeros) == buffer.size();
            }};
}

std::unique_ptr<cVirtualRFS> sSource::MakeResult() const
{
    return record ? MakeResultTree(*record, eFsType::Apfs, 0, codePage) : nullptr;
}

} // namespace tessaro::apfs_scan
