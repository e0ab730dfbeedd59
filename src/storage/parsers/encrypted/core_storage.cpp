// The way from the header of a physical volume to its metadata.
//
// The header                                    The metadata block
//     4  u32  FFFFFFFF                             4       as in the header, but of type 11
//     8  u16  version 1, u16 type 10             220  u32  where the area's descriptor begins
//    64  u64  bytes of the physical volume       224  u32  where the group's property list follows it
//    88  2    "CS"                               228  u32  the length of that list
//    96  u32  block size                         238  u16  this physical volume's index
//   100  u32  bytes of the metadata
//   104  u64  the metadata block                An entry of the descriptor: an extent of the area
//   168  u32  16, u32 2: AES-XTS                   0  u64  its first block in the area
//   176  16   the area's data key                  8  u64  its blocks
//   304  16   this volume's id, the tweak key     24  u64  number of copies, then a place for each:
//   320  16   the group's id                               48 bits of block, 16 of physical volume
//
// An older descriptor has one entry, with its place at 24.

#include "storage/parsers/encrypted/core_storage.h"

#include "base/text/utf8.h"
#include "crypto/decrypt_transform.h"
#include "io/io_resource.h"
#include "io/raid/span_io.h"
#include "io/views/subrange_io.h"
#include "storage/parsers/encrypted/core_storage_metadata.h"
#include "storage/parsers/encrypted/item_bytes.h"

#include <algorithm>

