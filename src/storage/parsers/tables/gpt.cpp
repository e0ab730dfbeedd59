// The GUID partition table: a header in the second sector of the disk and, as a backup, in its last one.
//
//     0  8      "EFI PART"
//    24  u64    the sector of this header
//    56  16     the id of the disk
//    72  u64    the first sector of the entries
//    80  u32    how many entries, and  84  u32  the size of one
//    88  u32    their CRC-32
//
//   entry:  0  16  type   32  u64  first sector   40  u64  last sector   56  72  name, UTF-16
//
// The sectors are those of the disk on which the table was written. A disk shows other ones in another
// enclosure, so their size is told by where the header stands and where it says that it stands.

#include "storage/parsers/tables/gpt.h"

#include "base/checksums.h"
#include "base/rounding.h"
#include "base/text/format.h"
#include "base/text/text.h"
#include "storage/partition_type.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace tessaro {
namespace {

constexpr uint64_t kMostEntryBytes = 16 << 20;

struct sGptType {
    std::string_view guid;
    uint16_t type;
    std::optional<eGptRole> role = std::nullopt;
};

constexpr sGptType kTypes[] = {
    {"C12A7328-F81F-11D2-BA4B-00A0C93EC93B", partition_type::kEfiSystem, eGptRole::EfiSystem},
    {"024DEE41-33E7-11D3-9D69-0008C781F39F", partition_type::kMasterBootRecord},
    {"516E7CB4-6ECF-11D6-8FF8-00022D09712B", partition_type::kFreeBsd},
    {"516E7CB5-6ECF-11D6-8FF8-00022D09712B", partition_type::kBsdSwap},
    {"516E7CB6-6ECF-11D6-8FF8-00022D09712B", partition_type::kUfs},
    {"E3C9E316-0B5C-4DB8-817D-F92DF00215AE", partition_type::kMicrosoftReserved, eGptRole::MicrosoftReserved},
    {"EBD0A0A2-B9E5-4433-87C0-68B6B72699C7", partition_type::kGptBasic},
    {"AF9B60A0-1431-4F62-BC68-3311714A69AD", partition_type::kLdm},
    {"5808C8AA-7E8F-42E0-85D2-E1E90434CFB3", partition_type::kLdmMetadata},
    {"A19D880F-05FC-4D3B-A006-743F0F84911E", partition_type::kLinuxRaid},
    {"0657FD6D-A4AB-43C4-84E5-0933C84B4F4F", partition_type::kLinuxSwap},
    {"E6D6D379-F507-44C2-A23C-238F2A3DF928", partition_type::kLinuxLvm},
    {"83BD6B9D-7F41-11DC-BE0B-001560B84F0F", partition_type::kBoot, eGptRole::Boot},
    {"21686148-6449-6E6F-744E-656564454649", partition_type::kBoot, eGptRole::Boot},
};

std::string GuidText(cByteView guid)
{
    const auto byte = [guid](uint64_t at) { return guid.U8(at); };
    return FormatText("%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X", guid.U32(0), guid.U16(4),
                      guid.U16(6), byte(8), byte(9), byte(10), byte(11), byte(12), byte(13), byte(14),
                      byte(15));
}

sGptType FindType(cByteView guid)
{
    const std::string text = GuidText(guid);
    const auto found = std::ranges::find(kTypes, text, &sGptType::guid);
    return found != std::end(kTypes) ? *found : sGptType{"", partition_type::kUnknown};
}

bool IsHeader(cByteView sector) { return sector.StartsWith("EFI PART") || sector.StartsWith("XFI PART"); }

struct sGptHeader {
    sGptHeader(cByteView sector, uint64_t place, uint64_t blocksPerSector)
        : scale(blocksPerSector), base(place - scale * sector.U64(24)), entriesSector(sector.U64(72)),
          entryCount(sector.U32(80)), entrySize(sector.U32(84)), entriesSum(sector.U32(88)),
          disk(sector.Sub(56, 16).Text())
    {
    }

