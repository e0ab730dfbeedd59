#include "platform/drives/foundations.h"

#include <algorithm>
#include <sstream>

#include <sys/xattr.h>

namespace tessaro::platform {
namespace {

namespace fs = std::filesystem;

// The folders that a pool of mergerfs joins, for its source may be any name. It tells them as
// "/mnt/a=RW:/mnt/b=NC,4G".
std::vector<std::string> BranchesOfPool(const std::string &root, const sMount &mount)
{
    std::string text(65536, 0);
    const ssize_t length = getxattr((root + mount.path + "/.mergerfs").c_str(), "user.mergerfs.branches",
                                    text.data(), text.size());
    text.resize(static_cast<size_t>(std::max<ssize_t>(length, 0)));
    std::vector<std::string> branches;
    std::istringstream list(text);
    for (std::string branch; std::getline(list, branch, ':');)
        branches.push_back(branch.substr(0, branch.rfind('=')));
    return branches;
}

// The folders, or the image file, to which a file system without a device passes on what is written to it.
// None when it does not tell.
std::vector<std::string> StoresOf(const std::string &root, const sMount &mount)
{
    std::vector<std::string> stores{mount.source};
    if (mount.type == "autofs") // its source lists what it is to mount
        return {};
    if (mount.type == "overlay") // the lower folders are only read
        stores = {mount.Option("upperdir")};
    else if (mount.type == "fuse.mergerfs")
        stores = BranchesOfPool(root, mount);

    const bool areAllThere = std::ranges::all_of(stores, [&](const std::string &path) {
        const eKind kind = path.starts_with('/') ? InfoOf(root + path).kind : eKind::Missing;
        return kind == eKind::Folder || kind == eKind::File;
    });
    return areAllThere ? stores : std::vector<std::string>();
}

} // namespace

sMount MountOf(const std::string &root, const std::string &path)
{
    std::error_code error;
    fs::path real = fs::weakly_canonical(root + path, error);
    if (error) // below a folder that the person may not enter
        real = root + path;
    return MountAbove(root, real.native().substr(root.size()));
}

sMount MountAbove(const std::string &root, const std::string &path)
{
    sMount nearest;
    for (sMount &mount : ReadMountTable(root + "/proc/self/mountinfo"))
        if (mount.path.size() >= nearest.path.size() && IsInside(path, mount.path))
            nearest = std::move(mount);
    return nearest.HoldsShares() ? nearest.ShareWith(path) : nearest;
}

std::optional<sMount> KeeperOf(const std::string &root, const sMount &mount)
{
    if (mount.type != "overlay")
        return mount;
    const std::vector<std::string> stores = StoresOf(root, mount);
    if (stores.empty())
        return std::nullopt;
    const sMount keeper = MountOf(root, stores.front());
    if (keeper.type == "overlay") // it covers its own upper folder
        return std::nullopt;
    return keeper;
}

std::vector<cBlockDevice> DevicesBelow(const std::string &root, const sMount &mount)
{
    // A file system that can span devices has a number of its own, and names one of them.
    cBlockDevice device;
    std::error_code error;
    if (!mount.device.starts_with("0:"))
        device = cBlockDevice::ByNumber(root, mount.device);
    else if (mount.source.starts_with("/dev/"))
        device = cBlockDevice::ByName(root, fs::canonical(root + mount.source, error).filename());
    if (!device)
        return {};

    for (fs::directory_iterator spanning(root + "/sys/fs/btrfs", error), end; !error && spanning != end;
         spanning.increment(error)) {
        std::vector<cBlockDevice> members = cBlockDevice::AllIn(spanning->path() / "devices");
        if (const auto named = std::ranges::find(members, device); named != members.end()) {
            std::iter_swap(members.begin(), named);
            return members;
        }
    }
    return {device};
}

sFoundations FoundationsOf(std::vector<cBlockDevice> devices)
{
    sFoundations found;
    for (size_t i = 0; i < devices.size(); ++i) {
        const cBlockDevice device = devices[i];
        const std::vector<cBlockDevice> parts = device.Parts();
        const std::string file = device.BackingFile();
        if (!file.empty() && parts.empty())
            found.imageFiles.push_back(file);
        found.isUnknown = found.isUnknown || device.HidesItsParts();
        (parts.empty() && file.empty() ? found.devices : found.composed).push_back(device);
        for (const cBlockDevice &part : parts)
            if (std::ranges::count(devices, part) == 0)
                devices.push_back(part);
    }
    return found;
}

sFoundations FoundationsOf(const std::string &root, const sMount &mount)
{
    constexpr size_t kMostMounts = 100; // one that covers its own source leads back to itself
    sFoundations all;
    std::vector<sMount> mounts{mount};
    for (size_t i = 0; i < mounts.size(); ++i) {
        const std::vector<cBlockDevice> devices = DevicesBelow(root, mounts[i]);
        const sFoundations below = FoundationsOf(devices);
        std::ranges::copy(below.devices, std::back_inserter(all.devices));
        std::ranges::copy(below.composed, std::back_inserter(all.composed));
        all.isUnknown = all.isUnknown || below.isUnknown;

        std::vector<std::string> stores = below.imageFiles;
        if (devices.empty() && !mounts[i].IsOnNetwork() && !mounts[i].IsInMemory()) {
            stores = StoresOf(root, mounts[i]);
            all.isUnknown = all.isUnknown || stores.empty();
        }
        for (const std::string &store : stores) {
            if (InfoOf(root + store).kind != eKind::Folder)
                all.imageFiles.push_back(store);
            if (mounts.size() < kMostMounts)
                mounts.push_back(MountOf(root, store));
            else
                all.isUnknown = true;
        }
    }
    return all;
}

} // namespace tessaro::platform
