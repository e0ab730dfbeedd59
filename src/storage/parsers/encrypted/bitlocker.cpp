// BitLocker's boot sector names three copies of the FVE metadata by their byte offsets.
//
//   "-FVE-FS-" at 3, behind EB 58 90   176  3 x u64  metadata     200  2 x u64  "FVE-EOW" lists
//   the same behind EB 52 90 (Vista)    56  u64      the cluster of the first copy
//   "MSWIN4.1" at 3 (To Go)            440  3 x u64  metadata
//
// To Go is a sound FAT volume from outside, whose few files only tell how to open the real one.
//
// A copy of the metadata                          An entry
//    0  8    "-FVE-FS-"                              0  u16  size
//   16  u64  bytes that are encrypted                2  u16  entry type
//   64  u32  size, from here to the entries' end     4  u16  value type
//   68  u32  version, 1                              6  u16  version
//   72  u32  size of this header; then the entries   8       the value

#include "storage/parsers/encrypted/bitlocker.h"

#include "storage/parsers/encrypted/item_bytes.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

constexpr std::string_view kSignature = "-FVE-FS-";
constexpr uint32_t kMostMetadata = 16 << 20;

enum eEntryType { kMasterKey = 2, kVolumeKey = 3, kDescription = 7, kVolumeHeader = 15 };
enum eValueType { kKey = 1, kStretchKey = 3, kEncryptedKey = 5 };

struct sPointers {
    std::array<uint64_t, 3> metadata = {};
    std::array<uint64_t, 2> encryptOnWrite = {};
};

std::optional<sPointers> ReadBootSector(cByteView boot, uint64_t itemBlocks)
{
    if (boot.StartsWith("\xEB\x58\x90-FVE-FS-"))
        return sPointers{{boot.U64(176), boot.U64(184), boot.U64(192)}, {boot.U64(200), boot.U64(208)}};
    if (boot.StartsWith("\xEB\x52\x90-FVE-FS-"))
        return sPointers{.metadata = {boot.U64(56) * boot.U16(11) * boot.U8(13)}};
    if (!boot.Sub(3).StartsWith("MSWIN4.1"))
        return std::nullopt;

    // In an ordinary FAT volume these bytes are boot code.
    const sPointers pointers{.metadata = {boot.U64(440), boot.U64(448), boot.U64(456)}};
    const bool areOffsets = std::ranges::all_of(pointers.metadata, [&](uint64_t offset) {
        return offset >= 4096 && offset % kBlockSize == 0 && offset / kBlockSize + 8 < itemBlocks;
    });
    return areOffsets ? std::optional(pointers) : std::nullopt;
}

struct sCopy {
    uint64_t offset;
    std::vector<uint8_t> block;
};

// The first of the copies that has its signature.
std::optional<sCopy> FindCopy(const sPartStart &start, std::span<const uint64_t> offsets,
                              std::string_view signature)
{
    for (const uint64_t offset : offsets) {
        if (offset == 0)
            continue;
        sCopy copy{offset, ReadItemBytes(start, offset, kBlockSize)};
        if (cByteView(copy.block).StartsWith(signature))
            return copy;
    }
    return std::nullopt;
}

// Takes the first entry off the list; empty when it does not fit there.
cByteView TakeEntry(cByteView &entries)
{
    const cByteView entry = entries.Sub(0, entries.U16(0));
    if (entry.Size() < 8 || entry.Size() < entries.U16(0))
        return {};
    entries = entries.Sub(entry.Size());
    return entry;
}

std::vector<uint8_t> ValueOf(cByteView entry) { return {entry.begin() + 8, entry.end()}; }

void ReadBitLockerKeyEntries(cByteView entries, cBitLockerInfo::sProtector &protector)
{
    for (cByteView entry = TakeEntry(entries); entry.U16(6) == 1; entry = TakeEntry(entries)) {
        if (entry.U16(4) == kKey || entry.U16(4) == kStretchKey)
            protector.keyData = ValueOf(entry);
        else if (entry.U16(4) == kEncryptedKey)
            protector.encryptedKey = ValueOf(entry);
    }
}

