// The metadata of Silicon Image's controllers: a signature 2048 blocks before the end of the disk, and 31
// blocks behind it ten records of 15 blocks, one for each array.
//
//     0  16   signature       204  u32      level
//    24  8    name            216  u16      blocks of a stripe
//    48  8    identifier      228  u32      members
//   153  u8   this disk       300  80 each  members: first block u32 at 0, blocks u32 at 72

#include "storage/parsers/raid/silicon_image.h"

#include "storage/parsers/raid/member.h"

namespace tessaro {
namespace {

constexpr uint32_t kRecords = 10;
constexpr uint32_t kRecordBlocks = 15;

constexpr eSoftRaidLevel kLevels[] = {eSoftRaidLevel::None,   eSoftRaidLevel::Stripe,
                                      eSoftRaidLevel::Mirror, eSoftRaidLevel::AdjacentMirror,
                                      eSoftRaidLevel::Raid5,  eSoftRaidLevel::Span};

void ReadRecord(const sPartStart &root, cPartTreeBuilder &builder, cByteView record)
{
    cPartSoftRAIDInfo info;
    info.memberIndex = record.U8(153);
    info.memberCount = record.U32(228);
    const cByteView disk = record.Sub(300 + 80 * info.memberIndex);
    if (!record.StartsWith({"SiIRAID ParRec\0", 16}) || record.U32(204) >= std::size(kLevels) ||
        info.memberIndex >= info.memberCount || info.memberCount >= 112 || !disk.Has(0, 76))
        return;

    const uint32_t first = disk.U32(0);
    const uint32_t blocks = disk.U32(72);
    info.level = kLevels[record.U32(204)];
    if (info.level == eSoftRaidLevel::None) {
        builder.AddChild(root.item, first, blocks, 0);
        return;
    }
    const bool isStriped = info.level != eSoftRaidLevel::Span && info.level != eSoftRaidLevel::Mirror;
    if (first == 0 && !isStriped && info.memberCount < 2 && IsNearlyWholeDisk(root, blocks))
        info.level = eSoftRaidLevel::None;

    info.metadata = eRaidMetadata::SiliconImage;
    info.arrayName = ReadArrayName(record.Sub(24, 8));
    info.arrayId = record.Sub(48, 8).Text();
    info.layout = eSoftRaidLayout::RightAsymmetric;
    info.stripeBytes = record.U16(216) * kBlockSize;
    AddMember(root, builder, first, blocks, info);
}

} // namespace

void ReadSiliconImageMetadata(const sPartStart &root, cPartTreeBuilder &builder)
{
    const uint64_t blocks = root.item.record.GetBlockCount();
    if (blocks <= 2048 || !cByteView(root.ReadBlocks(blocks - 2048)).StartsWith({"SiIRAID DevRec\0", 16}))
        return;

    constexpr uint64_t kRecordBytes = kRecordBlocks * kBlockSize;
    const std::vector<uint8_t> records = root.ReadBlocks(blocks - 2017, kRecords * kRecordBlocks);
    for (uint64_t at = 0; at < records.size(); at += kRecordBytes)
        ReadRecord(root, builder, cByteView(records).Sub(at, kRecordBytes));
}

} // namespace tessaro
