// The table at the start of most disks: four partitions, one of which may hold a chain of more.
//
//   446  4 x 16   entries: flag, first CHS, type, last CHS, first sector u32, sectors u32
//   510  2        55 AA
//
// Each record of the chain is such a sector. Its first entry is a partition, counted from the record itself;
// its second one is the next record, counted from the start of the chain.

#include "storage/parsers/tables/mbr.h"

#include "storage/parsers/volumes/ldm.h"
#include "storage/partition_type.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

constexpr uint64_t kEntries = 4;
constexpr uint16_t kSignature = 0xAA55;

struct sMbrEntry {
    uint8_t status;
    uint8_t type;
    uint32_t start;
    uint32_t count;
};

cByteView EntryBytes(cByteView sector, uint64_t index) { return sector.Sub(446 + 16 * index, 16); }

sMbrEntry ReadEntry(cByteView sector, uint64_t index)
{
    const cByteView entry = EntryBytes(sector, index);
    return {entry.U8(0), entry.U8(4), entry.U32(8), entry.U32(12)};
}

bool HasGptBehind(const sPartStart &start)
{
    const cByteView second = start.blocks.Sub(kBlockSize);
    return second.StartsWith("EFI PART") || second.StartsWith("XFI PART");
}

bool RecogniseMbr(const sPartStart &start)
{
    const uint16_t signature = start.blocks.U16(510);
    if (signature != kSignature && signature != 0xBB55)
        return false;
    bool isInUse = false;
    for (uint64_t i = 0; i < kEntries; ++i) {
        const sMbrEntry entry = ReadEntry(start.blocks, i);
        const cByteView bytes = EntryBytes(start.blocks, i);
        if ((entry.status & 0x7F) != 0 ||
            (entry.count == 0 && std::ranges::any_of(bytes, [](uint8_t byte) { return byte != 0; })))
            return false;
        isInUse |= entry.count != 0;
    }
    return isInUse || !HasGptBehind(start); // which has only lost the entry that guards it
}

// The boot sector of a volume ends in 55 AA too, and now and then its code looks like a table. Answers the
// type of that volume, or -1.
int FindVolumeType(cByteView sector)
{
    const auto has = [sector](uint64_t at, std::string_view text) { return sector.Sub(at).StartsWith(text); };
    if (has(82, "TFAT32") || has(82, "FAT32"))
        return partition_type::kFat32;
    if (has(54, "FAT12"))
        return partition_type::kFat12;
    if (has(54, "FAT16") || has(82, "FAT16"))
        return partition_type::kFat16;
    return has(3, "NTFS    ") ? int{partition_type::kNtfs} : -1;
}

// A disc that also boots from a stick has a table in which the disc itself is marked as unused.
bool IsDisc(const sPartStart &start, const sMbrEntry &entry)
{
    constexpr uint64_t kDescriptor = 64;
    return entry.type == 0 && entry.status == 0x80 &&
           cByteView(start.ReadBlocks(entry.start + kDescriptor, 1)).Sub(1).StartsWith("CD001");
}

// How many blocks a sector of the table has. Some tables on disks with large sectors count in blocks all the
// same.
uint64_t FindScale(const sPartStart &start)
{
    const uint64_t scale = start.GetSectorBlocks();
    if (HasGptBehind(start))
        return 1;

    uint64_t end = 0;
    for (uint64_t i = 0; i < kEntries; ++i) {
        const sMbrEntry entry = ReadEntry(start.blocks, i);
        if (entry.type != 0)
            end = std::max(end, uint64_t{entry.start} + entry.count);
    }
    const uint64_t blocks = start.item.record.GetBlockCount();
    return end <= blocks && end * scale > blocks ? 1 : scale;
}

