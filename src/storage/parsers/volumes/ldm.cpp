// Windows' dynamic disks, which keep a database in place of a partition table. All is big-endian.
//
//   PRIVHEAD, in block 6, the last but 191 and the last one (MBR), or in these two of the configuration's
//   own partition (GPT), which is the first or stands behind the system partition:
//     0x030  64   the disk's GUID, as a text, and  0x0B0  64  that of its group
//     0x11B  u64  the block from which partitions count
//     0x12B  u64  the first block of the configuration, and  0x133  u64  its blocks
//   TOCBLOCK, in blocks 1 and 2 of the configuration, and in the last but 2 and the last but 1:
//     0x24 "config", 0x46 "log"; 10 bytes behind each name  u64  first block, u64  blocks
//   VMDB, in block 17 of the configuration, where the slots of the database count from:
//     4  u32  slots   8  u32  the size of one   12  u32  the offset of the first in use
//     0x75  u64  the last transaction that was committed   0x7D  u64  the last that was begun
//
// Each partition of this disk becomes an item. One that is only a part of its volume says so, and the
// assembly joins it with those of the other disks.

#include "storage/parsers/volumes/ldm.h"

#include "base/text/format.h"
#include "storage/parsers/bounds.h"
#include "storage/parsers/tables/mbr.h"
#include "storage/partition_type.h"
#include "storage/raid/soft_raid_info.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

constexpr uint64_t kDatabaseBlock = 17;

bool Fits(uint64_t first, uint64_t count, uint64_t room) { return first <= room && count <= room - first; }

bool ReadContents(const sPartStart &start, sLdmHeader &header)
{
    if (!Fits(header.configStart, header.configBlocks, start.item.record.GetBlockCount()))
        return false;
    for (const uint64_t block :
         {uint64_t{2}, uint64_t{1}, header.configBlocks - 3, header.configBlocks - 2}) {
        const std::vector<uint8_t> bytes = start.ReadBlocks(header.configStart + block);
        const cByteView contents = bytes;
        const auto hasArea = [&](uint64_t at, std::string_view name) {
            return contents.Sub(at).StartsWith(name) &&
                   Fits(contents.U64Be(at + 10), contents.U64Be(at + 18), header.configBlocks);
        };
        header.databaseEnd = contents.U64Be(0x2E) + contents.U64Be(0x36);
        if (contents.StartsWith("TOCBLOCK") && hasArea(0x24, "config") && hasArea(0x46, "log"))
            return true;
    }
    return false;
}

// Whether the disk has an MBR with a partition of a type that fits.
bool HasInMbr(cByteView blocks, bool (*fits)(uint8_t type))
{
    return blocks.U16(510) == kMbrSignature &&
           std::ranges::any_of(ReadMbrEntries(blocks), fits, &sMbrEntry::type);
}

// The last block of the configuration's partition in a GPT; 0 when there is none.
uint64_t FindEndInGpt(cByteView blocks)
{
    constexpr std::string_view kConfigurationInGpt =
        "\xAA\xC8\x08\x58\x8F\x7E\xE0\x42\x85\xD2\xE1\xE9\x04\x34\xCF\xB3";
    if (blocks.Sub(kBlockSize).StartsWith("EFI PART"))
        for (uint64_t entry = 2 * kBlockSize; entry < blocks.Size(); entry += 128)
            if (blocks.Sub(entry).StartsWith(kConfigurationInGpt))
                return blocks.U64(entry + 40);
    return 0;
}

std::optional<sLdmHeader> FindHeader(const sPartStart &start)
{
    constexpr uint64_t kFirstInGpt = 34, kConfigurationBlocks = 2048;
    std::vector<uint64_t> places{6, kFirstInGpt + kConfigurationBlocks - 192,
                                 kFirstInGpt + kConfigurationBlocks - 1};
    // A boot manager may have written over the first. So has who formatted the whole disk, but then the MBR
    // is gone as well, and the copies at the end are only left over.
    const uint64_t end = start.item.record.GetBlockCount();
    if (HasInMbr(start.blocks, [](uint8_t type) { return type == partition_type::kLdm; }))
        places.insert(places.end(), {end - 192, end - 1});
    if (const uint64_t last = FindEndInGpt(start.blocks); last > 191)
        places.insert(places.end(), {last - 191, last});
    for (const uint64_t block : places) {
        const std::vector<uint8_t> bytes = start.ReadBlocks(block);
        const cByteView view = bytes;
        sLdmHeader header{ParseLdmGuid(view.Sub(0x30, 64)), std::string(view.Sub(0xB0, 64).Text()),
                          view.U64Be(0x11B), view.U64Be(0x12B), view.U64Be(0x133)};
        if (view.StartsWith("PRIVHEAD") && ReadContents(start, header))
            return header;
    }
    return std::nullopt;
}

