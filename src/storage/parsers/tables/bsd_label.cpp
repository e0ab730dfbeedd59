// The BSD disk label, in the second block or at byte 64 of the first.
//
//     0  u32  57 45 56 82, and again at 132
//   138  u16  slices, at most 22; there are always eight entries
//   144  u32  of a label at byte 64: the bytes of a reserved area
//   148  16 for each slice: sectors u32, first sector u32, 4 bytes, kind u8
//
// Slices count from the start of the disk. The third stands for all of the disk or of the partition with the
// label. FreeBSD has counted from that partition since version 10, so there the third begins at 0.

#include "storage/parsers/tables/bsd_label.h"

#include "storage/partition_type.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

constexpr uint64_t kWholeSlice = 2;

struct sSlice {
    uint64_t first;
    uint64_t count;
    uint8_t kind;
};

// Some systems count the slices of a label at byte 64 from behind a reserved area. Others, parted among them,
// count from the start of the disk and write the same number there. Theirs are known by a volume that begins
// where the label says, by a slice that would be moved off the disk, or by one that begins at a whole MiB.
void MoveBehindReservedArea(std::vector<sSlice> &slices, uint64_t reserved, cBaseIO &io)
{
    const auto diskBlocks = static_cast<uint64_t>(io.GetBlockCount());
    const auto isInPlace = [&](const sSlice &slice) {
        constexpr uint64_t kMebibyte = 2048;
        const uint64_t end = slice.first + slice.count;
        return (end <= diskBlocks && end + reserved > diskBlocks) || RecogniseVolume(io, slice.first) ||
               (slice.first != 0 && slice.first % kMebibyte == 0 &&
                !RecogniseVolume(io, slice.first + reserved));
    };
    if (reserved != 0 && std::ranges::none_of(slices, isInPlace))
        for (sSlice &slice : slices)
            slice.first += reserved;
}

// Nothing when there is no label.
std::optional<std::vector<sSlice>> ReadSlices(const sPartStart &start)
{
    constexpr uint32_t kMagic = 0x82564557;
    const uint64_t scale = start.GetSectorBlocks();
    for (const uint64_t at : {512, 64}) {
        const cByteView label = start.blocks.Sub(at);
        if (label.U32(0) != kMagic || label.U32(132) != kMagic)
            continue;
        const auto entry = [label](uint64_t index) { return label.Sub(148 + 16 * index, 16); };
        const sPartRecord &record = start.item.record;
        const bool isRelative =
            record.GetType() == partition_type::kFreeBsd && entry(kWholeSlice).U32(4) == 0;
        const uint64_t origin = isRelative ? record.GetFirstBlock() : 0;
        std::vector<sSlice> slices;
        for (uint64_t i = 0; i < std::clamp<uint64_t>(label.U16(138), 8, 22); ++i)
            if (const cByteView slice = entry(i); i != kWholeSlice && slice.U8(12) != 0)
                slices.push_back({origin + scale * slice.U32(4), scale * slice.U32(0), slice.U8(12)});
        if (at == 64)
            MoveBehindReservedArea(slices, label.U32(144) / kBlockSize, start.GetIO());
        return slices;
    }
    return std::nullopt;
}

// OpenBSD and NetBSD also list the disk's other partitions, which the table around this one has told.
bool IsInside(const sPartStart &start, const sSlice &slice)
{
    const sPartRecord &record = start.item.record;
    return slice.first >= record.GetFirstBlock() &&
           slice.first - record.GetFirstBlock() < record.GetBlockCount();
}

// Many file systems leave the second block as they find it. A label whose slices all begin outside its
// partition is left over from another disk, and would hide the file system that is there now.
bool BsdLabelRecognise(const sPartStart &start)
{
    const auto slices = ReadSlices(start);
    return slices && (slices->empty() || std::ranges::any_of(*slices, [&](const sSlice &slice) {
                          return IsInside(start, slice);
                      }));
}

bool ParseBsdLabel(const sPartStart &start, cPartTreeBuilder &builder)
{
    const auto slices = ReadSlices(start);
    if (!slices)
        return false;
    for (const sSlice &slice : *slices)
        if (IsInside(start, slice))
            builder.AddChild(start.item, slice.first, slice.count,
                             static_cast<uint16_t>(partition_type::kSlice + slice.kind));
    return true;
}

} // namespace

constinit const sPartFormat kBsdLabelFormat = {ePartParser::Bsd, BsdLabelRecognise, ParseBsdLabel};

} // namespace tessaro
