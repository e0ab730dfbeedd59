/*
 * Prints the partition tree of a storage, one line for each item, and builds the title of an
 * array. Each line starts with position, size and type; the facts behind them are gathered by
 * looking up the extensions that the parsers have left on the record. An extension that is absent
 * adds no field, so lines differ in length. The tables below turn the kinds into the words of the
 * output.
 */
#include "tree.h"

#include "disk_text.h"

#include "base/text/format.h"
#include "fs/core/vfs.h"
#include "io/raid/raid_io.h"
#include "storage/parsers/encrypted/bitlocker.h"
#include "storage/parsers/encrypted/core_storage.h"
#include "storage/parsers/encrypted/encryption.h"
#include "storage/parsers/encrypted/luks.h"
#include "storage/parsers/marks/virtual_disk.h"
#include "storage/part_marks.h"
#include "storage/raid/soft_raid_info.h"

#include <algorithm>
#include <cstdio>
#include <utility>

namespace tessaro::engine {
namespace {

// A parser that is not listed here leaves the line without a table field.
constexpr std::pair<ePartParser, const char *> kTables[] = {
    {ePartParser::Mbr, "MBR"},    {ePartParser::Apple, "Apple"},       {ePartParser::Bsd, "BSD"},
    {ePartParser::Gpt, "GPT"},    {ePartParser::Lvm2, "LVM2"},         {ePartParser::NetWare, "NetWare"},
    {ePartParser::Nss, "NSS"},    {ePartParser::Ldm, "LDM"},           {ePartParser::Solaris, "Solaris"},
    {ePartParser::Snap, "Snap"},  {ePartParser::LinuxMd, "MD"},        {ePartParser::Unix, "Unix"},
    {ePartParser::Luks, "LUKS"},  {ePartParser::IntelMatrix, "Intel"}, {ePartParser::AppleRaid, "AppleRAID"},
    {ePartParser::AixLvm, "AIX"}, {ePartParser::HpUxLvm, "HP-UX"},
};

// A record can bear several of these marks; they are printed in the order of this list.
constexpr std::pair<eExtension, const char *> kMarks[] = {
    {eExtension::Swap, "swap"},
    {eExtension::Drobo, "drobo"},
    {eExtension::Enmotus, "enmotus"},
    {eExtension::IntelCache, "cache"},
    {eExtension::DeletedPartition, "deleted"},
    {eExtension::LvmDrive, "lvm-drive"},
    {eExtension::LvmThinPool, "thin-pool"},
    {eExtension::VmfsComponent, "vmfs-component"},
    {eExtension::StorageSpaces, "storage-spaces"},
    {eExtension::SymphonySan, "symphony-san"},
    {eExtension::LeftHandSan, "lefthand-san"},
    {eExtension::HpEvaSan, "hp-eva-san"},
    {eExtension::SsdCache, "ssd-cache"},
};

constexpr std::pair<eVirtualDiskFormat, const char *> kContainers[] = {
    {eVirtualDiskFormat::VmdkSparse, "VMDK"},
    {eVirtualDiskFormat::VhdDynamic, "VHD"},
    {eVirtualDiskFormat::Vhdx, "VHDX"},
    {eVirtualDiskFormat::DeepSpar, "DeepSpar"},
};

constexpr std::pair<eSoftRaidLevel, const char *> kLevels[] = {
    {eSoftRaidLevel::Span, "span"},
    {eSoftRaidLevel::Stripe, "RAID0"},
    {eSoftRaidLevel::Mirror, "RAID1"},
    {eSoftRaidLevel::DedicatedParity, "RAID4"},
    {eSoftRaidLevel::Raid5, "RAID5"},
    {eSoftRaidLevel::Raid6, "RAID6"},
    {eSoftRaidLevel::AdjacentMirror, "RAID10"},
    {eSoftRaidLevel::OffsetMirror, "RAID1E"},
    {eSoftRaidLevel::Raid5EE, "RAID5EE"},
    {eSoftRaidLevel::AdaptecRaid6, "AdaptecRAID6"},
};

// Describes the part that a record plays in a software array. It starts with a blank, as all facts
// do, so that they can be strung together in any number.
std::string FactsOfMember(const cPartSoftRAIDInfo &info)
{
    const auto level = std::ranges::find(kLevels, info.level, [](const auto &entry) { return entry.first; });
    // An index not below the count marks a member without a place among the others: 2 of 4 gives
    // "member=2/4", but 4 of 4 gives "member=none/4".
    const std::string place = info.memberIndex < info.memberCount ? std::to_string(info.memberIndex) : "none";
    return FormatText(" member=%s/%u level=%s stripe=%u events=%llu array=%s", place, info.memberCount,
                      level == std::end(kLevels) ? "unknown" : level->second, info.stripeBytes,
                      info.eventCount, WordOf(info.arrayName));
}

// Joins the facts of each encryption scheme found on the record, and yields an empty string when
// there is none. The schemes are tested one by one and not as alternatives.
std::string FactsOfEncryption(const sPartRecord &record)
{
    std::string facts;
    if (const std::u16string_view name = GetEncryptionName(record); !name.empty())
        facts += " encrypted=" + WordOf(name);
    // Slots in use are those whose key block is not 0: with eight entries, six of them 0, the line
    // says slots=2.
    if (const auto *luks = record.Find<cLUKSPartInfo>())
        facts += FormatText(" version=1 cipher=%s slots=%lld", WordOf(Utf8ToWideText(luks->GetCipherText())),
                            std::ssize(luks->keyBlocks) - std::ranges::count(luks->keyBlocks, 0u));
    if (const auto *luks = record.Find<cLUKS2PartInfo>())
        facts += FormatText(" version=2 header=%llu", luks->headerSize);
    // The header is given as its first block and its length in blocks, joined by a plus sign.
    if (const auto *info = record.Find<cBitLockerInfo>())
        facts +=
            FormatText(" protectors=%llu header=%llu+%u unit=%u description=%s", info->protectors.size(),
                       info->headerBlock, info->headerBlockCount, info->unitSize, WordOf(info->description));
    if (const auto *member = record.Find<cAppleCoreStorageComponetInfo>())
        facts += FormatText(" corestorage=%u", member->index);
    if (const auto *info = record.Find<cAppleCoreStorageInfo>())
        facts += FormatText(" volume=%s bytes=%llu segments=%llu start=%llu passphrases=%llu",
                            WordOf(Utf8ToWideText(info->name)), info->size, info->segments.size(),
                            info->segments.begin()->second.physicalStart * info->blockSize,
                            info->keys.passphrases.size());
    return facts;
}

// The label comes last, for it may hold blanks.
std::string FactsOf(const sPartRecord &record)
{
    std::string facts;
    const auto *parser = record.Find<cPartParser>();
    // The identifiers in the list are distinct, so at most one table is named. The test for a
    // parser sits inside the loop because most of the record's extensions are optional.
    for (const auto &[id, name] : kTables) {
        if (parser && parser->id == id)
            facts.append(" table=").append(name);
    }
    for (const auto &[kind, name] : kMarks) {
        if (record.FindExtension(kind))
            facts.append(" ").append(name);
    }
    const auto *container = record.Find<cVirtualDiskInfo>();
    for (const auto &[format, name] : kContainers) {
        if (container && container->format == format)
            facts.append(" container=").append(name);
    }
    if (const auto *volume = record.Find<cLVMPartName>())
        facts += " volume=" + WordOf(volume->name);
    if (const auto *member = record.Find<cPartSoftRAIDInfo>())
        facts += FactsOfMember(*member);
    facts += FactsOfEncryption(record);
    if (const auto *fileSystem = record.Find<cVFS>())
        facts += " filesystem=" + WordOf(GetFsTypeName(fileSystem->GetTypeCode()));
    // An empty label is left out, the same as a missing one.
    if (const auto *label = record.Find<cPartNameData>(); label && !label->name.empty())
        facts += " label=" + DiskText(label->name);
    return facts;
}

} // namespace

// Takes arrays only: the cast to cRaidIO is unchecked. The caller meets this by asking for
// storages that stand behind the opened images. The word "incomplete" appears for arrays that were
// assembled although members are missing.
std::string NameOfArray(const cBaseIO &array)
{
    const bool isIncomplete = static_cast<const cRaidIO &>(array).HasMissingMembers();
    return FormatText("array %s%s name=%s", DiskText(array.Describe()), isIncomplete ? " incomplete" : "",
                      DiskText(array.GetName()));
}

// Writes the title first and then the items in the order in which the tree visits them. An item
// does not know its depth, so the line finds it by climbing to the root.
void PrintTree(const sStorage &storage, const std::string &name)
{
    std::printf("# %s\n", name.c_str());
    storage.tree.ForEachItem([](const cPartTreeItem &item) {
        std::string line;
        // Two blanks for each ancestor: none for the root, four for a grandchild.
        for (const cPartTreeItem *above = item.GetParent(); above; above = above->GetParent())
            line += "  ";
        const sPartRecord &record = item.record;
        line += FormatText("first=%llu sectors=%llu %s", record.GetFirstBlock(), record.GetBlockCount(),
                           WordOf(record.GetTypeName()));
        std::puts((line + FactsOf(record)).c_str());
    });
}

} // namespace tessaro::engine
