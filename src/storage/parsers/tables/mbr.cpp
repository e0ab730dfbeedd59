// The table at the start of most disks: four partitions, one of which may hold a chain of more.
//
//   446  4 x 16   entries: flag, first CHS, type, last CHS, first sector u32, sectors u32
//   510  2        55 AA
//
// Each record of the chain is such a sector. Its partitions count from the record itself. An entry that has
// the type of an extended partition is the next record, counted from the start of the chain.

#include "storage/parsers/tables/mbr.h"

#include "storage/parsers/volumes/ldm.h"
#include "storage/parsers/volumes/lvm2.h"
#include "storage/partition_type.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

bool HasGptBehind(const sPartStart &start)
{
    const cByteView second = start.blocks.Sub(kBlockSize);
    return second.StartsWith("EFI PART") || second.StartsWith("XFI PART");
}

bool RecogniseMbr(const sPartStart &start)
{
    const uint16_t signature = start.blocks.U16(510);
    if (signature != kMbrSignature && signature != 0xBB55)
        return false;
    bool isInUse = false;
    for (const sMbrEntry &entry : ReadMbrEntries(start.blocks)) {
        if ((entry.status & 0x7F) != 0 || (entry.count == 0 && !entry.isZero))
            return false;
        isInUse |= entry.count != 0;
    }
    // A GPT may have lost the entry that guards it, and Windows offers to write an empty table onto a disk
    // that LVM has whole.
    return isInUse || !(HasGptBehind(start) || kLvm2Format.recognise(start));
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

// A disc that also boots from a stick has a table in which the disc itself is marked as unused. So may be an
// entry of a single sector, for firmware that wants one that boots.
bool IsDisc(const sPartStart &start, const sMbrEntry &entry)
{
    return entry.type == 0 && entry.status == 0x80 && entry.count > kDiscDescriptor &&
           cByteView(start.ReadBlocks(entry.start + kDiscDescriptor, 1)).Sub(1).StartsWith("CD001");
}

// Whether a volume, or a chain of partitions, begins where the entry says, with sectors of so many blocks.
bool LeadsToVolumes(const sPartStart &start, const sMbrEntry &entry, uint64_t scale)
{
    const uint64_t first = scale * entry.start;
    if (entry.type == 0 || first == 0)
        return false;
    if (IsExtendedPartitionType(entry.type))
        return cByteView(start.ReadBlocks(first)).U16(510) == kMbrSignature;
    return IsVolumeAt(start.GetIO(), start.item.record.GetFirstBlock() + first, scale * entry.count);
}

bool LeadsToVolumes(const sPartStart &start, uint64_t scale)
{
    return std::ranges::any_of(ReadMbrEntries(start.blocks),
                               [&](const sMbrEntry &entry) { return LeadsToVolumes(start, entry, scale); });
}

// How many blocks a sector of the table has. A disk may show other sectors than in the enclosure in which it
// was partitioned, and some tables count in blocks all the same. So it is the size with which the partitions
// fit the disk and lead to volumes.
uint64_t FindScale(const sPartStart &start)
{
    if (HasGptBehind(start))
        return 1;

    uint64_t end = 0;
    for (const sMbrEntry &entry : ReadMbrEntries(start.blocks))
        if (entry.type != 0)
            end = std::max(end, uint64_t{entry.start} + entry.count);
    const auto fits = [&](uint64_t scale) { return end * scale <= start.item.record.GetBlockCount(); };
    const uint64_t usual = start.GetSectorBlocks();
    if (LeadsToVolumes(start, usual))
        return usual;
    for (const uint64_t scale : {1, 8})
        if (scale != usual && fits(scale) && LeadsToVolumes(start, scale))
            return scale;
    return fits(1) && !fits(usual) ? 1 : usual;
}

// Reads the extended boot record from the first of these blocks that has its signature. Partitioning tools
// differ in where a link counts from, and in the size of its sectors.
bool ReadChainRecord(cBaseIO &io, std::initializer_list<uint64_t> places, uint8_t *sector, uint64_t &found)
{
    for (const uint64_t place : places) {
        if (io.ReadBlocksAt(static_cast<int64_t>(place), sector, 1) == 1 &&
            cByteView(sector, kBlockSize).U16(510) == kMbrSignature) {
            found = place;
            return true;
        }
    }
    return false;
}

constexpr size_t kMostRecords = 1024; // a made-up chain fills the disk, and no system takes so many

bool ParseChain(cPartTreeItem &extended, uint64_t tableBlock, uint64_t scale, uint32_t chainStart,
                cPartTreeBuilder &builder)
{
    cBaseIO &io = *builder.GetProbe(extended);
    const uint64_t end = extended.record.GetFirstBlock() + extended.record.GetBlockCount();
    std::set<uint64_t> records, partitions;
    uint32_t link = 0;
    do {
        const uint64_t sector = uint64_t{chainStart} + link;
        uint8_t bytes[kBlockSize];
        uint64_t record = 0;
        if (!ReadChainRecord(io, {tableBlock + scale * sector, sector, tableBlock + sector}, bytes, record) ||
            !records.insert(record).second || records.size() > kMostRecords)
            return false;

        const auto entries = ReadMbrEntries(bytes);
        const auto next = std::ranges::find_if(entries.begin() + 1, entries.end(), IsExtendedPartitionType,
                                               &sMbrEntry::type);
        link = next == entries.end() ? 0 : next->start;
        for (size_t i = 0; i < entries.size(); ++i) {
            const sMbrEntry &entry = entries[i];
            const uint64_t first = record + scale * entry.start;
            const uint64_t count = scale * entry.count;
            // Some tools leave anything behind the first two entries, also what other records tell.
            const bool isPartition =
                i == 0 || (entry.type != 0 && !IsExtendedPartitionType(entry.type) && first + count <= end);
            if (count == 0 || !isPartition || !partitions.insert(first).second)
                continue;
            cPartTreeItem *item = builder.AddChild(extended, first, count, entry.type);
            if (!item)
                return false;
            if (entry.start != 0)
                item->record.SetExtension(std::make_unique<cSBRLegacyOffset>(entry.start));
            builder.BuildNestedContents(*item, false);
        }
    } while (link != 0);
    return true;
}

// Beside the entry that guards a GPT, old machines may find some of its partitions a second time.
bool IsInGpt(const cPartTreeItem &disk, uint64_t firstBlock)
{
    return std::ranges::any_of(disk.GetChildren(), [firstBlock](const auto &item) {
        const auto *parser = item->record.template Find<cPartParser>();
        return parser && parser->id == ePartParser::Gpt && item->record.GetFirstBlock() <= firstBlock &&
               std::ranges::any_of(item->GetChildren(), [firstBlock](const auto &partition) {
                   return partition->record.GetFirstBlock() == firstBlock;
               });
    });
}

// The protective entry cannot tell more than 2^32 sectors, and often tells less than there are.
uint64_t CountBlocks(const sPartStart &start, const sMbrEntry &entry, uint64_t scale)
{
    const uint64_t diskBlocks = start.item.record.GetBlockCount();
    return entry.type == partition_type::kProtective ? diskBlocks - std::min(diskBlocks, scale * entry.start)
                                                     : scale * entry.count;
}

bool ParseMbr(const sPartStart &start, cPartTreeBuilder &builder)
{
    const uint64_t scale = FindScale(start);
    // Partitioning tools leave the code before the table as it is. So the sector may have been the boot
    // sector of a volume once, and look like one, and be a table by now.
    if (const int volumeType = FindVolumeType(start.blocks);
        volumeType >= 0 && !HasGptBehind(start) && !LeadsToVolumes(start, scale)) {
        start.item.record.SetType(static_cast<uint16_t>(volumeType));
        return true;
    }
    if (start.blocks.Sub(82).StartsWith("NxFS    "))
        return true;
    if (kLdmFormat.recognise(start))
        return builder.Parse(kLdmFormat, start);

    const uint64_t tableBlock = start.item.record.GetFirstBlock();
    auto entries = ReadMbrEntries(start.blocks);
    // The GPT is read first: the other entries may repeat its partitions.
    std::ranges::stable_partition(
        entries, [](const sMbrEntry &entry) { return entry.type == partition_type::kProtective; });

    bool isWhole = true;
    for (const sMbrEntry &entry : entries) {
        // Some tools guard the free space behind the partitions with a second such entry.
        if (entry.type == partition_type::kProtective && &entry != &entries.front())
            continue;
        if (entry.count == 0 || (entry.type == 0 && !IsDisc(start, entry)) ||
            IsInGpt(start.item, tableBlock + scale * entry.start))
            continue;
        cPartTreeItem *item = builder.AddChild(start.item, tableBlock + scale * entry.start,
                                               CountBlocks(start, entry, scale), entry.type);
        if (!item)
            continue;
        if (!IsExtendedPartitionType(entry.type)) {
            builder.BuildNestedContents(*item, false);
            continue;
        }
        isWhole &= ParseChain(*item, tableBlock, scale, entry.start, builder);
        builder.AddUnscannedVolumesInGaps({*item, {}, start.GetIO()}, item->record.GetFirstBlock());
    }
    if (!start.item.GetParent() && !start.item.GetChildren().empty())
        builder.AddUnscannedVolumesInGaps(start, tableBlock + 63);
    return isWhole;
}

} // namespace

std::array<sMbrEntry, 4> ReadMbrEntries(cByteView sector)
{
    std::array<sMbrEntry, 4> entries;
    for (uint64_t i = 0; i < entries.size(); ++i) {
        const cByteView entry = sector.Sub(446 + 16 * i, 16);
        entries[i] = {entry.U8(0), entry.U8(4), entry.U32(8), entry.U32(12),
                      std::ranges::count(entry, 0) == 16};
    }
    return entries;
}

constinit const sPartFormat kMbrFormat = {ePartParser::Mbr, RecogniseMbr, ParseMbr};

} // namespace tessaro
