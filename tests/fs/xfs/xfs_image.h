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

// Of the log: the sectors begin with the round.
inline std::string XfsLogRecord(std::string_view uuid, uint64_t position, size_t operations, std::string body)
{
    std::string head = BigEndian(0xFEEDBABE, 4) + BigEndian(7, 4) + BigEndian(2, 4) +
                       BigEndian(body.size(), 4) + BigEndian(position, 8) + std::string(12, '\0') +
                       BigEndian(position, 4) + BigEndian(operations, 4);
    body.resize((body.size() + 511) / 512 * 512);
    for (size_t sector = 0; sector < body.size(); sector += 512) {
        head += body.substr(sector, 4);
        body.replace(sector, 4, BigEndian(7, 4));
    }
    head.resize(304);
    head += uuid;
    head += BigEndian(32768, 4);
    head.resize(512);
    return head + body;
}

// The inode had these extents when they were written. It has no room in the first record.
inline std::string XfsLogRecords(std::string_view uuid, uint64_t position, uint64_t inode,
                                 uint64_t generation, uint64_t size, const std::string &extents)
{
    using namespace std::string_literals;
    const auto operation = [](const std::string &data, char flags = 0) {
        return std::string(4, '\0') + BigEndian(data.size(), 4) + '\0' + flags + "\0\0"s + data;
    };
    const auto native = [](uint64_t number, size_t width = 8) {
        const std::string bytes = BigEndian(number, width);
        return std::string(bytes.rbegin(), bytes.rend());
    };
    const std::string head = "\x3B\x12" + native(3, 2) + native(4, 4) + native(0, 2) +
                             native(extents.size(), 2) + native(0, 4) + native(inode) + std::string(32, '\0');
    const std::string core = "NI\0\0\3"s + std::string(51, '\0') + native(size) + std::string(12, '\0') +
                             native(extents.size() / 16) + std::string(8, '\0') + native(generation) +
                             std::string(76, '\0');
    return XfsLogRecord(uuid, position, 3,
                        operation(std::string(500, '.')) + operation(head) +
                            operation(core.substr(0, 60), 4)) +
           XfsLogRecord(uuid, position, 2, operation(core.substr(60), 8) + operation(extents));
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
