// Where files can be kept: the file systems that are mounted, and the folders of settings.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tessaro::platform {

// A place where files can be kept: a mounted file system that is not the system's own machinery.
struct sMountedPlace {
    enum class eKind { Fixed, Removable, Optical, Network, Memory };

    std::string path;
    eKind kind = eKind::Fixed;
    std::string source; // the device, or the address of a network share
    std::string label;  // its own name, if it has one
    uint64_t size = 0;
    bool isOffline = false; // its server did not answer in time, so the size is not known
};
std::vector<sMountedPlace> MountedPlaces();

// Where programs keep settings: those of the person, and those that hold for everyone.
std::string SettingsFolder();
std::string SharedSettingsFolder();

// The file system that holds a path, or would hold it.
struct sFileSystem {
    std::string type; // as the system calls it: "ext4", "vfat", "ntfs3"
    std::string mountPath;
    uint64_t size = 0;
    uint64_t free = 0; // for the person, which is less than for the administrator; 0 when it is read-only
    bool isForbidden = false;    // the person may not write at the path
    bool isInMemory = false;     // all that is saved there is gone when the computer is switched off
    std::string device;          // its number as long as it is mounted, also where it is mounted twice
    bool mayBeOfWindows = false; // a share, whose server may run Windows
};
std::optional<sFileSystem> FileSystemOf(const std::string &path);

// Whether the path stands on a disk of this machine, as far as can be told without asking the place itself.
bool IsOnDisk(const std::string &path);

// For a terminal. It makes a folder that belongs to the person where only the administrator may write. Empty
// below the person's own folders: there any program of theirs could lead the command to another folder.
std::string CommandToMakeOwnFolder(const std::string &path);

} // namespace tessaro::platform
