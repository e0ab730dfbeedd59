#include "platform/places.h"

#include "platform/drives/foundations.h"
#include "platform/files.h"
#include "platform/in_time.h"
#include "platform/machine.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

using ePlace = sMountedPlace::eKind;

bool BelongsToTheSystem(std::string_view path)
{
    constexpr std::string_view kFolders[] = {"/proc", "/sys", "/dev",     "/boot",   "/efi",
                                             "/usr",  "/run", "/var/lib", "/var/log"};
    if (path == "/var") // some systems keep people's disks and homes further below
        return true;
    return !IsInside(path, "/run/media") &&
           std::ranges::any_of(kFolders, [&](std::string_view folder) { return IsInside(path, folder); });
}

// The number of a block device, 0 when the path is none.
dev_t BlockDeviceAt(const std::string &path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISBLK(status.st_mode) ? status.st_rdev : 0;
}

std::map<dev_t, std::string> LabelsOfDevices()
{
    const std::string folder = "/dev/disk/by-label/";
    std::map<dev_t, std::string> labels;
    std::vector<sListedFile> links;
    ListFolder(folder, links);
    for (const sListedFile &link : links)
        labels.emplace(BlockDeviceAt(folder + link.name), Unescape(link.name, "\\x", 2, 16));
    return labels;
}

// The types of file systems that stand on no device, but for those that pass on files. Apart from networks
// and memory they are the system's machinery.
std::vector<std::string> TypesOfMachinery()
{
    std::vector<std::string> types;
    std::ifstream known("/proc/filesystems");
    for (std::string line; std::getline(known, line);)
        if (line.starts_with("nodev\t") && line != "nodev\tfuse" && line != "nodev\tzfs")
            types.push_back(line.substr(6));
    return types;
}

ePlace KindOfDevice(dev_t device)
{
    constexpr unsigned kOpticalDrives = 11;
    if (major(device) == kOpticalDrives)
        return ePlace::Optical;
    const std::string number = std::to_string(major(device)) + ':' + std::to_string(minor(device));
    const cBlockDevice known = cBlockDevice::ByNumber("", number);
    return known && known.Info().isRemovable ? ePlace::Removable : ePlace::Fixed;
}

// "fuseblk" says nothing of what lies on the device; the device manager has looked.
std::string TypeOnDevice(const sMount &mount)
{
    constexpr std::string_view kKey = "E:ID_FS_TYPE=";
    std::ifstream known("/run/udev/data/b" + mount.device);
    for (std::string line; std::getline(known, line);)
        if (line.starts_with(kKey))
            return line.substr(kKey.size());
    return mount.type;
}

uint64_t SizeOfFileSystem(const std::string &path)
{
    struct statvfs status;
    return statvfs(path.c_str(), &status) == 0 ? uint64_t{status.f_blocks} * status.f_frsize : 0;
}

// What is not there yet would be made in the nearest folder above it.
bool IsForbidden(std::filesystem::path path)
{
    while (faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0) {
        if (errno != ENOENT || !path.has_relative_path())
            return errno == EACCES;
        path = path.parent_path();
    }
    return false;
}

constexpr std::chrono::milliseconds kPatience{700}; // with a server, or the program behind a mount

std::optional<uint64_t> SizeOfFileSystemInTime(const std::string &path)
{
    return AskInTime(kPatience, [path] { return SizeOfFileSystem(path); });
}

std::vector<sMount> SharesIn(const sMount &mount)
{
    const auto list = [mount] {
        std::vector<sMount> shares;
        std::error_code error;
        for (std::filesystem::directory_iterator share(mount.path, error), end; !error && share != end;
             share.increment(error))
            shares.push_back(mount.ShareWith(share->path().native()));
        return shares;
    };
    return AskInTime(kPatience, list).value_or(std::vector<sMount>());
}

// The mounts that files can be kept in.
std::vector<sMount> MountsForFiles()
{
    std::vector<sMount> mounts;
    for (const sMount &mount : ReadMountTable())
        if (mount.HoldsShares())
            std::ranges::move(SharesIn(mount), std::back_inserter(mounts));
        else if (!BelongsToTheSystem(mount.path) && mount.type != "squashfs")
            mounts.push_back(mount);
    return mounts;
}

// "smb-share:server=nas,share=photos", as the file manager of a desktop names it.
void NameShare(sMountedPlace &place, const sMount &mount)
{
    sMount named;
    named.options = mount.source.substr(mount.source.find(':') + 1);
    const auto first = [&](std::initializer_list<std::string_view> options) {
        std::string value;
        for (const std::string_view option : options)
            if (value.empty())
                value = Unescape(named.Option(option), "%", 2, 16);
        return value;
    };
    place.source = first({"server", "host"});
    place.label = first({"share", "volume", "prefix"});
}

