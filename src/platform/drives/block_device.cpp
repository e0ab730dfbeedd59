#include "platform/drives/block_device.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>

namespace tessaro::platform {
namespace {

namespace fs = std::filesystem;

// What names the bus in the path of a device's folder. The first that is found counts, for a USB disk is a
// SCSI disk, too.
constexpr std::pair<std::string_view, eBus> kBuses[] = {
    {"/usb", eBus::Usb},        {"/session", eBus::Iscsi},   {"/rport-", eBus::Fibre},
    {"/fw", eBus::FireWire},    {"/end_device-", eBus::Sas}, {"/ata", eBus::Sata},
    {"/mmc_host/", eBus::Mmc},  {"/nvme", eBus::Nvme},       {"/host", eBus::Scsi},
    {"/virtio", eBus::Virtual}, {"/vbd-", eBus::Virtual},
};

// Memory, files, optical and floppy drives.
constexpr std::string_view kNotOnDisk[] = {"ram", "zram", "loop", "sr", "fd"};
// Made of other devices.
constexpr std::string_view kComposed[] = {"dm-", "md"};
// Network block devices, whose server is often a program on this machine; block devices of programs; volumes
// of ZFS.
constexpr std::string_view kHidingParts[] = {"nbd", "ublk", "zd"};

bool StartsWithAny(const std::string &name, std::span<const std::string_view> starts)
{
    return std::ranges::any_of(starts, [&](std::string_view start) { return name.starts_with(start); });
}

std::string Trimmed(std::string_view text)
{
    const auto isBlank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
    while (!text.empty() && isBlank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back()))
        text.remove_suffix(1);
    return std::string(text);
}

std::string ContentOf(const fs::path &path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string TextOf(const fs::path &path) { return Trimmed(ContentOf(path)); }

uint64_t NumberOf(const fs::path &path, int base = 10)
{
    return std::strtoull(TextOf(path).c_str(), nullptr, base);
}

// The first of these files that says something.
std::string FirstTextOf(const fs::path &folder, std::initializer_list<const char *> files)
{
    for (const char *file : files)
        if (std::string text = TextOf(folder / file); !text.empty())
            return text;
    return {};
}

std::vector<fs::path> FilesIn(const fs::path &folder)
{
    std::error_code error;
    std::vector<fs::path> files;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        files.push_back(entry->path());
    return files;
}

eBus BusOf(const fs::path &disk)
{
    const auto *bus = std::ranges::find_if(
        kBuses, [&](const auto &row) { return disk.native().find(row.first) != std::string::npos; });
    if (bus == std::end(kBuses))
        return eBus::Unknown;
    return bus->second == eBus::Mmc && TextOf(disk / "device/type") == "SD" ? eBus::Sd : bus->second;
}

// The USB device that a disk belongs to; empty for other disks.
fs::path UsbDeviceOf(fs::path folder)
{
    std::error_code error;
    while (folder.has_relative_path() && !fs::exists(folder / "idVendor", error))
        folder = folder.parent_path();
    return folder.has_relative_path() ? folder : fs::path();
}

std::string SerialOf(const fs::path &disk)
{
    if (std::string serial = FirstTextOf(disk, {"serial", "device/serial"}); !serial.empty())
        return serial;
    // The page as the drive gave it: a head of four bytes, the last of which is the length.
    const std::string page = ContentOf(disk / "device/vpd_pg80");
    if (page.size() > 4)
        if (std::string serial = Trimmed(page.substr(4, static_cast<uint8_t>(page[3]))); !serial.empty())
            return serial;
    const fs::path usb = UsbDeviceOf(disk);
    return usb.empty() ? std::string() : TextOf(usb / "serial");
}

} // namespace

cBlockDevice::cBlockDevice(const fs::path &folder)
{
    std::error_code error;
    if (fs::exists(folder / "size", error)) // and not the folder of all devices, for an empty name
        folder_ = fs::canonical(folder, error);
}

cBlockDevice cBlockDevice::ByName(const std::string &root, const std::string &name)
{
    return cBlockDevice(root + "/sys/class/block/" + name);
}

cBlockDevice cBlockDevice::ByNumber(const std::string &root, const std::string &number)
{
    return cBlockDevice(root + "/sys/dev/block/" + number);
}

// By cryptsetup. What the system has made of it, such as logical volumes, is found in it as on any disk.
bool cBlockDevice::IsUnlockedVolume() const { return TextOf(folder_ / "dm/uuid").starts_with("CRYPT-"); }

std::vector<cBlockDevice> cBlockDevice::Disks(const std::string &root)
{
    std::vector<cBlockDevice> disks;
    for (const fs::path &folder : FilesIn(root + "/sys/block")) {
        const cBlockDevice disk(folder);
        const bool isWanted = !StartsWithAny(disk.Name(), kComposed) || disk.IsUnlockedVolume();
        if (disk.IsOnDisk() && isWanted && disk.Size() != 0 && NumberOf(disk.folder_ / "hidden") == 0)
            disks.push_back(disk);
    }
    std::ranges::sort(disks, {}, [](const cBlockDevice &disk) { // sdz before sdaa
        return std::pair(disk.Name().size(), disk.Name());
    });
    return disks;
}

std::vector<cBlockDevice> cBlockDevice::All(const std::string &root)
{
    return AllIn(root + "/sys/class/block");
}

std::vector<cBlockDevice> cBlockDevice::AllIn(const fs::path &folder)
{
    std::vector<cBlockDevice> devices;
    for (const fs::path &device : FilesIn(folder))
        devices.emplace_back(device);
    return devices;
}

cBlockDevice cBlockDevice::Disk() const
{
    std::error_code error;
    return fs::exists(folder_ / "partition", error) ? cBlockDevice(folder_.parent_path()) : *this;
}

bool cBlockDevice::IsOnDisk() const { return !folder_.empty() && !StartsWithAny(Disk().Name(), kNotOnDisk); }

uint64_t cBlockDevice::Start() const { return NumberOf(folder_ / "start") * 512; }

uint64_t cBlockDevice::Size() const { return NumberOf(folder_ / "size") * 512; }

uint64_t cBlockDevice::Sequence() const { return NumberOf(Disk().folder_ / "diskseq"); }

bool cBlockDevice::IsThere(uint64_t sequence) const
{
    const std::string state = TextOf(Disk().folder_ / "device/state");
    if (folder_.empty() || Size() == 0 || Sequence() != sequence || state.ends_with("offline") ||
        state == "dead")
        return false;
    const std::vector<cBlockDevice> parts = Parts();
    return parts.empty() ||
           std::ranges::any_of(parts, [](const cBlockDevice &part) { return part.IsThere(part.Sequence()); });
}

sDriveInfo cBlockDevice::Info() const
{
    const fs::path disk = Disk().folder_;
    sDriveInfo info;
    info.path = "/dev/" + Name();
    std::ranges::replace(info.path, '!', '/'); // as the kernel writes a '/' in a name
    info.size = Size();
    info.sectorSize = std::max(512U, static_cast<uint32_t>(NumberOf(disk / "queue/logical_block_size")));
    info.physicalSectorSize =
        std::max(info.sectorSize, static_cast<uint32_t>(NumberOf(disk / "queue/physical_block_size")));
    info.bus = BusOf(disk);
    info.vendor = TextOf(disk / "device/vendor");
    if (info.vendor.starts_with("0x")) // a number, of who made the controller
        info.vendor.clear();
    info.model = FirstTextOf(disk, {"device/model", "device/name", "dm/name"});
    info.revision = FirstTextOf(disk, {"device/rev", "device/firmware_rev"});
    info.serial = SerialOf(disk);
    // The kernel takes a card in a slot of its own for a disk that comes and goes.
    info.isRemovable = NumberOf(disk / "removable") != 0 || info.bus == eBus::Sd;
    if (const fs::path usb = UsbDeviceOf(disk); !usb.empty()) {
        info.usbVendor = static_cast<uint16_t>(NumberOf(usb / "idVendor", 16));
        info.usbProduct = static_cast<uint16_t>(NumberOf(usb / "idProduct", 16));
    }
    return info;
}

// The seventh number; the disk's own one counts its partitions, too.
int64_t cBlockDevice::CountWrites() const
{
    std::ifstream statistics(folder_ / "stat");
    int64_t number = 0;
    for (int i = 0; i < 7; ++i)
        statistics >> number;
    return number;
}

sWriteCount cBlockDevice::CountWrites(uint64_t start, uint64_t size) const
{
    if (folder_.empty())
        return {};
    const auto elsewhere = [&] {
        int64_t writes = 0;
        for (const cBlockDevice &partition : AllIn(folder_)) {
            if (partition &&
                (partition.Start() >= start + size || partition.Start() + partition.Size() <= start))
                writes += partition.CountWrites();
        }
        return writes;
    };
    const int64_t before = elsewhere();
    const int64_t all = CountWrites();
    return {all - elsewhere(), all - before};
}

bool cBlockDevice::HidesItsParts() const { return StartsWithAny(Disk().Name(), kHidingParts); }

std::vector<cBlockDevice> cBlockDevice::Parts() const
{
    const fs::path disk = Disk().folder_;
    const fs::path looped = BackingFile();
    if (const cBlockDevice device(disk / "subsystem" / looped.filename());
        looped.parent_path() == "/dev" && device)
        return {device};
    return AllIn(disk / "slaves");
}

std::string cBlockDevice::BackingFile() const { return TextOf(Disk().folder_ / "loop/backing_file"); }

} // namespace tessaro::platform
