// The images of make_xfs.py, and ways to change them.

#pragma once

#include "support/fs/listing.h"

#include <string>

namespace tessaro {

// Version 5 with large extent counts and times; with small ones and blocks of 1 KiB; version 4 with file
// types and sectors of 4 KiB; without file types and with folder blocks of eight blocks.
inline const auto kXfsImages = testing::Values("xfs", "xfs-1k", "xfs-v4", "xfs-v4-1k");

// In the last image the attributes of one file have outgrown the inode's list of extents.
inline bool IsUnreadAttribute(std::string_view image, std::string_view path)
{
    return image == "xfs-v4-1k" && path.find("many attributes:") != path.npos;
}

inline std::string BigEndian(uint64_t number, size_t width)
{
    std::string bytes(width, '\0');
    for (size_t i = width; i-- > 0; number >>= 8)
        bytes[i] = static_cast<char>(number);
    return bytes;
}

inline std::string XfsExtent(uint64_t fileBlock, uint64_t startBlock, uint64_t count)
{
    return BigEndian(fileBlock << 9 | startBlock >> 43, 8) + BigEndian(startBlock << 21 | count, 8);
}

// No tool writes these any more. Of 4 KiB, with the one entry "old".
inline std::string XfsVersion1Leaf(uint64_t self, uint64_t parent, uint64_t old)
{
    std::string block = BigEndian(0xFEEB0000, 12) + BigEndian(3, 2) + std::string(18, '\0');
    std::string names;
    for (const auto &[inode, name] :
         {std::pair<uint64_t, std::string>{self, "."}, {parent, ".."}, {old, "old"}}) {
        block += BigEndian(1000 + names.size(), 6) + BigEndian(name.size() << 8, 2);
        names += BigEndian(inode, 8) + name;
    }
    block.resize(1000);
    block.append(names).resize(4096);
    return block;
}

// The same, in the padded short form.
inline std::string XfsPaddedShortform(uint64_t parent, uint64_t old)
{
    return BigEndian(0x01000000, 4) + BigEndian(parent, 4) + "\3" + std::string(7, '\0') + "old" +
           BigEndian(old << 24, 7);
}

} // namespace tessaro
