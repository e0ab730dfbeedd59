#include "fs/xfs/superblock.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

// Leaves room to add a start, and positions in a file, without overflow.
constexpr uint64_t kLargestVolume = uint64_t{1} << 60;

bool IsPowerOfTwoIn(uint32_t size, uint32_t least, uint32_t most)
{
    return std::has_single_bit(size) && size >= least && size <= most;
}

} // namespace

bool sXfsGeometry::IsSound() const
{
    return IsPowerOfTwoIn(blockSize, 512, kXfsLargestBlock) &&
           IsPowerOfTwoIn(dirBlockSize, blockSize, kXfsLargestBlock) &&
           IsPowerOfTwoIn(inodeSize, 256, std::min(blockSize, kXfsLargestInode)) && agBlockLog <= 31 &&
           agBlocks != 0 && agBlocks <= uint32_t{1} << agBlockLog && blockCount != 0 &&
           blockCount <= kLargestVolume / blockSize && start >= -int64_t{kLargestVolume} &&
           start <= int64_t{kLargestVolume};
}

std::optional<int64_t> sXfsGeometry::PositionOfBlocks(uint64_t first, uint64_t count) const
{
    const uint64_t group = first >> agBlockLog;
    const uint64_t inGroup = first - (group << agBlockLog);
    const uint64_t linear = group * agBlocks + inGroup; // no more than `first`
    if (count > agBlocks || inGroup > agBlocks - count || linear > blockCount || count > blockCount - linear)
        return std::nullopt;
    return start + static_cast<int64_t>(linear * blockSize);
}

std::optional<int64_t> sXfsGeometry::PositionOfInode(uint64_t number) const
{
    const uint32_t perBlock = blockSize / inodeSize;
    const std::optional<int64_t> block = PositionOfBlocks(number / perBlock);
    if (!block)
        return std::nullopt;
    return *block + static_cast<int64_t>(number % perBlock * inodeSize);
}

std::optional<uint64_t> sXfsGeometry::InodeAt(uint64_t position) const
{
    const uint64_t offset = position - static_cast<uint64_t>(start);
    const uint64_t linear = offset / blockSize;
    if (linear >= blockCount || offset % inodeSize != 0)
        return std::nullopt;
    const uint64_t block = linear / agBlocks << agBlockLog | linear % agBlocks;
    return block * (blockSize / inodeSize) + offset % blockSize / inodeSize;
}

bool sXfsSuperblock::IsSound() const
{
    return geometry.IsSound() && IsPowerOfTwoIn(sectorSize, 512, kXfsLargestBlock);
}

std::optional<sXfsSuperblock> ReadXfsSuperblock(cByteView sector)
{
    const uint8_t dirBlockLog = sector.U8(192);
    if (!sector.StartsWith("XFSB") || dirBlockLog > 7)
        return std::nullopt;
    const auto inodeAt = [&](uint64_t at) { return sector.U64Be(at) == kXfsNone ? 0 : sector.U64Be(at); };
    const bool isVersion5 = (sector.U16Be(100) & 0xF) == 5;

    sXfsSuperblock superblock{
        .geometry = {.blockCount = sector.U64Be(8),
                     .blockSize = sector.U32Be(4),
                     .dirBlockSize = sector.U32Be(4) << dirBlockLog,
                     .agBlocks = sector.U32Be(84),
                     .inodeSize = sector.U16Be(104),
                     .agBlockLog = sector.U8(124)},
        .rootInode = sector.U64Be(56),
        .agCount = sector.U32Be(88),
        .logStart = sector.U64Be(48),
        .logBlocks = sector.U32Be(96),
        .sectorSize = sector.U16Be(102),
        .hasFileTypes = isVersion5 || (sector.U32Be(200) & 0x200) != 0,
        .ownInodes = {inodeAt(64), inodeAt(72), inodeAt(160), inodeAt(168), isVersion5 ? inodeAt(232) : 0}};
    std::ranges::copy(sector.Sub(32, 16), superblock.uuid.begin());
    return superblock.IsSound() ? std::optional(superblock) : std::nullopt;
}

} // namespace tessaro
