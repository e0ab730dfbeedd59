#include "app/steps/disk/storage_facts.h"

#include "base/text/format.h"
#include "fs/core/partition/diagnostics.h"
#include "fs/core/vfs.h"
#include "gui/draw/artwork.h"
#include "io/devices/win_hd_io.h"
#include "io/raid/raid_io.h"
#include "storage/parsers/encrypted/encryption.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace tessaro {
namespace {

enum eText {
    kDisk = 8,
    kVolume,
    kMegabytes,
    kUnknownFormat = 13,
    kSpan,
    kRaidLevel,
    kOtherArray,
    kEncrypted = 25
};

int PictureNumber(eArt art) { return int(art) - int(eArt::DiskUnknown); }

std::set<eFsFamily> CollectFsFamilies(const cPartTree &tree)
{
    std::set<eFsFamily> families;
    for (const sPartRecord *leaf : GetLeaves(tree)) {
        if (const std::optional<eFsFamily> family = GetFsFamily(*leaf))
            families.insert(*family);
    }
    return families;
}

const cIOPhysicalDev *DeviceOf(cBaseIO &io)
{
    return static_cast<const cIOPhysicalDev *>(io.QueryInterface(eInterface::PhysicalDev));
}

void DescribeDisk(sDiskRow &row, const cPartTree &tree, const cChildElement &step)
{
    const auto *disk = dynamic_cast<const cWinHDIO *>(row.storage);
    row.title = disk && disk->GetIOKind() == eIOKind::WindowsDisk
                    ? FormatWideText(step.LangText(kDisk), disk->GetDeviceNumber())
                    : row.storage->GetPath();
    const cIOPhysicalDev *device = DeviceOf(*row.storage);
    if (device) {
        row.secondLine = device->GetModel() == u"[n/a]" ? u"" : device->GetModel();
        row.fourthLine = device->GetSerialNumber();
    }
    const std::set<eFsFamily> families = CollectFsFamilies(tree);
    row.picture = device && device->IsRemovable() ? PictureNumber(eArt::DiskUsb)
                  : families.empty()              ? PictureNumber(eArt::DiskUnknown)
                  : families.size() > 1           ? PictureNumber(eArt::DiskMixed)
                                                  : PictureNumber(eArt::DiskWindows) + int(*families.begin());
}

void DescribeVolume(sDiskRow &row, const cPartTree &tree, const cChildElement &step)
{
    const auto &volume = static_cast<const cWinVolIO &>(*row.storage);
    row.title = FormatWideText(step.LangText(kVolume), volume.GetLetter());
    row.fourthLine = volume.GetMountPath(); // the letter is ours; this is what people know it by
    for (const sPartRecord *leaf : GetLeaves(tree)) {
        if (row.secondLine.empty())
            row.secondLine = DescribeFileSystem(*leaf);
    }
    if (row.secondLine.empty())
        row.secondLine = step.LangText(kUnknownFormat);
    const std::set<eFsFamily> families = CollectFsFamilies(tree);
    row.picture = volume.IsRemovable() ? PictureNumber(eArt::VolumeUsb)
                  : families.empty()   ? PictureNumber(eArt::VolumeUnknown)
                                       : PictureNumber(eArt::VolumeWindows) + int(*families.begin());
}

void DescribeArray(sDiskRow &row, const cChildElement &step)
{
    using enum eArt;
    static constexpr struct sLook {
        eRaidLevel level;
        eText text;
        int number;
        eArt whole;
        eArt incomplete;
    } kLooks[] = {
        {eRaidLevel::Span, kSpan, 0, ArraySpan, ArraySpan},
        {eRaidLevel::Raid0, kRaidLevel, 0, Array0, Array0},
        {eRaidLevel::Raid1, kRaidLevel, 1, Array1, Array1},
        {eRaidLevel::Raid3, kRaidLevel, 3, Array3, Array3Incomplete},
        {eRaidLevel::Raid5, kRaidLevel, 5, Array5, Array5Incomplete},
        {eRaidLevel::Raid6, kRaidLevel, 6, Array6, Array6Incomplete},
        {eRaidLevel::AdaptecRaid6, kRaidLevel, 6, Array6, Array6Incomplete},
        {eRaidLevel::None, kOtherArray, 0, ArrayOther, ArrayOther}, // and all others
    };
    const auto &array = static_cast<const cRaidIO &>(*row.storage);
    const sLook &look = *std::ranges::find(kLooks, std::end(kLooks) - 1, array.GetRaidLevel(), &sLook::level);
    row.title = array.GetName();
    row.secondLine = FormatWideText(step.LangText(look.text), look.number);
    row.picture = PictureNumber(array.HasMissingMembers() ? look.incomplete : look.whole);
}

// A volume has it in place of its format; a disk, of which it may be a part, on its last line.
void AddEncryption(sDiskRow &row, const cPartTree &tree, const cChildElement &step)
{
    for (const sPartRecord *leaf : GetLeaves(tree)) {
        const std::u16string_view name = GetEncryption(*leaf);
        if (name.empty())
            continue;
        const _guardchar<char16_t> text = FormatWideText(step.LangText(kEncrypted), name);
        if (GetDiskGroup(*row.storage) == eDiskGroup::Volumes)
            row.secondLine = text;
        else
            row.fourthLine = row.fourthLine.empty() ? text : FormatWideText(u"%s, %s", text, row.fourthLine);
        return;
    }
}

void DescribeVirtual(sDiskRow &row)
{
    row.secondLine = row.storage->GetPath();
    row.title = row.secondLine.substr(row.secondLine.rfind(u'/') + 1);
    row.picture = PictureNumber(eArt::VirtualDisk);
}

} // namespace

