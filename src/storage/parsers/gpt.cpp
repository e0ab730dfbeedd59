// The GUID partition table: a header in the second sector of the disk and, as a backup, in its last one.
//
//     0  8      "EFI PART"
//    24  u64    the sector of this header
//    72  u64    the first sector of the entries
//    80  u32    how many entries, and  84  u32  the size of one
//
//   entry:  0  16  type   32  u64  first sector   40  u64  last sector   56  72  name, UTF-16
//
// The sectors are those of the disk on which the table was written. A disk shows other ones in another
// enclosure, so their size is told by where the header stands and where it says that it stands.

#include "storage/parsers/gpt.h"

#include "base/format.h"
#include "base/text.h"
#include "storage/partition_type.h"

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
    {"024DEE41-33E7-11D3-9D69-0008C781F39F", 255},
    {"516E7CB4-6ECF-11D6-8FF8-00022D09712B", 165},
    {"516E7CB5-6ECF-11D6-8FF8-00022D09712B", partition_type::kBsdSwap},
    {"516E7CB6-6ECF-11D6-8FF8-00022D09712B", 263},
    {"E3C9E316-0B5C-4DB8-817D-F92DF00215AE", partition_type::kMicrosoftReserved, eGptRole::MicrosoftReserved},
    {"EBD0A0A2-B9E5-4433-87C0-68B6B72699C7", 24451},
    {"AF9B60A0-1431-4F62-BC68-3311714A69AD", 66},
    {"5808C8AA-7E8F-42E0-85D2-E1E90434CFB3", 24452},
    {"A19D880F-05FC-4D3B-A006-743F0F84911E", 253},
    {"0657FD6D-A4AB-43C4-84E5-0933C84B4F4F", 130},
    {"E6D6D379-F507-44C2-A23C-238F2A3DF928", 142},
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
    cByteView bytes;
    uint64_t base;  // the block of the disk's sector 0
    uint64_t scale; // blocks in a sector
};

// In the item's first blocks.
std::optional<sGptHeader> FindPrimaryHeader(const sPartStart &start)
{
    for (const uint64_t block : {0, 1, 2, 3, 4, 7, 8}) {
        const cByteView bytes = start.blocks.Sub(block * kBlockSize, kBlockSize);
        if (!IsHeader(bytes) || bytes.U32(84) != 128)
            continue;
        const uint64_t place = start.item.record.GetFirstBlock() + block;
        const uint64_t ownSector = bytes.U64(24);
        uint64_t scale = std::max<uint64_t>(start.GetIO().GetGeometry().bytesPerSector / kBlockSize, 1);
        for (const uint64_t other : {8, 4, 2, 1})
            if (place == other * ownSector)
                scale = other;
        return sGptHeader{bytes, place - scale * ownSector, scale};
    }
    return std::nullopt;
}

// In the item's last 4096 bytes, which `last` keeps: the last sector, of whatever size.
std::optional<sGptHeader> FindBackupHeader(const sPartStart &start, std::vector<uint8_t> &last)
{
    const sPartRecord &record = start.item.record;
    if (record.GetBlockCount() < 8)
        return std::nullopt;
    const uint64_t end = record.GetFirstBlock() + record.GetBlockCount();
    last.assign(8 * kBlockSize, 0);
    for (const uint64_t scale : {8, 4, 2, 1}) {
        const uint64_t place = end - scale;
        uint8_t *sector = &last[(8 - scale) * kBlockSize];
        if (start.GetIO().ReadBlocksAt(static_cast<int64_t>(place), sector, 1) == 1 &&
            IsHeader({sector, kBlockSize})) {
            const cByteView bytes(sector, kBlockSize);
            return sGptHeader{bytes, place - scale * bytes.U64(24), scale};
        }
    }
    return std::nullopt;
}

std::optional<sGptHeader> FindHeader(const sPartStart &start, std::vector<uint8_t> &last)
{
    const auto primary = FindPrimaryHeader(start);
    return primary ? primary : FindBackupHeader(start, last);
}

bool RecogniseGpt(const sPartStart &start)
{
    std::vector<uint8_t> last;
    return FindHeader(start, last).has_value();
}

// Recorders keep their data before the first partition.
bool IsRecorder(cBaseIO &io)
{
    uint8_t first[kBlockSize] = {};
    io.ReadBlocksAt(0, first, 1);
    const cByteView bytes(first);
    return bytes.StartsWith("DHFS4.") || bytes.Sub(256).StartsWith("Rsfs");
}

bool ParseGpt(const sPartStart &start, cPartTreeBuilder &builder)
{
    std::vector<uint8_t> last;
    const auto header = FindHeader(start, last);
    if (!header)
        return false;
    const uint64_t entrySize = header->bytes.U32(84);
    const uint64_t entryBytes = entrySize * header->bytes.U32(80);
    if (entrySize < 128 || entrySize > 4096 || entrySize % 8 != 0 || entryBytes > kMostEntryBytes)
        return false;

    std::vector<uint8_t> entries((entryBytes + kBlockSize - 1) / kBlockSize * kBlockSize);
    const auto wanted = static_cast<uint32_t>(entries.size() / kBlockSize);
    const uint64_t entriesBlock = header->base + header->scale * header->bytes.U64(72);
    if (start.GetIO().ReadBlocksAt(static_cast<int64_t>(entriesBlock), entries.data(), wanted) < wanted)
        return false;

    const auto deviceBlocks = static_cast<uint64_t>(start.GetIO().GetBlockCount());
    uint64_t lowestBlock = start.item.record.GetBlockCount();
    for (uint64_t at = 0; at < entryBytes; at += entrySize) {
        const cByteView entry = cByteView(entries).Sub(at, entrySize);
        if (entry.U64(0) == 0 && entry.U64(8) == 0)
            continue;
        const uint64_t firstBlock = header->base + header->scale * entry.U64(32);
        const uint64_t blockCount = header->scale * (entry.U64(40) - entry.U64(32) + 1);
        lowestBlock = std::min(lowestBlock, firstBlock);
        if (firstBlock > deviceBlocks || blockCount > 0xFFFFFFFFFFFF)
            continue;

        const sGptType type = FindType(entry);
        cPartTreeItem *item = builder.AddChild(start.item, firstBlock, blockCount, type.type);
        if (!item)
            continue;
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

    if (lowestBlock > 0x200000 && IsRecorder(start.GetIO()))
        builder.AddChild(start.item, 0, lowestBlock, 0);
    return true;
}

} // namespace

constinit const sPartFormat kGptFormat = {ePartParser::Gpt, RecogniseGpt, ParseGpt};

} // namespace tessaro