// Partitioning tools leave the code before the table as it is. So the sector may have been the boot sector of
// a volume once, and look like one, and be a table by now.
bool LeadsToVolumes(const sPartStart &start)
{
    if (HasGptBehind(start))
        return true;
    const uint64_t scale = FindScale(start);
    for (uint64_t i = 0; i < kEntries; ++i) {
        const sMbrEntry entry = ReadEntry(start.blocks, i);
        if (entry.type != 0 && entry.start != 0 &&
            IsVolumeAt(start.GetIO(), start.item.record.GetFirstBlock() + scale * entry.start,
                       scale * entry.count))
            return true;
    }
    return false;
}

// Reads the extended boot record from the first of these blocks that has its signature. Partitioning tools
// differ in where a link counts from, and in the size of its sectors.
bool ReadChainRecord(cBaseIO &io, std::initializer_list<uint64_t> places, uint8_t *sector, uint64_t &found)
{
    for (const uint64_t place : places) {
        if (io.ReadBlocksAt(static_cast<int64_t>(place), sector, 1) == 1 &&
            cByteView(sector, kBlockSize).U16(510) == kSignature) {
            found = place;
            return true;
        }
    }
    return false;
}

bool ParseChain(cPartTreeItem &extended, uint64_t tableBlock, uint64_t scale, uint32_t chainStart,
                cPartTreeBuilder &builder)
{
    cBaseIO &io = *builder.GetProbe(extended);
    std::set<uint64_t> seen;
    uint32_t link = 0;
    do {
        const uint64_t sector = uint64_t{chainStart} + link;
        uint8_t bytes[kBlockSize];
        uint64_t record = 0;
        if (!ReadChainRecord(io, {tableBlock + scale * sector, sector, tableBlock + sector}, bytes, record) ||
            !seen.insert(record).second)
            return false;

        const sMbrEntry partition = ReadEntry(bytes, 0);
        if (partition.count != 0) {
            cPartTreeItem *item = builder.AddChild(extended, record + scale * partition.start,
                                                   scale * partition.count, partition.type);
            if (!item)
                return false;
            if (partition.start != 0)
                item->record.SetExtension(std::make_unique<cSBRLegacyOffset>(partition.start));
            builder.BuildNestedContents(*item, false);
        }
        const sMbrEntry next = ReadEntry(bytes, 1);
        link = IsExtendedPartitionType(next.type) ? next.start : 0;
    } while (link != 0);
    return true;
}

bool ParseMbr(const sPartStart &start, cPartTreeBuilder &builder)
{
    if (const int volumeType = FindVolumeType(start.blocks); volumeType >= 0 && !LeadsToVolumes(start)) {
        start.item.record.SetType(static_cast<uint16_t>(volumeType));
        return true;
    }
    if (start.blocks.Sub(82).StartsWith("NxFS    "))
        return true;
    if (kLdmFormat.recognise(start))
        return builder.Parse(kLdmFormat, start);

    const uint64_t scale = FindScale(start);
    const uint64_t tableBlock = start.item.record.GetFirstBlock();
    bool isWhole = true;
    for (uint64_t i = 0; i < kEntries; ++i) {
        const sMbrEntry entry = ReadEntry(start.blocks, i);
        if (entry.count == 0 || (entry.type == 0 && !IsDisc(start, entry)))
            continue;
        // The protective entry cannot tell more than 2^32 sectors, and often tells less than there are.
        const uint64_t count = entry.type == partition_type::kProtective
                                   ? start.item.record.GetBlockCount() -
                                         std::min(start.item.record.GetBlockCount(), scale * entry.start)
                                   : scale * entry.count;
        cPartTreeItem *item =
            builder.AddChild(start.item, tableBlock + scale * entry.start, count, entry.type);
        if (!item)
            continue;
        if (!IsExtendedPartitionType(entry.type))
            builder.BuildNestedContents(*item, false);
        else if (!ParseChain(*item, tableBlock, scale, entry.start, builder))
            isWhole = false;
    }
    return isWhole;
}

} // namespace

constinit const sPartFormat kMbrFormat = {ePartParser::Mbr, RecogniseMbr, ParseMbr};

} // namespace tessaro
