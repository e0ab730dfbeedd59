// Firmware RAID with a header in block 1, and the records of its volumes from block 2 on.
//
//   header                a volume
//     0  8    signature     0  8    "$VolumE$"                          44  u8   level
//     8  u32  disks         8  u32  blocks; 16 higher bits at 84        52  16   name
//    84  u32  this disk    12  u32  start in the data area, x 256 KiB   68  16   identifier
//                          40  u16  blocks of a stripe

#include "storage/parsers/raid/raid_sd.h"

#include "storage/parsers/raid/member.h"

#include <algorithm>

namespace tessaro {
namespace {

struct sVariant {
    std::string_view signature;
    uint32_t records;
    uint32_t recordBytes;
    uint64_t dataArea;
};
constexpr sVariant kVariants[] = {{"$RaidSD$", 16, 128, 520}, {"$RaidSDY", 128, 256, 1024}};

bool ReadVolume(const sPartStart &root, cPartTreeBuilder &builder, cByteView volume, uint64_t dataArea)
{
    const cByteView header = root.blocks.Sub(kBlockSize);
    const int64_t disks = header.U32(8);
    const std::pair<eSoftRaidLevel, int64_t> levels[] = {
        {eSoftRaidLevel::Stripe, disks},
        {disks < 3 ? eSoftRaidLevel::Mirror : eSoftRaidLevel::AdjacentMirror, disks / 2},
        {eSoftRaidLevel::DedicatedParity, disks - 1},
        {eSoftRaidLevel::Raid5, disks - 1},
        {eSoftRaidLevel::Raid6, disks - 2},
    };
    if (!volume.StartsWith("$VolumE$") || volume.U8(44) >= std::size(levels))
        return false;
    const auto [level, dataDisks] = levels[volume.U8(44)];
    if (dataDisks <= 0)
        return false;

    cPartSoftRAIDInfo info;
    info.metadata = eRaidMetadata::RaidSd;
    info.arrayName = TrimEnd(ReadArrayName(volume.Sub(52, 16)));
    info.arrayId = volume.Sub(68, 16).Text();
    info.level = level;
    info.layout =
        level == eSoftRaidLevel::Raid6 ? eSoftRaidLayout::LeftByTwo : eSoftRaidLayout::LeftSymmetric;
    info.stripeBytes = volume.U16(40) * kBlockSize;
    info.memberCount = header.U32(8);
    info.memberIndex = header.U32(84);
    info.coefficientSource = eSoftRaidSource::Linear;
    info.coefficientIndex = eSoftRaidIndex::Member;

    const uint64_t stripe = std::max<uint64_t>(volume.U16(40), 1);
    const uint64_t size = uint64_t{volume.U16(84)} << 32 | volume.U32(8);
    return AddMember(root, builder, dataArea + uint64_t{volume.U32(12)} * 512,
                     size / stripe / static_cast<uint64_t>(dataDisks) * stripe, info);
}

} // namespace

bool ReadRaidSDMetadata(const sPartStart &root, cPartTreeBuilder &builder)
{
    const auto variant =
        std::ranges::find(kVariants, root.blocks.Sub(kBlockSize, 8).Text(), &sVariant::signature);
    if (variant == std::end(kVariants))
        return false;

    const std::vector<uint8_t> records =
        ReadWithZeros(root.GetIO(), 2, variant->records * variant->recordBytes / kBlockSize);
    bool isMember = false;
    for (uint64_t at = 0; at < records.size(); at += variant->recordBytes)
        isMember |=
            ReadVolume(root, builder, cByteView(records).Sub(at, variant->recordBytes), variant->dataArea);
    return isMember;
}

} // namespace tessaro