// The partitions of a dynamic disk have a type of their own. A table with none of that type was written
// later: the disk was partitioned anew, and the database is only left over.
bool HasNewerTable(cByteView blocks)
{
    constexpr std::string_view kDynamicInGpt =
        "\xA0\x60\x9B\xAF\x31\x14\x62\x4F\xBC\x68\x33\x11\x71\x4A\x69\xAD";
    if (blocks.Sub(kBlockSize).StartsWith("EFI PART"))
        return blocks.Text().find(kDynamicInGpt) == std::string_view::npos;

    return HasInMbr(blocks, [](uint8_t type) { return type != 0; }) && !HasInMbr(blocks, [](uint8_t type) {
               return type == partition_type::kLdm || type == partition_type::kProtective;
           });
}

bool LdmRecognise(const sPartStart &start) { return !HasNewerTable(start.blocks) && FindHeader(start); }

std::optional<sLdmDatabase> ReadDatabase(const sPartStart &start, const sLdmHeader &header)
{
    const std::vector<uint8_t> bytes = start.ReadBlocks(header.configStart + kDatabaseBlock);
    const cByteView vmdb = bytes;
    // When this block is lost, the slots are where Windows puts them.
    uint32_t slotSize = 128;
    uint64_t first = kDatabaseBlock + 1, end = header.databaseEnd;
    if (vmdb.StartsWith("VMDB")) {
        slotSize = vmdb.U32Be(8);
        end = kDatabaseBlock + uint64_t{slotSize} * vmdb.U32Be(4) / kBlockSize;
        first = kDatabaseBlock + vmdb.U32Be(12) / kBlockSize;
    }
    if (slotSize < 64 || slotSize > kBlockSize || !std::has_single_bit(slotSize) || first > end ||
        end > std::min(header.configBlocks, kMostTableBytes / kBlockSize))
        return std::nullopt;
    const std::vector<uint8_t> slots =
        ReadWithZeros(start.GetIO(), start.item.record.GetFirstBlock() + header.configStart + first,
                      static_cast<uint32_t>(end - first));
    sLdmDatabase database = ParseLdmDatabase(slots, slotSize);
    database.eventCount = vmdb.U64Be(0x75) + vmdb.U64Be(0x7D);
    return database;
}

void NameDynamicVolume(const sLdmVolume &volume, cPartSoftRAIDInfo &info)
{
    const char *kind = info.level == eSoftRaidLevel::Stripe   ? "Stripe"
                       : info.level == eSoftRaidLevel::Mirror ? "Mirror"
                       : info.level == eSoftRaidLevel::Raid5  ? "RAID5"
                                                              : "Simple/Span";
    if (!volume.driveHint.empty())
        info.arrayName = FormatWideText(u"Dynamic volume %.*s (%s)", 4, volume.driveHint, kind);
}

cPartSoftRAIDInfo MakeMember(const sLdmVolume &volume, eSoftRaidLevel level, uint64_t index, uint64_t count)
{
    cPartSoftRAIDInfo info;
    info.metadata = eRaidMetadata::Ldm;
    info.arrayId = cByteView(volume.guid).Text();
    info.level = level;
    info.memberIndex = static_cast<uint32_t>(index);
    info.memberCount = static_cast<uint32_t>(std::min<uint64_t>(count, UINT32_MAX));
    NameDynamicVolume(volume, info);
    return info;
}

// By the numbers of the partitions. One that is a whole volume has no entry.
using cMembers = std::map<uint64_t, cPartSoftRAIDInfo>;

// The partitions that hold a volume's data once, one after the other. A mirror has two such copies.
struct sCopy {
    uint64_t statedCount = 0;
    std::multimap<uint64_t, uint64_t> partitions; // their numbers, by their offset in the volume
};

