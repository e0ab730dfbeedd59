#include "fs/gpfs/inode.h"

#include "fs/core/reading/tolerant_read.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

constexpr uint64_t kAddressSize = 24;
constexpr uint64_t kIndirectHead = 44;
constexpr uint32_t kHole = 0xFFFFFFFF;

uint64_t AddressesPerIndirectBlock(const sGpfsLayout &layout)
{
    return (layout.indirectSize - kIndirectHead) / kAddressSize;
}

class cAddressWalk {
public:
    cAddressWalk(cBaseIO &volume, const sGpfsLayout &layout, uint64_t size, uint64_t blockSize)
        : volume_(volume), layout_(layout), size_(size), blockSize_(blockSize), bytesLeft_(layout.volumeSize)
    {
    }

    // The depth is the number of indirect blocks between these addresses and the data.
    bool WalkGpfsAddresses(cByteView addresses, uint32_t depth)
    {
        for (; addresses.Has(0, kAddressSize) && !IsDone(); addresses = addresses.Sub(kAddressSize)) {
            if (!Follow(addresses.U32Be(0), addresses.U64Be(4), depth))
                return false;
        }
        return true;
    }
    bool IsDone() const { return runs.GetEnd() == size_; }

    cExtentMap runs{eGaps::Lost};

private:
    // How much of the data an address of that depth stands for.
    uint64_t LengthAt(uint32_t depth) const
    {
        const uint64_t rest = size_ - runs.GetEnd();
        const uint64_t factor = AddressesPerIndirectBlock(layout_);
        uint64_t length = blockSize_;
        for (; depth > 0; --depth)
            length = length > rest / factor ? rest : length * factor;
        return std::min(length, rest);
    }

    bool Follow(uint32_t disk, uint64_t sector, uint32_t depth)
    {
        if (disk == kHole)
            return runs.AppendRun(kSparse, LengthAt(depth));
        // No file takes more room than the volume has, though damaged blocks may name one block a billion
        // times.
        const std::optional<uint64_t> position = layout_.PositionOf(disk, sector);
        const uint64_t length = depth == 0 ? LengthAt(0) : layout_.indirectSize;
        if (!position || length > bytesLeft_)
            return false;
        bytesLeft_ -= length;
        if (depth == 0)
            return runs.AppendRun(static_cast<int64_t>(*position), length);

        std::vector<uint8_t> bytes(length);
        const cByteView block = bytes;
        return ReadBytesTolerant(volume_, *position, bytes, eBadSectors::Zeros) == length &&
               block.StartsWith("\x11\x2D\xF3\x07") && block.U32Be(24) == depth - 1 &&
               WalkGpfsAddresses(block.Sub(kIndirectHead), depth - 1);
    }

    cBaseIO &volume_;
    const sGpfsLayout &layout_;
    const uint64_t size_;
    const uint64_t blockSize_;
    uint64_t bytesLeft_;
};

} // namespace

std::optional<uint64_t> sGpfsLayout::PositionOf(uint32_t disk, uint64_t sector) const
{
    if (disk == 0 || disk >= diskStarts.size() || sector >= diskStarts[disk] - diskStarts[disk - 1])
        return std::nullopt;
    return (diskStarts[disk - 1] + sector) * kBlockSize;
}

std::optional<cExtentMap> sGpfsInode::MapData(cBaseIO &volume, const sGpfsLayout &layout) const
{
    const uint64_t size = GetSize();
    // The blocks of folders and of the inode file have a size of their own, which is written nowhere.
    uint64_t blocks = GetBlockCount();
    const uint64_t blockSize =
        GetType() == eType::File || blocks == 0
            ? layout.blockSize
            : std::bit_floor(std::min<uint64_t>(size / blocks, sGpfsLayout::kLargestBlock));
    if (blockSize == 0)
        return std::nullopt;
    const uint64_t direct = blocks == 0 ? 1 : layout.inodeSize == 4096 ? 165 : 16;
    if (blocks <= (size - 1) / blockSize)
        ++blocks;
    uint32_t depth = 0;
    for (; blocks > direct; ++depth)
        blocks = (blocks - 1) / AddressesPerIndirectBlock(layout) + 1;

    cAddressWalk walk(volume, layout, size, blockSize);
    if (!walk.WalkGpfsAddresses(View().Sub(kHeadSize, direct * kAddressSize), depth) || !walk.IsDone())
        return std::nullopt;
    return std::move(walk.runs);
}

} // namespace tessaro
