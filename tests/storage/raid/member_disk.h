// A disk on which a test writes RAID metadata field by field.

#pragma once

#include "storage/raid/soft_raid_info.h"
#include "storage/tree_builder.h"
#include "support/array_images.h"

namespace tessaro {

class cMemberDisk : public cDiskWithSerial {
public:
    explicit cMemberDisk(uint64_t blocks = 8192, std::u16string serial = u"disk")
        : cDiskWithSerial(*cMemoryIO::MakeSparse(blocks * kBlockSize), std::move(serial))
    {
    }

    // The fields that follow count from this block.
    cMemberDisk &At(uint64_t block, uint64_t byte = 0)
    {
        base_ = block * kBlockSize + byte;
        return *this;
    }
    cMemberDisk &Text(uint64_t at, std::string_view text)
    {
        for (const char byte : text)
            Span()[written.emplace_back(base_ + at++)] = static_cast<uint8_t>(byte);
        return *this;
    }
    cMemberDisk &U8(uint64_t at, uint64_t value) { return Number(at, value, 1); }
    cMemberDisk &U16(uint64_t at, uint64_t value) { return Number(at, value, 2); }
    cMemberDisk &U32(uint64_t at, uint64_t value) { return Number(at, value, 4); }
    cMemberDisk &U64(uint64_t at, uint64_t value) { return Number(at, value, 8); }

    // A Linux superblock of version 1.2 for a member that begins at `start`, with its data 16 blocks further.
    cMemberDisk &Md(std::string_view name, int level, uint32_t count, uint32_t role, uint64_t blocks,
                    uint64_t start = 0)
    {
        At(start + 8).U32(0, 0xA92B4EFC).U32(4, 1).Text(16, name).Text(32, name).U32(72, uint32_t(level));
        return U32(76, 2).U32(88, 8).U32(92, count).U64(128, 16).U64(136, blocks).U64(144, 8).U16(256, role);
    }

    bool isBigEndian = false;
    std::vector<uint64_t> written; // the offsets of all bytes

private:
    cMemberDisk &Number(uint64_t at, uint64_t value, size_t size)
    {
        std::string bytes;
        for (size_t i = 0; i < size; ++i)
            bytes += static_cast<char>(value >> 8 * (isBigEndian ? size - 1 - i : i));
        return Text(at, bytes);
    }

    uint64_t base_ = 0;
};

} // namespace tessaro