void AddCopies(const sLdmVolume &volume, const std::vector<sCopy> &copies, uint64_t eventCount,
               cMembers &members)
{
    for (size_t copy = 0; copy < copies.size(); ++copy) {
        const auto &[statedCount, partitions] = copies[copy];
        cPartSoftRAIDInfo half = MakeMember(volume, eSoftRaidLevel::Mirror, copy, copies.size());
        half.eventCount = eventCount;
        if (statedCount < 2) {
            if (copies.size() > 1)
                members[partitions.begin()->second] = half;
            continue;
        }
        // A span that has lost the record of a partition must stay incomplete.
        cPartSoftRAIDInfo piece =
            MakeMember(volume, eSoftRaidLevel::Span, 0, std::max<uint64_t>(statedCount, partitions.size()));
        if (copies.size() > 1) {
            piece.arrayId += std::to_string(copy);
            piece.arrayExtension = half.CloneExtension();
        }
        for (const auto &[offset, number] : partitions) {
            members[number] = piece;
            ++piece.memberIndex;
        }
    }
}

cMembers FindMembers(const sLdmDatabase &database)
{
    cMembers members;
    std::map<uint64_t, std::vector<sCopy>> copiesOfVolume;
    std::map<uint64_t, size_t> copyOfComponent;
    for (const auto &[number, partition] : database.partitions) {
        const auto found = database.components.find(partition.component);
        if (found == database.components.end() || !database.volumes.contains(found->second.volume))
            continue;
        const sLdmComponent &component = found->second;
        if (component.type == sLdmComponent::kPlain) {
            std::vector<sCopy> &copies = copiesOfVolume[component.volume];
            if (component.children < 2 || !copyOfComponent.contains(partition.component)) {
                copyOfComponent[partition.component] = copies.size();
                copies.emplace_back().statedCount = component.children;
            }
            copies[copyOfComponent[partition.component]].partitions.emplace(partition.volumeOffset, number);
        } else if ((component.type == sLdmComponent::kStripe || component.type == sLdmComponent::kRaid5) &&
                   component.stripeBlocks != 0 && component.columns >= 2) {
            const auto level =
                component.type == sLdmComponent::kStripe ? eSoftRaidLevel::Stripe : eSoftRaidLevel::Raid5;
            members[number] =
                MakeMember(database.volumes.at(component.volume), level, partition.column, component.columns);
            members[number].stripeBytes = StripeBytesOf(component.stripeBlocks);
            if (level == eSoftRaidLevel::Raid5) // a stripe set cannot be written to while a disk is away
                members[number].eventCount = database.eventCount;
        }
    }
    for (const auto &[volume, copies] : copiesOfVolume)
        AddCopies(database.volumes.at(volume), copies, database.eventCount, members);
    return members;
}

bool ParseLdm(const sPartStart &start, cPartTreeBuilder &builder)
{
    const auto header = FindHeader(start);
    const auto database = header ? ReadDatabase(start, *header) : std::nullopt;
    if (!database)
        return false;
    start.item.record.SetExtension(std::make_unique<cLdmDisk>(*header, *database));
    AddLdmPartitions(start.item, builder);
    return !database->isDamaged;
}

} // namespace

constinit const sPartFormat kLdmFormat = {ePartParser::Ldm, LdmRecognise, ParseLdm};

const cLdmDisk *FindLdmDisk(const cPartTreeItem &item)
{
    return dynamic_cast<const cLdmDisk *>(item.record.FindExtension(eExtension::Parser));
}

void AddLdmPartitions(cPartTreeItem &disk, cPartTreeBuilder &builder)
{
    const sLdmHeader &header = FindLdmDisk(disk)->header;
    const sLdmDatabase &database = FindLdmDisk(disk)->database;
    const auto thisDisk = std::ranges::find_if(
        database.disks, [&](const auto &known) { return header.disk && known.second == header.disk; });
    cMembers members = FindMembers(database);
    // A disk that the database does not know is offered the partitions of all. They are a guess, and must not
    // take the place of another disk's in a volume.
    if (thisDisk == database.disks.end() && (database.disks.size() != 1 || database.isDamaged))
        for (auto &[number, member] : members)
            member.memberIndex = member.memberCount;
    const sExtentGrid grid{sExtentGrid{disk.record.GetFirstBlock()}.PlaceOf(header.logicalStart)};
    for (const auto &[number, partition] : database.partitions) {
        if (!database.Describes(partition) ||
            (thisDisk != database.disks.end() && partition.disk != thisDisk->first))
            continue;
        cPartTreeItem *item = AddBoundedChild(builder, disk, grid.PlaceOf(partition.first), partition.blocks);
        if (const auto member = members.find(number); item && member != members.end())
            item->record.SetExtension(member->second.CloneExtension());
    }
}

} // namespace tessaro
