// An anchor in sector 256 or 512 leads to a row of descriptors, one in each sector. Only the place where the
// anchor is found tells how large a sector is. Most volumes have another anchor in the last sector or 256
// before it.
//
//   anchor            16  u32  length of the row  20  u32  its first sector     24  both for its copy
//   partition        188  u32  first sector      192  u32  blocks
//   logical volume    84  128  label; its last byte is the number of bytes used
//                    212  u32  block size        252  u32  block of the file set
//                    268  u32  partition maps    440  the maps
//   partition map      1  u8   length              5  name      48  u32  sector of the sparing table
//   sparing table     48  u16  entries            56  8 each: u32 the block that was spared
//   file set         404  u32  block of the root's file entry
//   file entry        27  u8   4 for a folder      160  u64  (extended: 200) unique id; the root has 0

#include "fs/udf/volume_layout.h"

#include "fs/core/reading/names.h"
#include "storage/signs/udf_tag.h"

#include <algorithm>
#include <array>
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

using cDescriptors = std::map<eUdfTag, std::vector<uint8_t>>;

// Adds the two descriptors that are needed, unless they are lost. `row` tells its length and first sector.
void AddDescriptors(cBaseIO &volume, cByteView row, uint32_t sectorSize, cDescriptors &found)
{
    constexpr uint32_t kMostSectors = 1024;
    const uint32_t count = std::min(row.U32(0) / sectorSize, kMostSectors);
    for (uint64_t i = 0; i < count && found.size() < 2; ++i) {
        std::vector<uint8_t> descriptor = ReadBytes(volume, (row.U32(4) + i) * sectorSize, sectorSize);
        const eUdfTag tag = SoundUdfTagOf(descriptor);
        if (tag == eUdfTag::Terminator)
            return;
        if (tag == eUdfTag::Partition || tag == eUdfTag::LogicalVolume)
            found[tag] = std::move(descriptor);
    }
}

bool IsEntryOfRoot(cByteView entry)
{
    constexpr uint8_t kFolder = 4;
    const eUdfTag tag = SoundUdfTagOf(entry);
    return entry.U8(27) == kFolder && ((tag == eUdfTag::FileEntry && entry.U64(160) == 0) ||
                                       (tag == eUdfTag::ExtendedFileEntry && entry.U64(200) == 0));
}

// The file set leads to the root's file entry, and is stored once. The entry stands soon behind it, so a bad
// sector there costs nothing.
std::optional<uint32_t> FindRootBlock(cBaseIO &volume, const sUdfLayout &layout, uint32_t fileSet)
{
    constexpr uint32_t kMostBlocks = 64;
    const std::vector<uint8_t> bytes = ReadBytes(volume, layout.PositionOf(fileSet), layout.blockSize);
    if (SoundUdfTagOf(bytes) == eUdfTag::FileSet)
        return cByteView(bytes).U32(404);
    for (uint32_t block = fileSet + 1; bytes.empty() && block < fileSet + kMostBlocks; ++block) {
        const std::vector<uint8_t> entry = ReadBytes(volume, layout.PositionOf(block), layout.blockSize);
        if (entry.empty() && block > fileSet + 1) // a sector of 4 KiB takes two blocks of most discs
            break;
        if (IsEntryOfRoot(entry))
            return block;
    }
    return std::nullopt;
}

std::optional<sUdfLayout> FollowAnchor(cBaseIO &volume, uint64_t sector, uint32_t sectorSize)
{
    const std::vector<uint8_t> anchor = ReadBytes(volume, sector * sectorSize, sectorSize);
    if (SoundUdfTagOf(anchor) != eUdfTag::Anchor)
        return std::nullopt;
    cDescriptors descriptors;
    for (const size_t row : {16, 24})
        AddDescriptors(volume, cByteView(anchor).Sub(row), sectorSize, descriptors);
    const cByteView logicalVolume = descriptors[eUdfTag::LogicalVolume];
    if (logicalVolume.U32(212) != sectorSize || !AreBlocksInPlace(volume, logicalVolume, sectorSize))
        return std::nullopt;

    const cByteView partition = descriptors[eUdfTag::Partition];
    const cByteView label = logicalVolume.Sub(84, 128);
    sUdfLayout layout{sectorSize, partition.U32(188), partition.U32(192), 0,
                      DecodeUdfText(label.Sub(0, 127).Sub(0, label.U8(127)))};
    const std::optional<uint32_t> root = FindRootBlock(volume, layout, logicalVolume.U32(252));
    if (!root)
        return std::nullopt;
    layout.rootBlock = *root;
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

// Whether the marks are those of UDF. On a disc that also has ISO 9660 they follow its descriptors.
bool HasMarks(cBaseIO &volume)
{
    constexpr uint64_t kFirst = 32768, kEnd = 65536;
    for (uint64_t at = kFirst; at < kEnd; at += 2048) {
        const std::vector<uint8_t> mark = ReadBytes(volume, at, 6);
        if (!cByteView(mark).Sub(1).StartsWith("CD001"))
            return cByteView(mark).Sub(1).StartsWith("BEA01");
    }
    return false;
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
    constexpr std::array<uint32_t, 3> kSmallFirst = {512, 2048, 4096};
    constexpr std::array<uint32_t, 3> kLargeFirst = {4096, 512, 2048};
    const auto sizes = HasLargeSectors(volume) ? kLargeFirst : kSmallFirst;
    for (const uint32_t sectorSize : sizes) {
        for (const uint64_t sector : {256, 512}) {
            if (auto layout = FollowAnchor(volume, sector, sectorSize))
                return layout;
        }
    }
    if (!HasMarks(volume))
        return std::nullopt;
    for (const uint32_t sectorSize : sizes) {
        const uint64_t count = static_cast<uint64_t>(volume.GetByteSize()) / sectorSize;
        for (const uint64_t behind : {1, 257}) {
            if (auto layout =
                    count > behind ? FollowAnchor(volume, count - behind, sectorSize) : std::nullopt)
                return layout;
        }
    }
    return std::nullopt;
}

} // namespace tessaro
