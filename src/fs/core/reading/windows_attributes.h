// The attributes that NTFS and ReFS keep for a file.

#pragma once

#include "fs/core/fs_object.h"

#include <cstdint>

namespace tessaro {

// The fs_attribute bits for those that people know.
inline uint32_t AttributesFromWindows(uint32_t flags)
{
    constexpr struct {
        uint32_t flag;
        uint32_t attribute;
    } kKnown[] = {{0x1, fs_attribute::kReadOnly},
                  {0x2, fs_attribute::kHidden},
                  {0x4, fs_attribute::kSystem},
                  {0x800, fs_attribute::kCompressed},
                  {0x4000, fs_attribute::kEncrypted}};
    uint32_t attributes = 0;
    for (const auto &known : kKnown)
        attributes |= (flags & known.flag) != 0 ? known.attribute : 0;
    return attributes;
}

} // namespace tessaro
