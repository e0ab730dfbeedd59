// A loop device is no disk's own. Whoever has it open, if only for reading, can exchange the file behind it,
// even while it is mounted; a program in the new file could then make them root. Most of what is made of a
// loop device passes that on.

#include "platform/disks/given_out.h"

#include <filesystem>
#include <fstream>

#include <sys/sysmacros.h>

namespace tessaro::platform {
namespace {

namespace fs = std::filesystem;

// dm-crypt passes nothing on, so an unlocked container may lie in a file. Of what cryptsetup makes, dm-verity
// does.
bool IsDecrypted(const fs::path &device)
{
    std::string kind;
    std::getline(std::ifstream(device / "dm/uuid"), kind);
    return kind.starts_with("CRYPT-") && !kind.starts_with("CRYPT-VERITY-");
}

// The path is that of the device's folder or of a link to it.
bool IsOwnFolder(const fs::path &path)
{
    std::error_code error;
    const fs::path device = fs::canonical(path, error);
    if (error)
        return false;
    if (fs::exists(device / "partition", error))
        return IsOwnFolder(device.parent_path());
    if (!device.parent_path().native().ends_with("/devices/virtual/block") || IsDecrypted(device))
        return true;
    bool isMade = false; // of other devices
    for (fs::directory_iterator part(device / "slaves", error), end; part != end; part.increment(error)) {
        if (!IsOwnFolder(part->path()))
            return false;
        isMade = true;
    }
    return isMade && !error;
}

} // namespace

bool IsDisksOwn(uint64_t device, const std::string &root)
{
    return IsOwnFolder(root + "/sys/dev/block/" + std::to_string(major(device)) + ':' +
                       std::to_string(minor(device)));
}

} // namespace tessaro::platform