void ReadEntry(cByteView entry, cBitLockerInfo &info)
{
    const uint16_t type = entry.U16(2);
    if (type == kMasterKey && entry.Size() >= 36) {
        cBitLockerInfo::sProtector &protector = info.protectors.emplace_back();
        std::ranges::copy(entry.Sub(8, 16), protector.keyId.begin());
        protector.protection = entry.U16(34);
        ReadBitLockerKeyEntries(entry.Sub(36), protector);
    } else if (type == kVolumeKey) {
        info.volumeKey = ValueOf(entry);
    } else if (type == kDescription) {
        info.description = UpToZero(entry.Sub(8).WideText());
    } else if (type == kVolumeHeader && entry.Size() >= 24) { // older ones end before the unit size
        info.headerBlock = entry.U64(8) / kBlockSize;
        info.headerBlockCount =
            static_cast<uint32_t>((entry.U64(16) == 0 ? 8192 : entry.U64(16)) / kBlockSize);
        info.unitSize = std::has_single_bit(entry.U32(52)) ? std::max(entry.U32(52), kBlockSize) : kBlockSize;
    }
}

// The list has its count at 32 and its entries from 56. Nothing when it is there but cannot be read.
std::optional<std::vector<int64_t>> ReadEncryptOnWrite(const sPartStart &start, const sPointers &pointers)
{
    const std::optional<sCopy> copy = FindCopy(start, pointers.encryptOnWrite, {"FVE-EOW", 8});
    const uint64_t count = copy ? cByteView(copy->block).U32(32) : 0;
    std::vector<int64_t> entries;
    if (count == 0)
        return entries;
    const std::vector<uint8_t> list = ReadItemBytes(start, copy->offset + 56, 8 * count);
    if (list.empty())
        return std::nullopt;
    for (uint64_t i = 0; i < count; ++i)
        entries.push_back(static_cast<int64_t>(cByteView(list).U64(8 * i)));
    return entries;
}

bool ReadBitLockerMetadata(const sPartStart &start, const sPointers &pointers)
{
    const std::optional<sCopy> copy = FindCopy(start, pointers.metadata, kSignature);
    if (!copy)
        return false;
    const cByteView header = copy->block;
    const uint32_t size = header.U32(64), headerSize = header.U32(72);
    if (header.U32(68) != 1 || headerSize < 48 || headerSize > size || size > kMostMetadata)
        return false;

    auto info = std::make_unique<cBitLockerInfo>();
    const std::vector<uint8_t> bytes =
        ReadItemBytes(start, copy->offset + 64 + headerSize, size - headerSize);
    cByteView entries = bytes;
    for (cByteView entry = TakeEntry(entries); entry.U16(6) == 1 || entry.U16(2) == kMasterKey;
         entry = TakeEntry(entries))
        ReadEntry(entry, *info);
    if (info->protectors.empty() || info->volumeKey.empty())
        return false;

    std::optional<std::vector<int64_t>> list = ReadEncryptOnWrite(start, pointers);
    if (!list)
        return false;
    info->encryptOnWrite = std::move(*list);
    const bool tellsSize = header.U16(10) != 1; // Vista's block, of version 1, does not
    const uint64_t encrypted = tellsSize ? header.U64(16) / kBlockSize : 0;
    if (info->encryptOnWrite.empty() && encrypted != 0 && encrypted < start.item.record.GetBlockCount())
        info->encryptOnWrite = {-1, static_cast<int64_t>(encrypted)};
    start.item.record.SetExtension(std::move(info));
    return true;
}

} // namespace

bool DetectBitLockerVolume(const sPartStart &start)
{
    const std::optional<sPointers> pointers = ReadBootSector(start.blocks, start.item.record.GetBlockCount());
    return pointers && ReadBitLockerMetadata(start, *pointers);
}

} // namespace tessaro
