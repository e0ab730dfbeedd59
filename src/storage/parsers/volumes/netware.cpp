// The two ways in which NetWare divides its partition.
//
// The traditional one has a hot-fix area and then a data area. Each keeps a header in its sectors 32, 64, 96
// and 128:
//
//   hot fix:    0  8   "HOTFIX00"            24  u32     the sector of the data area
//   volumes:    0  16  "NetWare Volumes"     16  u32     entries      32  8 x 60  the entries
//   entry:     21  u8   segments of the volume
//              24  u32  first sector (of the data area)  28  u32  sectors   32  u32  blocks
//              40  u32  block of the allocation table    48  u32  block of the directory
//
// NSS has a chain of sub-partitions, each with a header and, 32 sectors on, its contents:
//
//     1  12  "Nw_PaRtItIoN"   16  i8  type   20  u32  sectors, the header's included; 0 is all that is left

#include "storage/parsers/volumes/netware.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

// The first copy of the header that has the signature. Empty when none has, or an earlier one is unreadable.
std::vector<uint8_t> FindHeader(const sPartStart &start, uint64_t area, std::string_view signature)
{
    for (const uint64_t sector : {32, 64, 96, 128}) {
        std::vector<uint8_t> header = start.ReadBlocks(area + sector);
        if (header.empty() || cByteView(header).StartsWith(signature))
            return header;
    }
    return {};
}

struct sVolumeTable {
    uint64_t dataArea;
    std::vector<uint8_t> bytes;
};

std::optional<sVolumeTable> FindVolumeTable(const sPartStart &start)
{
    const std::vector<uint8_t> hotFix = FindHeader(start, 0, "HOTFIX00");
    if (hotFix.empty())
        return std::nullopt;
    const uint64_t dataArea = cByteView(hotFix).U32(24);
    std::vector<uint8_t> table = FindHeader(start, dataArea, std::string_view("NetWare Volumes\0", 16));
    if (table.empty())
        return std::nullopt;
    return sVolumeTable{dataArea, std::move(table)};
}

bool IsNetWarePartition(const sPartStart &start) { return FindVolumeTable(start).has_value(); }

bool ParseNetWare(const sPartStart &start, cPartTreeBuilder &builder)
{
    constexpr uint16_t kNwfs = 0x6200;
    const auto table = FindVolumeTable(start);
    if (!table)
        return false;
    const cByteView bytes = table->bytes;
    for (uint64_t i = 0; i < std::min(bytes.U32(16), 8u); ++i) {
        const cByteView entry = bytes.Sub(32 + 60 * i, 60);
        const uint64_t first = start.item.record.GetFirstBlock() + table->dataArea + entry.U32(24);
        cPartTreeItem *item = builder.AddChild(start.item, first, entry.U32(28), kNwfs);
        // The blocks are those of the whole volume, so one segment of several tells no block size.
        if (!item || entry.U8(21) > 1)
            continue;
        auto segment = std::make_unique<cNWPartData>();
        segment->allocationTableBlock = entry.U32(40);
        segment->sectorsPerBlock = entry.U32(32) != 0 ? entry.U32(28) / entry.U32(32) : 0;
        segment->directoryBlock = entry.U32(48);
        item->record.SetExtension(std::move(segment));
    }
    return true;
}

bool IsNssHeader(cByteView sector) { return sector.Sub(1).StartsWith("Nw_PaRtItIoN"); }

bool IsNSSPartition(const sPartStart &start) { return IsNssHeader(start.blocks); }

bool ParseNss(const sPartStart &start, cPartTreeBuilder &builder)
{
    constexpr uint64_t kHeaderSectors = 32;
    constexpr int kMostHeaders = 65536;
    const uint64_t end = start.item.record.GetBlockCount();
    uint64_t at = 0;
    for (int i = 0; i < kMostHeaders && at < end; ++i) {
        const std::vector<uint8_t> bytes = start.ReadBlocks(at);
        const cByteView header = bytes;
        if (!IsNssHeader(header))
            return false;
        const uint64_t size = header.U32(20) != 0 ? header.U32(20) : end - at;
        if (size > kHeaderSectors)
            builder.AddChild(start.item, start.item.record.GetFirstBlock() + at + kHeaderSectors,
                             size - kHeaderSectors,
                             static_cast<uint16_t>(static_cast<int8_t>(header.U8(16))));
        at += size;
    }
    return at >= end;
}

} // namespace

constinit const sPartFormat kNetWareFormat = {ePartParser::NetWare, IsNetWarePartition, ParseNetWare};
constinit const sPartFormat kNssFormat = {ePartParser::Nss, IsNSSPartition, ParseNss};

} // namespace tessaro
