// The Apple partition map. It is big-endian and counts in blocks of its own size.
//
//   block 0:       0  2    "ER"          2  u16  the size of a block
//   block 1 on:    0  2    "PM" or "TS"  4  u32  how many entries the map has
//                  8  u32  first block  12  u32  blocks
//                 16  32   name         48  32   type, as a text
//
// The first entry stands for the map itself. The entries cover the whole disk, its free space included, so
// the place of one that cannot be read is where the others leave a gap.

#include "storage/parsers/tables/apple_map.h"

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/letter_case.h"
#include "storage/parsers/bounds.h"
#include "storage/parsers/raid/apple_raid.h"
#include "storage/partition_type.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <vector>

namespace tessaro {
namespace {

constexpr uint32_t kMostEntries = 4096;
constexpr uint16_t kMapType = 288;

constexpr std::pair<std::string_view, uint16_t> kTypes[] = {
    {"Apple_partition_map", kMapType},
    {"Apple_Driver", 289},
    {"Apple_Driver43", 290},
    {"Apple_MFS", 291},
    {"Apple_HFS", 292},
    {"Apple_Unix_SVR2", 293},
    {"Apple_PRODOS", 294},
    {"Apple_Free", 295},
    {"Apple_Scratch", 296},
    {"Apple_HFSX", 297},
    {"Apple_UFS", partition_type::kUfs},
    {"Linux", 131},
};

bool IsEntry(cByteView entry) { return entry.StartsWith("PM") || entry.StartsWith("TS"); }

uint16_t AppleTypeCode(cByteView entry)
{
    const std::string_view text = UpToZero(entry.Sub(48, 32).Text());
    for (const auto &[name, type] : kTypes)
        if (CompareTextNoCase(text, name) == 0)
            return type;
    return partition_type::kUnknown;
}

struct sAppleMap {
    uint64_t scale; // our blocks in one of the map
    uint32_t entryCount;
};

std::optional<sAppleMap> FindMap(const sPartStart &start)
{
    const uint16_t blockSize = start.blocks.U16Be(2);
    if (!start.blocks.StartsWith("ER") || blockSize == 0 || blockSize % kBlockSize != 0)
        return std::nullopt;
    const uint64_t scale = blockSize / kBlockSize;
    const std::vector<uint8_t> first = start.ReadBlocks(scale);
    // Each entry tells how many there are, so the first may be lost.
    const std::vector<uint8_t> entry = first.empty() ? start.ReadBlocks(2 * scale) : first;
    if (!IsEntry(entry) || (!first.empty() && AppleTypeCode(first) != kMapType))
        return std::nullopt;
    return sAppleMap{scale, cByteView(entry).U32Be(4)};
}

bool AppleMapRecognise(const sPartStart &start) { return FindMap(start).has_value(); }

void AddPartition(const sPartStart &start, cByteView entry, uint64_t scale, cPartTreeBuilder &builder)
{
    const uint16_t type = AppleTypeCode(entry);
    cPartTreeItem *item =
        builder.AddChild(start.item, start.item.record.GetFirstBlock() + scale * entry.U32Be(8),
                         scale * entry.U32Be(12), type);
    if (!item)
        return;
    if (const auto name = MultiByteToWideText(entry.Sub(16, 32).Text(), kUserCodePage); !name.empty())
        item->record.SetTypeName(FormatWideText(u"%s (%s)", name, GetPartitionTypeName(type)));
    // The record of a RAID member stands at its end, so its first blocks need not be read.
    if (const sPartStart member{*item, {}, start.GetIO()}; kAppleRaidFormat.recognise(member))
        builder.Parse(kAppleRaidFormat, member);
}

bool ParseAppleMap(const sPartStart &start, cPartTreeBuilder &builder)
{
    const auto map = FindMap(start);
    if (!map || map->entryCount == 0 || map->entryCount > kMostEntries ||
        map->entryCount * map->scale >= start.item.record.GetBlockCount())
        return false;
    constexpr uint64_t kUsualMap = 64; // blocks of the map, the first of the disk included
    bool isWhole = true;
    for (uint64_t index = 2; index <= map->entryCount; ++index) {
        const std::vector<uint8_t> bytes = start.ReadBlocks(index * map->scale);
        const cByteView entry = bytes;
        isWhole &= !bytes.empty();
        if (bytes.empty()) // it cannot be read, and those behind it can
            continue;
        if (!IsEntry(entry))
            break;
        AddPartition(start, entry, map->scale, builder);
    }
    if (!isWhole)
        builder.AddVolumesInGaps(start, start.item.record.GetFirstBlock() +
                                            std::max<uint64_t>(kUsualMap, map->entryCount + 1) * map->scale);
    // A disc for Macs and others has a file system that the map does not list.
    if (const auto disc = FindDiscAround(start.GetIO(), start.item.record.GetFirstBlock() + kDiscDescriptor))
        builder.AddChild(start.item, disc->firstSector, disc->sectorCount, partition_type::kIso9660);
    return true;
}

} // namespace

constinit const sPartFormat kAppleMapFormat = {ePartParser::Apple, AppleMapRecognise, ParseAppleMap};

} // namespace tessaro
