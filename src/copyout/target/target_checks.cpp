#include "copyout/target/target_checks.h"

#include "base/host_files.h"
#include "base/text/utf8.h"
#include "copyout/source_facts.h"
#include "io/devices/win_hd_io.h"
#include "platform/places.h"

#include <algorithm>
#include <filesystem>
#include <string_view>
#include <utility>

namespace tessaro {
namespace {

// As the system names them.
constexpr std::pair<std::string_view, eFsType> kTypes[] = {
    {"ntfs", eFsType::Ntfs},       {"ntfs3", eFsType::Ntfs},
    {"exfat", eFsType::ExFat},     {"vfat", eFsType::Fat32},
    {"msdos", eFsType::Fat},       {"refs", eFsType::ReFs},
    {"hfsplus", eFsType::HfsPlus}, {"hfs", eFsType::Hfs},
    {"fuseblk", eFsType::Ntfs}, // or exFAT, on a machine whose device manager has not looked
};

struct sSourceDisks {
    std::vector<platform::sDriveRange> ranges;
    std::vector<char16_t> letters;          // of volumes that are read as such
    std::vector<platform::sFileInfo> files; // images, and devices whose disk nobody can tell
};

// Adds the disks behind a range of a device. Images and the like lie on none that matters here.
void CollectSourceDiskRanges(const cBaseIO &device, int64_t first, int64_t count, platform::cDrives &drives,
                             sSourceDisks &found)
{
    const uint64_t start = static_cast<uint64_t>(first) * kBlockSize;
    const uint64_t size = static_cast<uint64_t>(count) * kBlockSize;
    if (const auto *volume = dynamic_cast<const cWinVolIO *>(&device)) {
        found.letters.push_back(volume->GetLetter());
    } else if (const auto *disk = dynamic_cast<const cWinHDIO *>(&device);
               disk && disk->GetIOKind() == eIOKind::WindowsDisk) {
        found.ranges.push_back({disk->GetDeviceNumber(), start, size});
    } else if (device.GetResourceKind() == eResourceKind::NamedFile) {
        const std::string path = WideToHostText(device.GetPath());
        std::ranges::copy(drives.PartsOf(path), std::back_inserter(found.ranges));
        if (const platform::sFileInfo file = platform::InfoOf(path); file.kind != platform::eKind::Missing)
            found.files.push_back(file);
    }
    for (const cBaseIO::sPart &part : device.GetPartsOf(first, count))
        if (part.device)
            CollectSourceDiskRanges(*part.device, part.first, part.count, drives, found);
}

bool IsReadFrom(const cBaseIO &device, const platform::sFileInfo &file, const platform::cDrives &drives)
{
    const auto isTheFile = [&](const std::string &path) {
        const platform::sFileInfo image = platform::InfoOf(path);
        return image.device == file.device && image.inode == file.inode;
    };
    if (device.GetResourceKind() == eResourceKind::NamedFile) {
        const std::string path = HostPath(device.GetPath());
        if (isTheFile(path) || std::ranges::any_of(drives.ImageFilesOf(path), isTheFile))
            return true;
    }
    return std::ranges::any_of(device.GetPartsOf(0, device.GetBlockCount()), [&](const cBaseIO::sPart &part) {
        return part.device && IsReadFrom(*part.device, file, drives);
    });
}

// The number of the file system that the folder lies on, or will lie on when it is made.
uint64_t FileSystemNumberOf(std::filesystem::path folder)
{
    platform::sFileInfo info = platform::InfoOf(folder);
    while (info.kind == platform::eKind::Missing && folder.has_relative_path()) {
        folder = folder.parent_path();
        info = platform::InfoOf(folder);
    }
    return info.device;
}

bool Overlap(const platform::sDriveRange &a, const platform::sDriveRange &b)
{
    return a.drive == b.drive && a.start < b.start + b.size && b.start < a.start + a.size;
}

} // namespace

std::optional<sTargetVolume> GetTargetVolumeInfo(std::u16string_view targetPath)
{
    const auto fileSystem = platform::FileSystemOf(HostPath(targetPath));
    if (!fileSystem)
        return std::nullopt;
    const auto *known =
        std::ranges::find(kTypes, fileSystem->type, [](const auto &row) { return row.first; });
    const eFsType type = known == std::end(kTypes) ? eFsType::Unknown : known->second;
    return sTargetVolume{type,
                         fileSystem->size,
                         fileSystem->free,
                         fileSystem->isForbidden,
                         fileSystem->isInMemory,
                         fileSystem->device,
                         IsFromWindows(type)          ? eNamesFor::Windows
                         : fileSystem->mayBeOfWindows ? eNamesFor::Anyone
                                                      : eNamesFor::Host};
}

eTargetDisk CheckTargetOffSourceDisks(std::u16string_view targetPath, const sPartRecord &source,
                                      platform::cDrives &drives)
{
    sSourceDisks disks;
    if (source.GetIO())
        CollectSourceDiskRanges(*source.GetIO(), static_cast<int64_t>(source.GetFirstBlock()),
                                static_cast<int64_t>(source.GetBlockCount()), drives, disks);

    // What is written into a mounted image lands in the image's file.
    const platform::sPlaceOnDrives place = drives.PlaceOf(HostPath(targetPath));
    for (const std::string &image : place.imageFiles)
        if (IsSourceFile(HostToWideText(image), source, drives))
            return eTargetDisk::Source;
    const bool isOnVolume = std::ranges::any_of(
        place.letters, [&](char letter) { return std::ranges::count(disks.letters, letter) != 0; });
    const bool isOnDisk = std::ranges::any_of(disks.ranges, [&](const auto &range) {
        return std::ranges::any_of(place.ranges, [&](const auto &other) { return Overlap(range, other); });
    });
    if (isOnVolume || isOnDisk)
        return eTargetDisk::Source;
    if (!place.isUnknown)
        return eTargetDisk::Other;
    // A file system never lies in a file of its own, so nobody has to know where that one is.
    const bool isBesideImages =
        disks.ranges.empty() && disks.letters.empty() &&
        std::ranges::all_of(disks.files, [own = FileSystemNumberOf(HostPath(targetPath))](const auto &file) {
            return file.device == own;
        });
    return isBesideImages ? eTargetDisk::Other : eTargetDisk::Unknown;
}

bool IsSourceFile(std::u16string_view path, const sPartRecord &source, const platform::cDrives &drives)
{
    const platform::sFileInfo file = platform::InfoOf(HostPath(path));
    return file.kind != platform::eKind::Missing && source.GetIO() &&
           IsReadFrom(*source.GetIO(), file, drives);
}

} // namespace tessaro
