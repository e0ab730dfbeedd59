// Block devices as the kernel shows them below /sys: a folder for each disk, partition and mapped device.

#pragma once

#include "platform/drives.h"
#include "platform/write_count.h"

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
    // Those whose folders, or links to them, are in this folder.
    static std::vector<cBlockDevice> AllIn(const std::filesystem::path &folder);

    bool operator==(const cBlockDevice &) const = default;
    explicit operator bool() const { return !folder_.empty(); }

    std::string Name() const { return folder_.filename(); }
    // The disk that it is a partition of, or itself.
    cBlockDevice Disk() const;
    // Whether it lies on a disk, and not in memory, in a file or on something optical.
    bool IsOnDisk() const;
    // Whether its data comes from a program, which may keep it anywhere, or from a pool that names no disks.
    bool HidesItsParts() const;
    uint64_t Start() const; // in bytes on its disk
    uint64_t Size() const;
    // No two disks, nor two media in one drive, ever have the same since the machine was started.
    uint64_t Sequence() const;
    // Whether the disk that had this sequence number can still be read.
    bool IsThere(uint64_t sequence) const;
    sDriveInfo Info() const;

    // To a range of it, in bytes: without what went to partitions elsewhere.
    sWriteCount CountWrites(uint64_t start, uint64_t size) const;

    // What it is made of: the members of an array, the partition below an encrypted volume. Empty for a disk
    // and its partitions.
    std::vector<cBlockDevice> Parts() const;
    // The file that it shows as a device.
    std::string BackingFile() const;

private:
    bool IsUnlockedVolume() const;
    int64_t CountWrites() const;

    std::filesystem::path folder_; // the real one, which tells how the device is connected
};

} // namespace tessaro::platform