// Nothing for what belongs to the system, and where no folder is to be had.
std::optional<sMountedPlace> PlaceAt(const sMount &mount, const std::map<dev_t, std::string> &labels,
                                     const std::vector<std::string> &machinery)
{
    sMountedPlace place;
    place.path = mount.path;
    const std::optional<sMount> keeper = KeeperOf("", mount);
    place.source = keeper.value_or(mount).source;
    const dev_t device = BlockDeviceAt(place.source);
    if (mount.IsOnNetwork()) {
        place.kind = ePlace::Network;
        if (mount.HoldsShares())
            NameShare(place, mount);
    } else if (!keeper || keeper->IsInMemory()) {
        place.kind = ePlace::Memory;
    } else if (device != 0) {
        place.kind = KindOfDevice(device);
        if (const auto label = labels.find(device); label != labels.end())
            place.label = label->second;
    } else if (place.path != "/" && std::ranges::count(machinery, mount.type) != 0) {
        return std::nullopt;
    }
    const std::optional<uint64_t> size =
        device == 0 ? SizeOfFileSystemInTime(place.path) : SizeOfFileSystem(place.path);
    place.size = size.value_or(0);
    place.isOffline = !size;
    if (size && (*size == 0 || InfoOf(place.path).kind != eKind::Folder))
        return std::nullopt;
    return place;
}

} // namespace

std::vector<sMountedPlace> MountedPlaces()
{
    const std::map<dev_t, std::string> labels = LabelsOfDevices();
    const std::vector<std::string> machinery = TypesOfMachinery();
    std::vector<sMountedPlace> places;
    std::vector<std::string> seen; // a file system that is mounted in several places counts once
    for (const sMount &mount : MountsForFiles()) {
        if (std::ranges::count(seen, mount.device) != 0)
            continue;
        if (std::optional<sMountedPlace> place = PlaceAt(mount, labels, machinery)) {
            seen.push_back(mount.device);
            places.push_back(std::move(*place));
        }
    }
    return places;
}

std::string SettingsFolder()
{
    const std::string chosen = Environment("XDG_CONFIG_HOME").value_or("");
    return chosen.starts_with('/') ? chosen : HomeFolder() + "/.config";
}

std::string SharedSettingsFolder() { return "/etc/xdg"; }

std::optional<sFileSystem> FileSystemOf(const std::string &path)
{
    const sMount mount = MountOf("", path);
    struct statvfs status;
    if (statvfs(mount.path.c_str(), &status) != 0)
        return std::nullopt;
    const bool isReadOnly = (status.f_flag & ST_RDONLY) != 0;
    const std::optional<sMount> keeper = KeeperOf("", mount);
    return sFileSystem{.type = mount.type == "fuseblk" ? TypeOnDevice(mount) : mount.type,
                       .mountPath = mount.path,
                       .size = uint64_t{status.f_blocks} * status.f_frsize,
                       .free = isReadOnly ? 0 : uint64_t{status.f_bavail} * status.f_frsize,
                       .isForbidden = IsForbidden(path),
                       .isInMemory = !keeper || keeper->IsInMemory(),
                       .device = mount.device,
                       .mayBeOfWindows = mount.MayBeOfWindows()};
}

bool IsOnDisk(const std::string &path)
{
    const sMount mount = MountAbove("", path);
    const bool standsOnOneDevice = !mount.device.starts_with("0:"); // Btrfs and ZFS may stand on several
    return standsOnOneDevice || mount.type == "zfs" || BlockDeviceAt(mount.source) != 0;
}

std::string CommandToMakeOwnFolder(const std::string &path)
{
    const uid_t person = geteuid();
    for (auto above = std::filesystem::path(path).parent_path(); above.has_relative_path();
         above = above.parent_path())
        if (struct stat status; person != 0 && stat(above.c_str(), &status) == 0 && status.st_uid == person)
            return {};

    std::string quoted;
    for (const char c : path) {
        char octal[] = "'$'\\000''";
        if (c == '\'' || c == '\\') // fish reads both within quotes
            quoted += std::string("'\\") + c + '\'';
        else if (static_cast<unsigned char>(c) >= ' ' && c != '\x7f')
            quoted += c;
        else if (std::snprintf(octal, sizeof octal, "'$'\\%03o''", c) > 0) // a terminal takes it for a key
            quoted += octal;
    }
    return "pkexec install -d -o " + std::to_string(getuid()) + " '" + quoted + "'";
}

} // namespace tessaro::platform
