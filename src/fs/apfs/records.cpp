#include "fs/apfs/records.h"

#include "base/rounding.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/apple_streams.h"

#include <algorithm>

namespace tessaro::apfs {
namespace {

constexpr uint64_t kLow56 = (uint64_t{1} << 56) - 1;

uint32_t TimeAt(cByteView value, uint64_t at)
{
    return TimeFromUnix(static_cast<int64_t>(value.U64(at) / 1'000'000'000));
}

void ReadExtendedFields(cByteView heads, cByteView data, sInode &inode)
{
    constexpr uint16_t kName = 0x0204;
    constexpr uint16_t kDataStream = 0x2008;
    for (size_t at = 0; at < heads.Size(); at += 4) {
        const size_t size = heads.U16(at + 2);
        const size_t padded = RoundUp(size, 8);
        if (padded > data.Size())
            return;
        if (heads.U16(at) == kName)
            inode.name = UpToZero(data.Sub(0, size).Text());
        else if (heads.U16(at) == kDataStream && padded >= 40)
            inode.size = data.U64(0);
        data = data.Sub(padded);
    }
}

} // namespace

uint64_t NormaliseObjectId(uint64_t number)
{
    number &= kLow56;
    if (number > kNumberMask && (number >> 32 & 0xFF) == 0xFF)
        return number >> 40 << 32 | (number & 0xFFFFFFFF);
    return number & kNumberMask;
}

std::optional<sInode> sInode::From(const sRecord &record)
{
    constexpr size_t kWithoutFields = 92;
    constexpr uint64_t kCloneFlags = 0x410;
    const cByteView value = record.value;
    const size_t heads = size_t{4} * value.U16(92);
    if (!value.Has(96, heads + value.U16(94)) && value.Size() != kWithoutFields)
        return std::nullopt;
    sInode inode{.number = NumberOf(KeyOf(record)),
                 .parent = NormaliseObjectId(value.U64(0)),
                 .dataStream = NormaliseObjectId(value.U64(8)),
                 .created = TimeAt(value, 16),
                 .modified = TimeAt(value, 24),
                 .accessed = TimeAt(value, 40),
                 .changed = value.U64(32),
                 .links = value.U32(56),
                 .mode = value.U16(80),
                 .isCompressed = (value.U32(68) & kBsdCompressed) != 0,
                 .wasCloned = (value.U64(48) & kCloneFlags) != 0};
    ReadExtendedFields(value.Sub(96, heads), value.Sub(96 + heads, value.U16(94)), inode);
    return inode;
}

std::optional<sDirEntry> sDirEntry::From(const sRecord &record)
{
    const cByteView key = record.key;
    const bool isHashed = key.Size() == 12 + (key.U32(8) & 0x3FF);
    const bool isPlain = key.Size() == 10u + key.U16(8);
    const std::string_view name = UpToZero(key.Sub(isHashed ? 12 : 10).Text());
    if ((!isHashed && !isPlain) || name.empty() || (!record.value.IsEmpty() && record.value.Size() < 8))
        return std::nullopt;
    return sDirEntry{NormaliseObjectId(record.value.U64(0)), name};
}

std::optional<sAttribute> sAttribute::From(const sRecord &record)
{
    constexpr uint16_t kInDataStream = 0x1;
    constexpr uint16_t kEmbedded = 0x2;
    constexpr uint16_t kInternal = 0x4;
    const uint16_t flags = record.value.U16(0);
    const cByteView data = record.value.Sub(4);
    sAttribute attribute{std::string(UpToZero(record.key.Sub(10).Text())), (flags & kInternal) != 0};
    if (attribute.name.empty() || record.key.Size() != 10u + record.key.U16(8))
        return std::nullopt;

    if ((flags & kInDataStream) != 0 && data.Size() == 48) {
        attribute.dataStream = NormaliseObjectId(data.U64(0));
        attribute.size = data.U64(8);
    } else if ((flags & kEmbedded) != 0 && data.Size() == record.value.U16(2)) {
        attribute.data.assign(data.begin(), data.end());
        attribute.size = data.Size();
    } else {
        return std::nullopt;
    }
    return attribute;
}

std::string_view FindLinkTarget(const std::vector<sAttribute> &attributes)
{
    const auto found = std::ranges::find(attributes, "com.apple.fs.symlink", &sAttribute::name);
    return found == attributes.end() ? std::string_view() : UpToZero(cByteView(found->data).Text());
}

std::optional<uint64_t> ReadCompressedSize(cObjectHandle *decmpfs)
{
    std::array<uint8_t, kDecmpfsHeadSize> head;
    return decmpfs && decmpfs->ReadAt(0, head) == head.size() ? DecmpfsFileSize(head) : std::nullopt;
}

std::vector<sAttribute> cRecordSource::ReadAttributes(uint64_t number)
{
    std::vector<sAttribute> attributes;
    WalkObjectRecords(MakeKey(number, eRecord::Attribute), [&](const sRecord &record, uint64_t) {
        if (std::optional<sAttribute> attribute = sAttribute::From(record))
            attributes.push_back(std::move(*attribute));
        return true;
    });
    return attributes;
}

sDataStream cRecordSource::ReadDataStream(uint64_t number, uint64_t size, const sLayout &layout)
{
    constexpr size_t kExtentSize = 24;
    constexpr uint8_t kCryptoIdIsTweak = 0x1;
    sDataStream stream;
    bool isEncrypted = false;
    const auto add = [&](uint64_t offset, uint64_t length, cByteView extent) {
        const uint64_t block = extent.U64(8);
        const std::optional<uint64_t> position = layout.PositionOf(block);
        if (block == 0) {
            stream.runs.InsertRun(offset, kSparse, length);
        } else if (position && stream.runs.InsertRun(offset, static_cast<int64_t>(*position), length)) {
            const bool hasTweak = (extent.U8(7) & kCryptoIdIsTweak) != 0;
            const uint64_t tweak = (hasTweak ? extent.U64(16) : BlockInMember(block)) * layout.blockSize;
            stream.tweaks.InsertRun(offset, static_cast<int64_t>(tweak), length);
            isEncrypted |= hasTweak;
        }
    };
    WalkObjectRecords(MakeKey(number, eRecord::Extent), [&](const sRecord &record, uint64_t) {
        uint64_t offset = record.key.U64(8);
        for (size_t at = 0; record.key.Has(8, 8) && record.value.Has(at, kExtentSize); at += kExtentSize) {
            const uint64_t length = record.value.U64(at) & kLow56;
            add(offset, length, record.value.Sub(at));
            offset += length;
        }
        return true;
    });
    stream.runs.TruncateAt(size);
    stream.tweaks.TruncateAt(isEncrypted ? size : 0);
    return stream;
}

} // namespace tessaro::apfs
