// The area is a log of blocks, so of most things the last one holds. Each has its type (u16) at 10, its own
// number (u64) at 32 and its size (u32) at 48.
//
//   0010  a physical volume     64 u16 its key; 16 bytes at 376 and at 248
//   0019  encryption context    104 u32 length, 108 u32 length when inflated,
//                               112 u32 offset, 116 u32 bytes in this block
//   0024  more of that          72 u32 bytes in this block, from 80
//   001A  the logical volume    128 u32 offset, 132 u32 length of its property list
//   0304  segments              16 u64 table, 64 count; from 80, 40 bytes each:
//                                 0 logical block, 8 length (48 bits), 14 u16 flags, 24 place
//   0305  segments              like 0304; they count only in an area that has no others
//   0404  segments, also 0405   table and count as in 0304; from 72, 48 bytes each:
//                                 0 place, 8 length, 16 type, 40 logical block

#include "storage/parsers/encrypted/core_storage_metadata.h"

#include "base/codecs/decompress.h"
#include "base/text/numbers.h"
#include "base/text/text_decoders.h"
#include "storage/parsers/bounds.h"

namespace tessaro {
namespace {

using cSegments = cAppleCoreStorageInfo::cSegments;
using sSegment = cAppleCoreStorageInfo::sSegment;

// A damaged descriptor may make the whole disk the area.
constexpr uint64_t kMostUnits = (1 << 30) / kCoreStorageUnit;
constexpr size_t kMostSegments = 1 << 20;

constexpr std::string_view kBlanks = " \t\r\n";

// Takes what precedes the character off the text, and the character too.
std::string_view TakeUpTo(std::string_view &text, char end)
{
    const std::string_view taken = text.substr(0, text.find(end));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

void SkipBlanks(std::string_view &text)
{
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
}

// The next value of the key; the list is left behind it.
std::optional<std::string_view> TakePlistValue(std::string_view &list, std::string_view key,
                                               std::string_view element)
{
    for (size_t at = list.find(key); at != list.npos; at = list.find(key)) {
        list.remove_prefix(at);
        TakeUpTo(list, '>'); // </key>
        SkipBlanks(list);
        if (!list.starts_with(element))
            continue;
        TakeUpTo(list, '>');
        SkipBlanks(list);
        return TakeUpTo(list, '<');
    }
    return std::nullopt;
}

// All the data of the key that is so long at least.
std::vector<std::vector<uint8_t>> DecodeAllData(std::string_view list, std::string_view key, size_t leastSize)
{
    std::vector<std::vector<uint8_t>> all;
    while (const std::optional<std::string_view> value = TakePlistValue(list, key, "<data")) {
        std::string text(*value);
        std::erase_if(text, [](char c) { return kBlanks.find(c) != kBlanks.npos; });
        if (std::vector<uint8_t> data = DecodeBase64(text); data.size() >= leastSize)
            all.push_back(std::move(data));
    }
    return all;
}

sSegment SegmentAt(uint64_t place, uint64_t length, int kind)
{
    return {place & kLow48Bits, length, static_cast<uint16_t>(place >> 48), kind};
}

// Of an entry in a table 0404 or 0405; nothing for one that is no segment.
std::optional<int> KindOfEntry(uint64_t entryType, uint16_t blockType)
{
    switch (entryType) {
    case 9:
    case 11:
    case 15:
        return blockType == 0x0405 ? 1 : 0;
    case 10:
    case 17:
        return 2;
    case 13:
    case 14:
    case 16:
        return 0;
    default:
        return std::nullopt;
    }
}

// A segment that begins inside another one only continues it.
void MergeSegment(cSegments &segments, uint64_t first, sSegment segment)
{
    if (const auto behind = segments.upper_bound(first); behind != segments.begin()) {
        const auto &[otherFirst, other] = *std::prev(behind);
        if (first < otherFirst + other.length) {
            const uint64_t covered = otherFirst + other.length - first;
            if (segment.length <= covered)
                return;
            first += covered;
            segment.physicalStart += covered;
            segment.length -= covered;
        }
    }
    segments.emplace(first, segment);
}

class cAreaReader {
public:
    cAreaReader(cBaseIO &area, uint64_t physicalSize) : area_(area), physicalSize_(physicalSize) {}

    std::unique_ptr<cAppleCoreStorageInfo> Read();

private:
    using cEntries = std::map<std::pair<uint64_t, uint64_t>, sSegment>; // by table and logical block

    bool LoadNext();
    uint16_t GetType() const;
    cByteView GetText(uint64_t fieldsAt) const;

    void ReadBlock();
    void ReadPhysicalVolume();
    void ReadContext();
    void ReadLogicalVolume();
    void ReadPlainSegments();
    void ReadTypedSegments();
    void AddSegment(uint64_t logicalBlock, sSegment segment);

    cBaseIO &area_;
    uint64_t physicalSize_;
    std::array<uint8_t, kCoreStorageUnit> bytes_ = {};
    const cByteView block_ = bytes_;
    uint64_t next_ = 0;
    cEntries entries_;
    cEntries spareEntries_; // of the blocks 0305
    cAppleCoreStorageInfo info_;
};

std::unique_ptr<cAppleCoreStorageInfo> cAreaReader::Read()
{
    info_.size = physicalSize_;
    while (LoadNext())
        ReadBlock();
    if (next_ == 0)
        return nullptr;
    for (const auto &[key, segment] : entries_.empty() ? spareEntries_ : entries_)
        MergeSegment(info_.segments, key.second, segment);
    return std::make_unique<cAppleCoreStorageInfo>(std::move(info_));
}

bool cAreaReader::LoadNext()
{
    constexpr uint32_t kBlocks = kCoreStorageUnit / kBlockSize;
    if (next_ >= kMostUnits ||
        area_.ReadBlocksAt(static_cast<int64_t>(next_ * kBlocks), bytes_.data(), kBlocks) != kBlocks)
        return false;
    ++next_;
    return true;
}

// 0 for a block that was never written: it decrypts to noise.
uint16_t cAreaReader::GetType() const
{
    return block_.U64(32) == next_ - 1 && block_.U32(48) == kCoreStorageUnit ? block_.U16(10) : uint16_t{0};
}

// What an offset and a length name; empty unless it lies in the block.
cByteView cAreaReader::GetText(uint64_t fieldsAt) const
{
    const uint32_t at = block_.U32(fieldsAt), length = block_.U32(fieldsAt + 4);
    return length < kCoreStorageUnit && block_.Has(at, length) ? block_.Sub(at, length) : cByteView();
}

void cAreaReader::ReadBlock()
{
    switch (GetType()) {
    case 0x0010:
        return ReadPhysicalVolume();
    case 0x0019:
        return ReadContext();
    case 0x001A:
        return ReadLogicalVolume();
    case 0x0304:
    case 0x0305:
        return ReadPlainSegments();
    case 0x0404:
    case 0x0405:
        return ReadTypedSegments();
    }
}

void cAreaReader::ReadPhysicalVolume()
{
    std::array<uint8_t, 32> &entry = info_.physicalVolumes[block_.U16(64)];
    std::ranges::copy(block_.Sub(376, 16), &entry[0]);
    std::ranges::copy(block_.Sub(248, 16), &entry[16]);
}

void cAreaReader::ReadContext()
{
    const uint32_t length = block_.U32(104), inflatedLength = block_.U32(108);
    std::string list(GetText(112).Text());
    if (block_.StartsWith("LVFwiped") || list.empty() || std::max(length, inflatedLength) > kMostTableBytes)
        return;
    while (list.size() < length) {
        if (!LoadNext())
            return;
        if (GetType() != 0x0024 || !block_.Has(80, block_.U32(72))) {
            --next_; // it may be something else
            return;
        }
        list += block_.Sub(80, block_.U32(72)).Text();
    }

    if (list.size() > 8 && !list.starts_with("<dic")) {
        std::vector<uint8_t> inflated;
        cZDecompress().Decompress(list, inflated, inflatedLength);
        if (inflated.empty())
            return;
        list = cByteView(inflated).Text();
    }
    info_.keys = ParseCoreStorageKeyStructs(list);
}

void cAreaReader::ReadLogicalVolume()
{
    const std::string_view list = GetText(128).Text();
    if (const auto family = FindPlistValue(list, "com.apple.corestorage.lv.familyUUID", "<string"))
        info_.familyId = ParseGuidText(*family).value_or(info_.familyId);
    if (const auto name = FindPlistValue(list, "com.apple.corestorage.lv.name", "<string"))
        info_.name = *name;
    if (const auto text = FindPlistValue(list, "com.apple.corestorage.lv.size", "<integer")) {
        if (const uint64_t size = ParseUnsigned(*text).value_or(0); size > 4096 && size <= physicalSize_)
            info_.size = size;
    }
}

void cAreaReader::ReadPlainSegments()
{
    const uint64_t count = block_.U64(64) & (UINT64_MAX >> 8);
    if (count > 203)
        return;
    for (uint64_t i = 0; i < count; ++i) {
        const cByteView entry = block_.Sub(80 + 40 * i, 40);
        AddSegment(entry.U64(0),
                   SegmentAt(entry.U64(24), entry.U64(8) & kLow48Bits, entry.U16(14) == 0x40 ? 1 : 0));
    }
}

void cAreaReader::ReadTypedSegments()
{
    const uint64_t count = block_.U64(64);
    if (count > 169)
        return;
    for (uint64_t i = 0; i < count; ++i) {
        const cByteView entry = block_.Sub(72 + 48 * i, 48);
        if (const std::optional<int> kind = KindOfEntry(entry.U64(16), GetType()))
            AddSegment(entry.U64(40), SegmentAt(entry.U64(0), entry.U64(8), *kind));
    }
}

void cAreaReader::AddSegment(uint64_t logicalBlock, sSegment segment)
{
    cEntries &entries = GetType() == 0x0305 ? spareEntries_ : entries_;
    if (logicalBlock <= kLow48Bits && segment.length <= kLow48Bits && entries.size() < kMostSegments)
        entries.insert_or_assign({block_.U64(16), logicalBlock}, segment);
}

} // namespace

std::unique_ptr<cAppleCoreStorageInfo> ReadCoreStorageMetadata(cBaseIO &area, uint64_t physicalSize)
{
    return cAreaReader(area, physicalSize).Read();
}

sCoreStorageKeys ParseCoreStorageKeyStructs(std::string_view list)
{
    sCoreStorageKeys keys;
    for (const cByteView data : DecodeAllData(list, "PassphraseWrappedKEKStruct", 172))
        keys.passphrases.push_back({BytesAt<16>(data, 8), BytesAt<24>(data, 32), data.U32(168)});
    for (const cByteView data : DecodeAllData(list, "KEKWrappedVolumeKeyStruct", 32))
        keys.volumeKeys.push_back(BytesAt<24>(data, 8));
    return keys;
}

std::optional<std::string_view> FindPlistValue(std::string_view list, std::string_view key,
                                               std::string_view element)
{
    return TakePlistValue(list, key, element);
}

} // namespace tessaro
