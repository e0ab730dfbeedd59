#include "scan/workers/apfs/notes.h"

#include "fs/core/reading/lost_sectors.h"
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
                const auto read = [&device](uint64_t offset, std::span<uint8_t> part) {
                    return ReadBytesTolerant(*device, offset, part, eBadSectors::Short) == part.size();
                };
                return position && ReadAroundLostSectors(read, *position, buffer);
            }};
}

std::unique_ptr<cVirtualRFS> sSource::MakeResult() const
{
    return record ? MakeResultTree(*record, eFsType::Apfs, 0, codePage) : nullptr;
}

} // namespace tessaro::apfs_scan
