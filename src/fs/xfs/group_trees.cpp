// Two B+trees of each allocation group. Their pointers are u32 blocks within the group.
//
//   AGF, second sector   "XAGF"; at 16 the root of the free extents, ordered by their place
//   AGI, third sector    "XAGI"; at 8 the group, at 20 the root of the inode chunks, at 24 its levels
//   a block              magic, u16 level, u16 count, u32 left and u32 right sibling; version 5 goes on to 56
//                        bytes. Then records, or as many keys as would fit and the pointers.
//
//   "ABTB", "AB3B"       keys and records: u32 first block, u32 blocks
//   "IABT"               keys: u32 first inode; records of 16 bytes that begin with it, for 64 inodes each

#include "fs/xfs/vxfs.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

constexpr int kAnyLevel = -1;
constexpr uint32_t kNoSibling = UINT32_MAX;
constexpr uint64_t kInodesInChunk = 64;

} // namespace

std::optional<sFreeSpaceHolder> cVXFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                           const sFreeSpaceOptions & /*options*/)
{
    auto space = MakeFreeSpace(*this, static_cast<uint64_t>(Volume()->GetBlockCount()));
    if (superblock_.agCount == 0 || !space)
        return std::nullopt;
    space->used.SetRange(0, space->used.GetSize(), true);
    for (uint32_t group = 0; group < superblock_.agCount; ++group) {
        if (!WalkFreeSpaceBtree(group, space->used) ||
            (progress && !progress->ReportPercent(100.0 * group / superblock_.agCount)))
            return std::nullopt;
    }
    return space;
}

bool cVXFS::WalkFreeSpaceBtree(uint64_t group, cBitMap &used) const
{
    const uint64_t groupStart = group * Geometry().GetGroupBytes();
    std::vector<uint8_t> bytes(GetBlockSize());
    const cByteView block = bytes;
    if (!ReadMetadata(groupStart + superblock_.sectorSize, std::span(bytes).first(kBlockSize)) ||
        !block.StartsWith("XAGF"))
        return false;

    std::vector<std::pair<uint32_t, int>> ahead{{block.U32Be(16), kAnyLevel}};
    for (std::set<uint32_t> visited; !ahead.empty();) {
        const auto [number, expectedLevel] = ahead.back();
        ahead.pop_back();
        if (!visited.insert(number).second || !ReadWholeMetadata(groupStart + number * block.Size(), bytes) ||
            (!block.StartsWith("ABTB") && !block.StartsWith("AB3B")))
            return false;
        const int level = block.U16Be(4);
        const uint64_t header = block.StartsWith("AB3B") ? 56 : 16;
        const uint64_t itemSize = level == 0 ? 8 : 4;
        const uint64_t first = level == 0 ? header : header + (block.Size() - header) / 12 * 8;
        const uint64_t end = first + itemSize * block.U16Be(6);
        if ((expectedLevel != kAnyLevel && level != expectedLevel) || end > block.Size())
            return false;
        for (uint64_t at = first; at < end; at += itemSize) {
            if (level == 0)
                used.SetRange(group * Geometry().agBlocks + block.U32Be(at), block.U32Be(at + 4), false);
            else
                ahead.emplace_back(block.U32Be(at), level - 1);
        }
    }
    return true;
}

std::unique_ptr<cObjectHandle> cVXFS::OpenInodeTableHandle() const
{
    const auto end = static_cast<uint64_t>(Volume()->GetByteSize());
    cExtentMap chunks;
    for (uint64_t group = 0; group < superblock_.agCount && group * Geometry().GetGroupBytes() < end; ++group)
        ReadAgInodeChunks(group, chunks);
    const uint64_t size = chunks.GetEnd();
    return size == 0 ? nullptr
                     : std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(chunks), size);
}

// Goes down to the first leaf and along its siblings, up to the first damage.
void cVXFS::ReadAgInodeChunks(uint64_t group, cExtentMap &chunks) const
{
    const uint64_t groupStart = group * Geometry().GetGroupBytes();
    const uint64_t inodeSize = Geometry().inodeSize;
    std::vector<uint8_t> bytes(GetBlockSize());
    const cByteView block = bytes;
    if (!ReadMetadata(groupStart + 2 * uint64_t{superblock_.sectorSize},
                      std::span(bytes).first(kBlockSize)) ||
        !block.StartsWith("XAGI") || block.U32Be(8) != group)
        return;

    uint32_t number = block.U32Be(20);
    uint32_t level = block.U32Be(24) - 1;
    for (std::set<uint32_t> visited; number != kNoSibling && visited.insert(number).second;) {
        if (!ReadMetadata(groupStart + number * block.Size(), bytes) || !block.StartsWith("IABT"))
            return;
        const uint64_t count = block.U16Be(6);
        if (block.U16Be(4) != level || count == 0 || count > (block.Size() - 16) / (level == 0 ? 16 : 8))
            return;
        if (level > 0) {
            number = block.U32Be(16 + (block.Size() - 16) / 2);
            --level;
            continue;
        }
        for (uint64_t i = 0; i < count; ++i) {
            const uint64_t start = groupStart + block.U32Be(16 + 16 * i) * inodeSize;
            chunks.AppendRun(static_cast<int64_t>(start), kInodesInChunk * inodeSize);
        }
        number = block.U32Be(12);
    }
}

} // namespace tessaro
