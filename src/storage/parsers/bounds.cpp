#include "storage/parsers/bounds.h"

#include "base/rounding.h"

namespace tessaro {

std::optional<std::vector<uint8_t>> ReadTable(const sPartStart &start, uint64_t firstBlock, uint64_t bytes)
{
    const uint64_t itemBlocks = start.item.record.GetBlockCount();
    const uint64_t blocks = DivideUp(bytes, kBlockSize);
    if (bytes > kMostTableBytes || firstBlock > itemBlocks || blocks > itemBlocks - firstBlock)
        return std::nullopt;
    std::vector<uint8_t> table = start.ReadBlocks(firstBlock, static_cast<uint32_t>(blocks));
    if (table.size() < bytes)
        return std::nullopt;
    table.resize(bytes);
    return table;
}

uint64_t sExtentGrid::BlocksOf(uint64_t extents) const
{
    uint64_t blocks = 0;
    return __builtin_mul_overflow(extents, extentBlocks, &blocks) ? UINT64_MAX : blocks;
}

uint64_t sExtentGrid::PlaceOf(uint64_t extent) const
{
    uint64_t block = 0;
    return __builtin_add_overflow(origin, BlocksOf(extent), &block) ? UINT64_MAX : block;
}

cPartTreeItem *AddBoundedChild(cPartTreeBuilder &builder, cPartTreeItem &parent, uint64_t firstBlock,
                               uint64_t blockCount, uint16_t type)
{
    constexpr uint64_t kMostBlocks = INT64_MAX / kBlockSize;
    if (firstBlock > kMostBlocks || blockCount > kMostBlocks - firstBlock)
        return nullptr;
    return builder.AddChild(parent, firstBlock, blockCount, type);
}

uint32_t StripeBytesOf(uint64_t blocks)
{
    return blocks <= UINT32_MAX / kBlockSize ? static_cast<uint32_t>(blocks * kBlockSize) : 0;
}

} // namespace tessaro
