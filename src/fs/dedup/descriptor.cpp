// Reparse data of version 2 has its fields at fixed places. The others are a chain of records:
//
//   "FeRp"  136 bytes          96 GUID of the store, 120 u64 size of the file
//   "DdRp"  size u32 at 8      44 key, 56 container, 60 place of the stream map; further ones from 116 on
//   "RbRp"  size u32 at 8      of no use here
//
// A further chunk of the stream map takes 64 bytes in both: u32 key, u32 container, u32 place, and at 48, in
// version 2, the u64 size of the file up to its end.

#include "fs/dedup/descriptor.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kLocationSize = 12;
constexpr size_t kEntrySize = 64;

class cDescriptorWriter {
public:
    explicit cDescriptorWriter(uint8_t version)
    {
        const uint32_t head[] = {kDedupReparseTag, 124, version, 0, 0, 0, 0x10000};
        Copy(0, {reinterpret_cast<const uint8_t *>(head), sizeof(head)});
    }

    void Copy(size_t at, cByteView field) { std::ranges::copy(field, descriptor.bytes.data() + at); }

    void SetFurtherLocations(cByteView entries, size_t count)
    {
        descriptor.bytes.resize(sDedupDescriptor::kFixedSize + count * kLocationSize);
        for (size_t i = 0; i < count; ++i) {
            const cByteView entry = entries.Sub(i * kEntrySize);
            const size_t at = sDedupDescriptor::kFixedSize + i * kLocationSize;
            Copy(at, entry.Sub(4, 4));
            Copy(at + 4, entry.Sub(0, 4));
            Copy(at + 8, entry.Sub(8, 4));
        }
    }

    sDedupDescriptor descriptor{std::vector<uint8_t>(sDedupDescriptor::kFixedSize)};
};

bool ParseVersion2(cByteView data, cDescriptorWriter &out)
{
    constexpr size_t kShortest = 248;
    constexpr size_t kPadded = 4344;
    if (data.Size() < kShortest)
        return false;
    if (data.Size() == kPadded && std::ranges::count(data.Sub(kShortest, 32), 0) == 32)
        data = data.Sub(0, kShortest);
    const size_t further = (data.Size() - kShortest) / kEntrySize;
    out.Copy(16, data.Sub(192 + further * kEntrySize, 8));
    out.Copy(32, data.Sub(112, 16));
    out.Copy(56, data.Sub(128, 8));
    out.Copy(64, data.Sub(144, 12));
    out.Copy(76, data.Sub(140, 4));
    out.SetFurtherLocations(data.Sub(208), further);
    return true;
}

bool ParseRecords(cByteView data, cDescriptorWriter &out)
{
    bool hasFile = false;
    bool hasStreamMap = false;
    while (!hasFile || !hasStreamMap) {
        const size_t size = data.StartsWith("FeRp") ? 136 : data.U32(8);
        if (size > data.Size())
            return false;
        if (data.StartsWith("FeRp")) {
            out.Copy(16, data.Sub(120, 8));
            out.Copy(32, data.Sub(96, 16));
            out.Copy(56, data.Sub(112, 8));
            hasFile = true;
        } else if (data.StartsWith("DdRp") && size >= 64) {
            out.Copy(64, data.Sub(44, 4));
            out.Copy(68, data.Sub(56, 8));
            out.Copy(76, data.Sub(52, 4));
            const cByteView further = data.Sub(0, size).Sub(116);
            out.SetFurtherLocations(further, further.Size() / kEntrySize);
            hasStreamMap = true;
        } else if (!data.StartsWith("RbRp") || size < 12) {
            return false;
        }
        data = data.Sub(size);
    }
    return true;
}

} // namespace

std::vector<sChunkLocation> sDedupDescriptor::GetLocations() const
{
    const cByteView all(bytes);
    std::vector<sChunkLocation> locations{{all.U32(68), all.U32(64), all.U32(72)}};
    for (size_t at = kFixedSize; all.Has(at, kLocationSize); at += kLocationSize)
        locations.push_back({all.U32(at), all.U32(at + 4), all.U32(at + 8)});
    return locations;
}

std::optional<sDedupDescriptor> ParseDedupReparsePoint(cByteView records, uint8_t version)
{
    cDescriptorWriter out(version);
    if (version == 2 ? !ParseVersion2(records, out) : !ParseRecords(records, out))
        return std::nullopt;
    return std::move(out.descriptor);
}

std::optional<sDedupDescriptor> ParseNtfsDedupReparsePoint(cByteView value)
{
    const size_t length = value.U16(4);
    if (length < 8 || !value.Has(8, length))
        return std::nullopt;
    if (length == 124 || length == 4220)
        return sDedupDescriptor{{value.begin(), value.begin() + sDedupDescriptor::kFixedSize}};
    return ParseDedupReparsePoint(value.Sub(12, length - 8), value.U8(8));
}

} // namespace tessaro
