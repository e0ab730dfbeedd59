#include "storage/parsers/marks/san.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "storage/parsers/bounds.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

bool IsWholeSectors(uint64_t bytes) { return bytes != 0 && bytes % kBlockSize == 0; }

} // namespace

//   header:       0x00, 0x40, 0x60  8  signatures   0x08  u32  block size
//                 0x48  u32  the sector of the descriptor
//                 0x6C  u32  blocks of the table    0x70  u32  its entries, 8 bytes each
//   descriptor:   0x20  16  id   0x30  u32  a power of two
bool DetectSymphonySAN(const sPartStart &start)
{
    const cByteView header = start.blocks;
    const uint32_t blockSize = header.U32(0x08);
    const uint64_t entries = header.U32(0x70);
    if (header.U64Be(0x00) != 0x0101A14203000000 || header.U64Be(0x40) != 0x0107014303000000 ||
        header.U64Be(0x60) != 0x0307034301000000 || !IsBlockSize(blockSize) || entries == 0 ||
        header.U32(0x6C) != DivideUp(8 * entries, blockSize))
        return false;
    const std::vector<uint8_t> bytes = start.ReadBlocks(header.U32(0x48));
    const cByteView descriptor = bytes;
    if (!std::has_single_bit(descriptor.U32(0x30)))
        return false;
    start.item.record.SetExtension(std::make_unique<cSymhonySANInfo>(descriptor.Sub(0x20, 16).Text()));
    return true;
}

// In the first sector of the disk, wherever the item lies; big-endian, or with every word reversed:
//
//   4  4  "NSCD"   8  u32  34   0x24  2 x 8  values   0x34  32  id
bool DetectHPEVASAN(const sPartStart &start)
{
    uint8_t sector[kBlockSize];
    if (start.GetIO().ReadBlocksAt(0, sector, 1) == 0)
        return false;
    const cByteView header(sector);
    const bool isReversed = header.Sub(4).StartsWith("DCSN") && header.U32(8) == 34;
    if (!isReversed && !(header.Sub(4).StartsWith("NSCD") && header.U32Be(8) == 34))
        return false;

    std::string id(header.Sub(0x34, 32).Text());
    for (auto word = id.begin(); isReversed && word != id.end(); word += 4)
        std::reverse(word, word + 4);
    auto info = std::make_unique<cHPEVASANInfo>();
    info->values = {header.U64(0x24), header.U64(0x2C)};
    info->id = UpToZero(id);
    info->isReversed = isReversed;
    start.item.record.SetExtension(std::move(info));
    return true;
}

// Lengths and places are bytes.
//
//   header, big-endian:   0  8  FE ED FA CE twice   12  2 x 8  values   28  128  name
//                       356  u64  length   372  u64  place of the second header   404  u32  block size
//   second header:        0  u16  version   0x16  u64  length of its area   0x1E  u32  an offset in that
bool DetectLeftHandSAN(const sPartStart &start)
{
    const cByteView header = start.blocks;
    const uint64_t length = header.U64Be(356);
    const uint64_t areaStart = header.U64Be(372);
    if (header.U64Be(0) != 0xFEEDFACEFEEDFACE || !IsBlockSize(header.U32Be(404)) || !IsWholeSectors(length) ||
        !IsWholeSectors(areaStart) || areaStart > length)
        return false;
    const std::vector<uint8_t> bytes = start.ReadBlocks(areaStart / kBlockSize);
    const cByteView second = bytes;
    const uint64_t areaLength = second.U64(0x16);
    const uint32_t offset = second.U32(0x1E);
    if ((second.U16(0) != 2 && second.U16(0) != 3) || !IsWholeSectors(areaLength) ||
        areaLength > length - areaStart || !IsWholeSectors(offset) || offset >= areaLength)
        return false;

    auto info = std::make_unique<cLeftHandSANInfo>();
    info->values = {header.U64(12), header.U64(20)};
    info->name = Utf8ToWideText(UpToZero(header.Sub(28, 128).Text()));
    info->blockSize = header.U32Be(404);
    info->length = length / kBlockSize;
    info->areaStart = areaStart / kBlockSize;
    info->areaLength = areaLength / kBlockSize;
    info->offsetInArea = offset / kBlockSize;
    start.item.record.SetExtension(std::move(info));
    return true;
}

} // namespace tessaro
