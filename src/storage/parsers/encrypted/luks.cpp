// The LUKS header; its numbers are big-endian.
//
//     0  6       "LUKS" BA BE
//     6  u16     version
//   version 1
//     8  3 x 32  cipher, mode, hash
//   104  u32     first sector of the data
//   108  u32     bytes of the master key
//   208  8 x 48  key slots: state u32, iterations u32, salt, at 40 the first sector of its key material u32
//   version 2
//     8  u64     bytes of the header

#include "storage/parsers/encrypted/luks.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint32_t kActive = 0x00AC71F3;
constexpr uint32_t kDisabled = 0x0000DEAD;

uint32_t DataSectorOf(cByteView header) { return header.U32Be(104); }
cByteView SlotOf(cByteView header, size_t slot) { return header.Sub(208 + 48 * slot, 48); }

bool HasSoundSlots(cByteView header)
{
    bool isAnyActive = false;
    for (size_t i = 0; i < 8; ++i) {
        const cByteView slot = SlotOf(header, i);
        if (slot.U32Be(0) == kDisabled)
            continue;
        if (slot.U32Be(0) != kActive || slot.U32Be(40) == 0 || slot.U32Be(40) >= DataSectorOf(header))
            return false;
        isAnyActive = true;
    }
    return isAnyActive;
}

bool DetectLUKSHeader(const sPartStart &start)
{
    const cByteView header = start.blocks;
    if (!header.StartsWith("LUKS\xBA\xBE"))
        return false;
    if (header.U16Be(6) != 1)
        return header.U16Be(6) == 2;
    const uint32_t keyBytes = header.U32Be(108);
    return DataSectorOf(header) < start.item.record.GetBlockCount() && keyBytes >= 1 && keyBytes <= 64 &&
           HasSoundSlots(header);
}

bool ParseVersion1(const sPartStart &start, cPartTreeBuilder &builder)
{
    const cByteView header = start.blocks;
    const uint64_t first = start.item.record.GetFirstBlock();
    auto info = std::make_unique<cLUKSPartInfo>();
    std::ranges::copy(header.Sub(0, info->header.size()), info->header.begin());
    for (size_t i = 0; i < info->keyBlocks.size(); ++i) {
        if (const cByteView slot = SlotOf(header, i); slot.U32Be(0) == kActive)
            info->keyBlocks[i] = first + slot.U32Be(40);
    }
    cPartTreeItem *data = builder.AddChild(start.item, first + DataSectorOf(header),
                                           start.item.record.GetBlockCount() - DataSectorOf(header), 0);
    if (data)
        data->record.SetExtension(std::move(info));
    return data != nullptr;
}

bool ParseLuks(const sPartStart &start, cPartTreeBuilder &builder)
{
    if (start.blocks.U16Be(6) == 1)
        return ParseVersion1(start, builder);
    auto info = std::make_unique<cLUKS2PartInfo>();
    info->headerSize = start.blocks.U64Be(8);
    if (info->headerSize == 0 || info->headerSize % kBlockSize != 0)
        return false;
    start.item.record.SetExtension(std::move(info));
    return true;
}

} // namespace

std::string cLUKSPartInfo::GetCipherText() const
{
    const auto field = [this](size_t at) {
        return std::string(UpToZero(cByteView(header).Sub(at, 32).Text()));
    };
    return field(8) + '-' + field(40);
}

constinit const sPartFormat kLuksFormat = {ePartParser::Luks, DetectLUKSHeader, ParseLuks};

} // namespace tessaro