std::optional<eFsFamily> GetFsFamily(const sPartRecord &record)
{
    using enum eFsType;
    constexpr eFsType kGfs{16};
    static constexpr std::pair<eFsType, eFsFamily> kFamilies[] = {
        {Ntfs, eFsFamily::Windows},       {Fat, eFsFamily::Windows},    {Fat32, eFsFamily::Windows},
        {ExFat, eFsFamily::Windows},      {ReFs, eFsFamily::Windows},   {ReFs3, eFsFamily::Windows},
        {Ext, eFsFamily::Linux},          {Xfs, eFsFamily::Linux},      {ReiserFs, eFsFamily::Linux},
        {kGfs, eFsFamily::Linux},         {LinuxJfs, eFsFamily::Linux}, {Btrfs, eFsFamily::Linux},
        {Hfs, eFsFamily::Apple},          {HfsPlus, eFsFamily::Apple},  {Apfs, eFsFamily::Apple},
        {UfsBigEndian, eFsFamily::Apple},
    };
    const cVFS *fileSystem = record.Find<cVFS>();
    if (!fileSystem)
        return std::nullopt;
    for (const auto &[type, family] : kFamilies) {
        if (type == fileSystem->GetTypeCode())
            return family;
    }
    return eFsFamily::Other;
}

bool HasVolumeName(const sPartRecord &record)
{
    const auto *named = record.Find<cPartNameData>();
    return named && !named->name.empty();
}

std::u16string_view GetEncryption(const sPartRecord &record)
{
    const auto *known = record.Find<cFsDiagnosticsInfo>();
    return known && known->state == eFsState::Locked ? u"APFS" : GetEncryptionName(record);
}

_guardchar<char16_t> DescribeFileSystem(const sPartRecord &record)
{
    const cVFS *fileSystem = record.Find<cVFS>();
    if (!fileSystem)
        return {};
    const _guardchar<char16_t> type(GetFsTypeName(fileSystem->GetTypeCode()));
    return HasVolumeName(record) ? FormatWideText(u"%s (%s)", record.Find<cPartNameData>()->name, type)
                                 : type;
}

_guardchar<char16_t> FormatSize(uint64_t sectors, const cChildElement &element, int megabytesText)
{
    if (sectors < uint64_t{1} << 21)
        return FormatWideText(element.LangText(megabytesText), (sectors + (1 << 10)) >> 11);
    if (sectors < uint64_t{1} << 31)
        return FormatWideText(element.LangText(megabytesText + 1), (sectors + (1 << 20)) >> 21);
    return FormatTerabytes(sectors, element.LangText(megabytesText + 2));
}

_guardchar<char16_t> FormatTerabytes(uint64_t sectors, std::u16string_view pattern)
{
    return FormatWideText(pattern, std::round(static_cast<double>(sectors) * 10 / 0x1p31) / 10);
}

eDiskGroup GetDiskGroup(const cBaseIO &io)
{
    switch (io.GetIOKind()) {
    case eIOKind::LogicalVolume:
        return eDiskGroup::Volumes;
    case eIOKind::WindowsDisk:
    case eIOKind::NamedDevice:
        return eDiskGroup::Disks;
    case eIOKind::VirtualRaid:
        return eDiskGroup::Arrays;
    default:
        return eDiskGroup::Virtual;
    }
}

sDiskRow MakeDiskRow(const sStorage &storage, const cChildElement &step)
{
    sDiskRow row{.storage = storage.io.get()};
    row.sizeText = FormatSize(static_cast<uint64_t>(storage.io->GetBlockCount()), step, kMegabytes);
    switch (GetDiskGroup(*storage.io)) {
    case eDiskGroup::Volumes:
        DescribeVolume(row, storage.tree, step);
        break;
    case eDiskGroup::Disks:
        DescribeDisk(row, storage.tree, step);
        break;
    case eDiskGroup::Virtual:
        DescribeVirtual(row);
        break;
    case eDiskGroup::Arrays:
        DescribeArray(row, step);
        break;
    }
    AddEncryption(row, storage.tree, step);
    return row;
}

std::vector<sPartRecord *> GetLeaves(const cPartTree &tree)
{
    std::vector<sPartRecord *> leaves;
    tree.ForEachItem([&leaves](cPartTreeItem &item) {
        if (item.GetChildren().empty())
            leaves.push_back(&item.record);
    });
    return leaves;
}

} // namespace tessaro
