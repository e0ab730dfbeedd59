// An anchor in sector 256 or 512 leads to a row of descriptors, one in each sector. Only the place where the
// anchor is found tells how large a sector is.
//
//   anchor            20  u32  first sector of the row      28  u32  of its copy
//   primary volume    24  32   label; its last byte is the number of bytes used
//   partition        188  u32  first sector      192  u32  blocks
//   logical volume   212  u32  block size        252  u32  block of the file set
//                    268  u32  partition maps    440  the maps
//   partition map      1  u8   length              5  name      48  u32  sector of the sparing table
//   sparing table     48  u16  entries            56  8 each: u32 the block that was spared
//   file set         404  u32  block of the root's file entry

#include "fs/udf/volume_layout.h"

#include "fs/core/reading/names.h"
#include "storage/signs/udf_tag.h"

#include <map>

namespace tessaro {
namespace {

// Empty when not all of them can be read.
std::vector<uint8_t> ReadBytes(cBaseIO &volume, uint64_t offset, uint32_t length)
{
    std::vector<uint8_t> bytes(length);
    if (!volume.ReadBytesExact(bytes.data(), offset, length))
        bytes.clear();
    return bytes;
}

bool IsSparingTableUnused(cBaseIO &volume, uint64_t position)
{
    constexpr uint32_t kFirstMark = 0xFFFFFFF0; // from here on an entry is free or defective itself
    const std::vector<uint8_t> head = ReadBytes(volume, position, 56);
    const uint32_t length = 8 * uint32_t{cByteView(head).U16(48)};
    const std::vector<uint8_t> entries = ReadBytes(volume, position + 56, length);
    for (uint32_t at = 0; at < length; at += 8) {
        if (cByteView(entries).U32(at) < kFirstMark)
            return false;
    }
    return !head.empty();
}

bool AreBlocksInPlace(cBaseIO &volume, cByteView logicalVolume, uint64_t sectorSize)
{
    cByteView map = logicalVolume.Sub(440);
    for (uint32_t i = 0; i < logicalVolume.U32(268) && map.U8(1) != 0; ++i, map = map.Sub(map.U8(1))) {
        const cByteView name = map.Sub(0, map.U8(1)).Sub(5);
        if (name.StartsWith("*UDF Virtual Partition") || name.StartsWith("*UDF Metadata Partition"))
            return false;
        if (name.StartsWith("*UDF Sparable Partition") &&
            !IsSparingTableUnused(volume, map.U32(48) * sectorSize))
            return false;
    }
    return true;
}

// The three descriptors that are needed, or none.
std::map<eUdfTag, std::vector<uint8_t>> ReadDescriptors(cBaseIO &volume, uint64_t first, uint32_t sectorSize)
{
    constexpr uint64_t kMostDescriptors = 1024;
    std::map<eUdfTag, std::vector<uint8_t>> found;
    for (uint64_t sector = first; sector < first + kMostDescriptors; ++sector) {
        std::vector<uint8_t> descriptor = ReadBytes(volume, sector * sectorSize, sectorSize);
        const eUdfTag tag = SoundUdfTagOf(descriptor);
        if (tag == eUdfTag::None)
            break;
        if (tag == eUdfTag::PrimaryVolume || tag == eUdfTag::Partition || tag == eUdfTag::LogicalVolume)
            found[tag] = std::move(descriptor);
        if (found.size() == 3)
            return found;
    }
    return {};
}

std::optional<sUdfLayout> FollowAnchor(cBaseIO &volume, uint64_t sector, uint32_t sectorSize)
{
    const std::vector<uint8_t> anchor = ReadBytes(volume, sector * sectorSize, sectorSize);
    if (SoundUdfTagOf(anchor) != eUdfTag::Anchor)
        return std::nullopt;
    auto descriptors = ReadDescriptors(volume, cByteView(anchor).U32(20), sectorSize);
    if (descriptors.empty())
        descriptors = ReadDescriptors(volume, cByteView(anchor).U32(28), sectorSize);
    const cByteView logicalVolume = descriptors[eUdfTag::LogicalVolume];
    if (logicalVolume.U32(212) != sectorSize || !AreBlocksInPlace(volume, logicalVolume, sectorSize))
        return std::nullopt;

    const cByteView partition = descriptors[eUdfTag::Partition];
    const cByteView label = cByteView(descriptors[eUdfTag::PrimaryVolume]).Sub(24, 32);
    sUdfLayout layout{sectorSize, partition.U32(188), partition.U32(192), 0,
                      DecodeUdfText(label.Sub(0, 31).Sub(0, label.U8(31)))};
    const std::vector<uint8_t> fileSet =
        ReadBytes(volume, layout.PositionOf(logicalVolume.U32(252)), sectorSize);
    if (SoundUdfTagOf(fileSet) != eUdfTag::FileSet)
        return std::nullopt;
    layout.rootBlock = cByteView(fileSet).U32(404);
    return layout;
}

// The marks from byte 32768 on stand 2048 bytes apart, but each in a sector of its own where those are
// larger. This tells a volume of large sectors from an older one of small sectors whose anchor is still
// there.
bool HasLargeSectors(cBaseIO &volume)
{
    const std::vector<uint8_t> marks = ReadBytes(volume, 32768, 2050);
    return cByteView(marks).Sub(1).StartsWith("BEA01") && marks[2049] == 0;
}

} // namespace

eUdfTag SoundUdfTagOf(cByteView descriptor)
{
    return CheckUdfDescriptorTag(descriptor) ? static_cast<eUdfTag>(descriptor.U16(0)) : eUdfTag::None;
}

_guardchar<char16_t> DecodeUdfText(cByteView text)
{
    if (text.U8(0) == 16)
        return DecodeUtf16BeName(text.Sub(1));
    if (text.U8(0) != 8)
        return {};
    const cByteView latin1 = UpToZero(text.Sub(1).Text());
    return {latin1.begin(), latin1.end()};
}

std::optional<sUdfLayout> ReadUdfLayout(cBaseIO &volume)
{
    constexpr uint32_t kSmallFirst[] = {512, 2048, 4096};
    constexpr uint32_t kLargeFirst[] = {4096, 512, 2048};
    for (const uint32_t sectorSize : HasLargeSectors(volume) ? kLargeFirst : kSmallFirst) {
        for (const uint64_t sector : {256, 512}) {
            if (auto layout = FollowAnchor(volume, sector, sectorSize))
                return layout;
        }
    }
    return std::nullopt;
}

} // namespace tessaro
