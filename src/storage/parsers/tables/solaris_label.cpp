// The two labels of Solaris. Both have 0xDABE at 508, and in both the third slice stands for the whole disk.
//
//   x86, little-endian, in block 1:   28  u16  sector size   30  u16  slices
//                                     72  16 x 12  tag, flags, first block u32 (of the item), blocks u32
//
//   SPARC, big-endian, in block 0:   140  u16  slices
//                                    432  u16  cylinders   436  u16  heads   438  u16  sectors of a track
//                                    444  8 x 8  first cylinder u32 (of the disk), blocks u32

#include "storage/parsers/tables/solaris_label.h"

#include "storage/partition_type.h"

namespace tessaro {
namespace {

constexpr uint16_t kMagic = 0xDABE;
constexpr uint64_t kWholeDiskSlice = 2;

bool IsX86Label(cByteView label)
{
    return label.U16(508) == kMagic && label.U16(28) == kBlockSize && label.U16(30) >= 1 &&
           label.U16(30) <= 16;
}

bool IsSparcLabel(cByteView label)
{
    return label.U16Be(508) == kMagic && label.U16Be(436) != 0 && label.U16Be(438) != 0 &&
           label.U16Be(140) >= 1 && label.U16Be(140) <= 8;
}

bool SolarisLabelRecognise(const sPartStart &start)
{
    return IsX86Label(start.blocks.Sub(kBlockSize)) || IsSparcLabel(start.blocks);
}

// Slice 1 is swap by custom; another is UFS when it has that superblock.
uint16_t FindSliceType(const sPartStart &start, uint64_t index, uint64_t firstBlock)
{
    constexpr uint16_t kSwap = 257, kBootBlock = 24848;
    if (index == 1)
        return kSwap;
    if (firstBlock == 0)
        return kBootBlock;
    const std::vector<uint8_t> superblock = start.ReadBlocks(firstBlock + 16, 8);
    return cByteView(superblock).U32(1372) == 0x11954 ? partition_type::kUfs : partition_type::kUnknown;
}

void ParseX86Label(const sPartStart &start, cByteView label, cPartTreeBuilder &builder)
{
    for (uint64_t i = 0; i < label.U16(30); ++i) {
        const cByteView slice = label.Sub(72 + 12 * i, 12);
        if (i == kWholeDiskSlice || slice.U32(8) == 0)
            continue;
        builder.AddChild(start.item, start.item.record.GetFirstBlock() + slice.U32(4), slice.U32(8),
                         FindSliceType(start, i, slice.U32(4)));
    }
}

bool ParseSparcLabel(const sPartStart &start, cByteView label, cPartTreeBuilder &builder)
{
    const uint64_t cylinderBlocks = uint64_t{label.U16Be(436)} * label.U16Be(438);
    for (uint64_t i = 0; i < label.U16Be(140); ++i) {
        const uint32_t cylinder = label.U32Be(444 + 8 * i);
        const uint32_t blocks = label.U32Be(448 + 8 * i);
        if (blocks == 0 || i == kWholeDiskSlice)
            continue;
        if (cylinder >= label.U16Be(432) || cylinder * cylinderBlocks > UINT32_MAX)
            return false;
        builder.AddChild(start.item, cylinder * cylinderBlocks, blocks, 0);
    }
    return true;
}

bool ParseSolarisLabel(const sPartStart &start, cPartTreeBuilder &builder)
{
    const cByteView label = start.blocks.Sub(kBlockSize);
    if (!IsX86Label(label))
        return IsSparcLabel(start.blocks) && ParseSparcLabel(start, start.blocks, builder);
    ParseX86Label(start, label, builder);
    return true;
}

} // namespace

constinit const sPartFormat kSolarisLabelFormat = {ePartParser::Solaris, SolarisLabelRecognise,
                                                   ParseSolarisLabel};

} // namespace tessaro
