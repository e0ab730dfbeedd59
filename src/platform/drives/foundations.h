// What a mounted file system stands on: devices, an image file, or folders of other file systems.

#pragma once

#include "platform/drives/block_device.h"
#include "platform/drives/mount_table.h"

#include <optional>

namespace tessaro::platform {

// The file system that holds a path, which need not exist.
sMount MountOf(const std::string &root, const std::string &path);
// The same without following links, which asks nothing of a file system that may not answer.
sMount MountAbove(const std::string &root, const std::string &path);
// The one that keeps what is written to a file system: itself, or what the upper folder of an overlay lies
// in. Nothing when that is out of sight, as it is in some live systems.
std::optional<sMount> KeeperOf(const std::string &root, const sMount &mount);

// What a file system is mounted from: none for a network share and the like, several for one that spans them,
// the first of which is the one that was named.
std::vector<cBlockDevice> DevicesBelow(const std::string &root, const sMount &mount);

struct sFoundations {
    std::vector<cBlockDevice> devices;  // disks and partitions
    std::vector<cBlockDevice> composed; // what was passed on the way down to them
    std::vector<std::string> imageFiles;
    bool isUnknown = false; // there is more, and it may be anywhere
};

// Below arrays, pools and encryption, down to image files.
sFoundations FoundationsOf(std::vector<cBlockDevice> devices);
// Where that lands what is written to a file system: also below image files and the folders of others.
sFoundations FoundationsOf(const std::string &root, const sMount &mount);

} // namespace tessaro::platform