namespace tessaro {
namespace {

// In blocks of the device, from the item's first.
struct sExtent {
    uint64_t first;
    uint64_t count;
};

bool IsBlockOfType(cByteView block, uint16_t type)
{
    return block.U32(4) == 0xFFFFFFFF && block.U16(8) == 1 && block.U16(10) == type;
}

bool DetectEncryptedImage(const sPartStart &start)
{
    const cByteView header = start.blocks;
    const uint32_t keyBits = header.U32Be(24);
    if (!header.StartsWith("encrcdsa") || header.U32Be(8) != 2 || (keyBits != 128 && keyBits != 256) ||
        !IsBlockSize(header.U32Be(52)))
        return false;
    start.item.record.SetExtension(std::make_unique<cAppleDMG2Encrypt>());
    return true;
}

// Empty when the first entry is unsound; a later one that does not continue the area here ends it.
std::vector<sExtent> ReadDescriptor(const sPartStart &start, const cAppleCoreStorageComponetInfo &volume,
                                    cByteView descriptor)
{
    const uint64_t scale = volume.blockSize / kBlockSize;
    const uint64_t volumeBlocks = start.item.record.GetBlockCount() / scale;
    const uint64_t copies = descriptor.U64(24);
    const bool isOld = copies > 256;
    if (isOld && !descriptor.Sub(32).StartsWith("<dict><k"))
        return {};
    const uint64_t entrySize = isOld ? descriptor.Size() : 32 + 8 * copies;

    std::vector<sExtent> extents;
    uint64_t blocksSoFar = 0;
    for (uint64_t at = 0; at == 0 || descriptor.Has(at, entrySize + 8); at += entrySize) {
        const cByteView entry = descriptor.Sub(at);
        const uint64_t place = entry.U64(isOld ? 24 : 32);
        const uint64_t first = place & kLow48Bits, count = entry.U64(8);
        const bool fits = at == 0 ? first >= start.blocks.U32(100) / volume.blockSize
                                  : entry.U64(24) == copies && entry.U64(0) == blocksSoFar;
        if (!fits || place >> 48 != volume.index || count == 0 || count > volumeBlocks ||
            first > volumeBlocks)
            break;
        extents.push_back({first * scale, count * scale});
        blocksSoFar += count;
    }
    return extents;
}

std::unique_ptr<cBaseIO> OpenArea(const sPartRecord &record, const std::vector<sExtent> &extents)
{
    const auto firstOf = [&](sExtent extent) {
        return static_cast<int64_t>(record.GetFirstBlock() + extent.first);
    };
    if (extents.size() == 1)
        return std::make_unique<cSubrangeIO>(record.GetIO()->Clone(), firstOf(extents[0]),
                                             static_cast<int64_t>(extents[0].count));
    cNestedIOResourceChain members;
    for (const sExtent &extent : extents) {
        if (!members.AddMember(*record.GetIO(), firstOf(extent), static_cast<int64_t>(extent.count)))
            return nullptr;
    }
    auto span = std::make_unique<cRaidJIO>();
    return span->Open(members, true) ? std::move(span) : nullptr;
}

void ReadGroupName(const sPartStart &start, uint64_t offset, uint32_t length)
{
    const std::vector<uint8_t> list = ReadItemBytes(start, offset, length);
    if (const auto name = FindPlistValue(cByteView(list).Text(), "com.apple.corestorage.lvg.name", "<string"))
        start.item.record.SetExtension(std::make_unique<cPartNameData>(Utf8ToWideText(*name)));
}

// Reads the metadata block, and answers the area that it describes, still encrypted; null when it is unsound.
std::unique_ptr<cBaseIO> FindArea(const sPartStart &start, cAppleCoreStorageComponetInfo &volume)
{
    uint64_t offset = 0;
    if (__builtin_mul_overflow(start.blocks.U64(104), volume.blockSize, &offset))
        return nullptr;
    const std::vector<uint8_t> bytes = ReadItemBytes(start, offset, volume.blockSize);
    const cByteView block = bytes;
    const uint64_t descriptorAt = block.U32(220), listAt = block.U32(224);
    if (!IsBlockOfType(block, 0x11) || descriptorAt < 4096 || listAt < descriptorAt + 32 ||
        listAt > descriptorAt + 8192)
        return nullptr;
    volume.index = block.U16(238);

    const std::vector<sExtent> extents =
        ReadDescriptor(start, volume, ReadItemBytes(start, offset + descriptorAt, listAt - descriptorAt + 8));
    if (extents.empty())
        return nullptr;
    ReadGroupName(start, offset + listAt, block.U32(228));
    return OpenArea(start.item.record, extents);
}

std::unique_ptr<cIODecryptTransform> MakeAreaTransform(const cAppleCoreStorageComponetInfo &volume)
{
    std::array<uint8_t, 32> key;
    std::ranges::copy(volume.keyData, &key[0]);
    std::ranges::copy(volume.volumeId, &key[16]);
    return std::make_unique<cIODecryptTransform>(key, 256, eCipher::Aes, eChaining::Xts, eSalt::Plain64);
}

} // namespace

bool cAppleCoreStorageInfo::HasSegmentOfKind(int kind) const
{
    return std::ranges::any_of(segments, [kind](const auto &entry) { return entry.second.kind == kind; });
}

std::set<uint16_t> cAppleCoreStorageInfo::GetUsedPhysicalVolumes() const
{
    std::set<uint16_t> used;
    for (const auto &[block, segment] : segments)
        used.insert(segment.physicalVolume);
    return used;
}

bool DetectCoreStorageVolume(const sPartStart &start)
{
    const cByteView header = start.blocks;
    if (!IsBlockOfType(header, 0x10) || !header.Sub(88).StartsWith("CS") || header.U32(172) != 2)
        return DetectEncryptedImage(start);
    const uint32_t blockSize = header.U32(96), metadataSize = header.U32(100);
    if (!IsBlockSize(blockSize) || blockSize > 65536 || metadataSize < blockSize ||
        metadataSize % blockSize != 0 || header.U32(168) != 16)
        return false;

    sPartRecord &record = start.item.record;
    record.SetExtension(std::make_unique<cAppleCoreStorageComponetInfo>());
    auto &volume = *record.Find<cAppleCoreStorageComponetInfo>();
    volume.keyData = BytesAt<16>(header, 176);
    volume.volumeId = BytesAt<16>(header, 304);
    volume.groupId = BytesAt<16>(header, 320);
    volume.blockSize = blockSize;

    std::unique_ptr<cBaseIO> area = FindArea(start, volume);
    if (!area)
        return false;
    cIOTransformIO decrypted(std::move(area), MakeAreaTransform(volume), kCoreStorageUnit / kBlockSize,
                             cIOTransformIO::ePosition::UnitNumber);
    std::unique_ptr<cAppleCoreStorageInfo> info = ReadCoreStorageMetadata(decrypted, header.U64(64));
    if (!info)
        return false;
    info->blockSize = blockSize;
    if (!info->segments.empty())
        record.SetExtension(std::move(info));
    return true;
}

} // namespace tessaro
