// Block devices as the kernel shows them below /sys: a folder for each disk, partition and mapped device.

#pragma once

#include "platform/drives.h"
#include "platform/drives/mount_table.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace tessaro::platform {

class cBlockDevice {
public:
    // No device.
    cBlockDevice() = default;
    // The device of a folder, or of a link to it; no device when there is none.
    explicit cBlockDevice(const std::filesystem::path &folder);
    static cBlockDevice ByName(const std::string &root, const std::string &name);
    static cBlockDevice ByNumber(const std::string &root, const std::string &number); // "8:1"
    // All disks that have a medium, and encrypted volumes that the system has unlocked, in the order in which
    // people count them.
    static std::vector<cBlockDevice> Disks(const std::string &root);
    // Disks, partitions and mapped devices, with or without a medium.
    static std::vector<cBlockDevice> All(const std::string &root);

    bool operator==(const cBlockDevice &) const = default;
    explicit operator bool() const { return !folder_.empty(); }

    std::string Name() const { return folder_.filename(); }
    // The disk that it is a partition of, or itself.
    cBlockDevice Disk() const;
    // Whether it lies on a disk, and not in memory, in a file or on something optical.
    bool IsOnDisk() const;
    uint64_t Start() const; // in bytes on its disk
    uint64_t Size() const;
    // No two disks, nor two media in one drive, ever have the same since the machine was started.
    uint64_t Sequence() const;
    // Whether the disk that had this sequence number can still be read.
    bool IsThere(uint64_t sequence) const;
    sDriveInfo Info() const;

    // What it is made of: the members of an array, the partition below an encrypted volume. Empty for a disk
    // and its partitions.
    std::vector<cBlockDevice> Parts() const;
    // The file that it shows as a device.
    std::string BackingFile() const;

private:
    bool IsUnlockedVolume() const;

    std::filesystem::path folder_; // the real one, which tells how the device is connected
};

// The file system that holds a path, which need not exist.
sMount MountOf(const std::string &root, const std::string &path);

// What a file system is mounted from: none for a network share and the like, several for one that spans them,
// the first of which is the one that was named.
std::vector<cBlockDevice> DevicesBelow(const std::string &root, const sMount &mount);

struct sFoundations {
    std::vector<cBlockDevice> devices;
    // What was passed on the way down.
    std::vector<cBlockDevice> composed;
    std::vector<std::string> imageFiles; // with the root
};

// The disks and partitions that it finally stands on, below arrays, pools, encryption and image files.
sFoundations FoundationsOf(const std::string &root, const sMount &mount);

} // namespace tessaro::platform