    uint64_t scale; // blocks in a sector
    uint64_t base;  // the block of the disk's sector 0
    uint64_t entriesSector;
    uint64_t entryCount;
    uint64_t entrySize;
    uint32_t entriesSum;
    std::string disk;
};

// In the item's first blocks.
std::optional<sGptHeader> FindPrimaryHeader(const sPartStart &start)
{
    for (const uint64_t block : {0, 1, 2, 3, 4, 7, 8}) {
        const cByteView bytes = start.blocks.Sub(block * kBlockSize, kBlockSize);
        if (!IsHeader(bytes) || bytes.U32(84) != 128)
            continue;
        const uint64_t place = start.item.record.GetFirstBlock() + block;
        uint64_t scale = start.GetSectorBlocks();
        for (const uint64_t other : {8, 4, 2, 1})
            if (place == other * bytes.U64(24))
                scale = other;
        return sGptHeader(bytes, place, scale);
    }
    return std::nullopt;
}

// In the item's last sector, of whatever size. A partition may end with the backup of a table that the disk
// had before. It counts from the start of the disk, and the item of a GPT begins there or one sector behind.
std::optional<sGptHeader> FindBackupHeader(const sPartStart &start)
{
    const sPartRecord &record = start.item.record;
    if (record.GetBlockCount() < 8)
        return std::nullopt;
    for (const uint64_t scale : {8, 4, 2, 1}) {
        const uint64_t place = record.GetFirstBlock() + record.GetBlockCount() - scale;
        uint8_t sector[kBlockSize];
        if (start.GetIO().ReadBlocksAt(static_cast<int64_t>(place), sector, 1) < 1 || !IsHeader(sector))
            continue;
        const sGptHeader header(sector, place, scale);
        return header.base + scale >= record.GetFirstBlock() ? std::optional(header) : std::nullopt;
    }
    return std::nullopt;
}

bool BeginsWithVolume(const sPartStart &start)
{
    const sPartRecord &record = start.item.record;
    return IsVolumeAt(start.GetIO(), record.GetFirstBlock(), record.GetBlockCount() + 8);
}

bool RecogniseGpt(const sPartStart &start) { return FindPrimaryHeader(start).has_value(); }

// A format of the whole disk often leaves the old backup header in the last sector.
bool RecogniseGptBackup(const sPartStart &start)
{
    return FindBackupHeader(start) && !(start.item.GetParent() && BeginsWithVolume(start));
}

struct sGptTable {
    sGptHeader header;
    std::vector<uint8_t> entries;
    bool isSound;
};

// Nothing when the size of its entries makes no sense. Those that cannot be read are empty.
std::optional<sGptTable> ReadGptTable(cBaseIO &io, const std::optional<sGptHeader> &header)
{
    if (!header || header->entrySize < 128 || header->entrySize > 4096 || header->entrySize % 8 != 0 ||
        header->entrySize * header->entryCount > kMostEntryBytes)
        return std::nullopt;
    const uint64_t bytes = header->entrySize * header->entryCount;
    std::vector<uint8_t> entries = ReadWithZeros(io, header->base + header->scale * header->entriesSector,
                                                 static_cast<uint32_t>(DivideUp(bytes, kBlockSize)));
    entries.resize(bytes);
    const bool isSound = ComputeCrc32(entries) == header->entriesSum;
    return sGptTable{*header, std::move(entries), isSound};
}

// A damaged table counts as long as the backup is no better. A backup with another disk id is left over from
// an older table.
std::optional<sGptTable> ReadBetterTable(const sPartStart &start)
{
    std::optional<sGptTable> table = ReadGptTable(start.GetIO(), FindPrimaryHeader(start));
    if (table && table->isSound)
        return table;
    std::optional<sGptTable> backup = ReadGptTable(start.GetIO(), FindBackupHeader(start));
    const bool isBetter =
        backup && (!table || (backup->isSound && backup->header.disk == table->header.disk));
    return isBetter ? backup : table;
}

// Recorders of surveillance cameras keep their video before the first partition.
bool IsRecorder(cBaseIO &io)
{
    uint8_t first[kBlockSize] = {};
    io.ReadBlocksAt(0, first, 1);
    const cByteView bytes(first);
    return bytes.StartsWith("DHFS4.") || bytes.Sub(256).StartsWith("Rsfs");
}

void AddPartition(const sPartStart &start, cByteView entry, uint64_t firstBlock, uint64_t blockCount,
                  cPartTreeBuilder &builder)
{
    // For the file system of a disc, some tools list only the gap between the tables and the next volume.
    if (const auto disc = FindDiscAround(start.GetIO(), firstBlock)) {
        builder.AddChild(start.item, disc->firstSector, disc->sectorCount, partition_type::kIso9660);
        return;
    }
    const sGptType type = FindType(entry);
    cPartTreeItem *item = builder.AddChild(start.item, firstBlock, blockCount, type.type);
    if (!item)
        return;
    if (type.role)
        item->record.SetExtension(std::make_unique<cGPTPartInfo>(*type.role));
    if (type.type == partition_type::kBsdSwap)
        item->record.SetExtension(std::make_unique<cSWAPIndicator>());
    const std::u16string nameField = entry.Sub(56, 72).WideText();
    if (const std::u16string_view name = UpToZero(nameField); !name.empty())
        item->record.SetExtension(std::make_unique<cPartNameData>(_guardchar<char16_t>(name)));
    if (firstBlock > start.item.record.GetFirstBlock())
        builder.BuildNestedContents(*item, true);
}

bool ParseGpt(const sPartStart &start, cPartTreeBuilder &builder)
{
    const std::optional<sGptTable> table = ReadBetterTable(start);
    if (!table)
        return false;
    const sGptHeader &header = table->header;
    // The disk was formatted as one volume. That is listed, and so are the partitions that it had before.
    if (!FindPrimaryHeader(start) && BeginsWithVolume(start))
        builder.AddChild(start.item, start.item.record.GetFirstBlock(), start.item.record.GetBlockCount(), 0);

    const auto deviceBlocks = static_cast<uint64_t>(start.GetIO().GetBlockCount());
    uint64_t lowestBlock = start.item.record.GetBlockCount();
    for (uint64_t at = 0; at < table->entries.size(); at += header.entrySize) {
        const cByteView entry = cByteView(table->entries).Sub(at, header.entrySize);
        // ZFS on the whole disk writes its label over the last entries of a former table.
        const bool endsWithMbr = entry.U64(40) == 0;
        if ((entry.U64(0) == 0 && entry.U64(8) == 0) || endsWithMbr)
            continue;
        const uint64_t firstBlock = header.base + header.scale * entry.U64(32);
        const uint64_t blockCount = header.scale * (entry.U64(40) - entry.U64(32) + 1);
        lowestBlock = std::min(lowestBlock, firstBlock);
        if (firstBlock <= deviceBlocks && blockCount <= 0xFFFFFFFFFFFF)
            AddPartition(start, entry, firstBlock, blockCount, builder);
    }

    const uint64_t firstUsable = header.base + 34 * header.scale;
    const bool hasEntries = !start.item.GetChildren().empty(); // one that has lost all counts as emptied
    if (hasEntries && table->isSound)
        builder.AddUnscannedVolumesInGaps(start, firstUsable);
    else if (hasEntries)
        builder.AddVolumesInGaps(start, firstUsable);

    if (lowestBlock > 0x200000 && IsRecorder(start.GetIO()))
        builder.AddChild(start.item, 0, lowestBlock, 0);
    return true;
}

} // namespace

constinit const sPartFormat kGptFormat = {ePartParser::Gpt, RecogniseGpt, ParseGpt};
constinit const sPartFormat kGptBackupFormat = {ePartParser::Gpt, RecogniseGptBackup, ParseGpt};

} // namespace tessaro
