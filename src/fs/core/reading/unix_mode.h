// What the mode of a Unix inode says of its object.

#pragma once

#include "fs/core/fs_object.h"

#include <cstdint>
#include <optional>

namespace tessaro {

// Nothing for devices, pipes and sockets, which are not listed and are no damage; Bad for a type that does
// not exist.
constexpr std::optional<eFsObject> KindOfUnixMode(uint32_t mode)
{
    switch (mode & 0xF000) {
    case 0x4000:
        return eFsObject::Folder;
    case 0x8000:
        return eFsObject::File;
    case 0xA000:
        return eFsObject::Link;
    case 0x1000:
    case 0x2000:
    case 0x6000:
    case 0xC000:
        return std::nullopt;
    default:
        return eFsObject::Bad;
    }
}

// The owner's rights, and whether it is a file of several names.
constexpr uint32_t AttributesOfUnixMode(uint32_t mode, uint32_t linkCount)
{
    const bool isHardLinked = linkCount > 1 && KindOfUnixMode(mode) == eFsObject::File;
    return (mode >> 6 & 7) | (isHardLinked ? fs_attribute::kHardLinked : 0);
}

} // namespace tessaro
