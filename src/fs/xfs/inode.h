// An XFS inode: a core of 100 bytes (176 in version 3, that of version 5 volumes), and behind it the literal
// area with the data fork and, where there is one, the attribute fork.
//
//    0  "IN"                    32  access time         80  u16 attribute extents
//    2  u16 mode                40  modification time   82  u8  start of the attribute fork, in 8 bytes
//    4  u8  version             48  change time         83  u8  its format
//    5  u8  format              56  u64 size            90  u16 flags, 92 u32 generation
//    6  u16 links (version 1)   64  u64 blocks         120  u64 more flags (version 3)
//   16  u32 links               76  u32 extents        152  u64 own number (version 3)
//  112  u64 log position (version 3)                   160  16  UUID of its volume (version 3)
//
// With large extent counts, that of the data is the u64 at 24 and that of the attributes the u32 at 76.

#pragma once

#include "base/byte_view.h"

#include <cstdint>

namespace tessaro {

enum class eXfsFork : uint8_t {
    Local = 1,   // the data itself
    Extents = 2, // extent records
    Tree = 3,    // the root of a bmap B+tree
};

enum class eXfsType : uint16_t { Free = 0, Folder = 0x4000, File = 0x8000, Link = 0xA000 };

// A view; the bytes end with the inode, as far as its size is known.
struct sXfsInode {
    enum eTime { kAccessed = 32, kModified = 40, kChanged = 48, kCreated = 144 }; // the last in version 3
    static constexpr uint64_t kLargeCounts = 0x10;                                // among the further flags

    cByteView bytes;

    bool IsValid() const { return bytes.StartsWith("IN") && bytes.U8(4) >= 1 && bytes.U8(4) <= 3; }
    bool IsVersion3() const { return bytes.U8(4) == 3; }
    // 0 before version 3.
    uint64_t GetOwnNumber() const { return IsVersion3() ? bytes.U64Be(152) : 0; }
    // Deleting a file adds 1, and the next one begins anew.
    uint32_t GetGeneration() const { return bytes.U32Be(92); }
    // Empty before version 3.
    cByteView GetVolumeUuid() const { return IsVersion3() ? bytes.Sub(160, 16) : cByteView(); }

    uint16_t GetMode() const { return bytes.U16Be(2); }
    // Devices, pipes and sockets have values without a name.
    eXfsType GetType() const { return static_cast<eXfsType>(GetMode() & 0xF000); }
    uint8_t GetOwnerBits() const { return GetMode() >> 6 & 7; }
    uint32_t GetLinkCount() const { return bytes.U8(4) == 1 ? bytes.U16Be(6) : bytes.U32Be(16); }
    uint64_t GetSize() const { return bytes.U64Be(56); }
    uint64_t GetBlockCount() const { return bytes.U64Be(64); }
    // It has, or had, blocks in common with a copy that was made without writing them again.
    bool HasSharedBlocks() const { return HasFlag(kShared); }
    // Its extents lie on another device.
    bool IsRealTime() const { return (bytes.U16Be(90) & 1) != 0; }

    // Unix seconds.
    int64_t GetTime(eTime which) const
    {
        if (HasFlag(kBigTime)) // nanoseconds since 1901
            return static_cast<int64_t>(bytes.U64Be(which) / 1'000'000'000) - (int64_t{1} << 31);
        return static_cast<int32_t>(bytes.U32Be(which));
    }
    // Orders the inodes of a volume by when they were written: the place in the log, which grows as long as
    // the volume lives. Times tell less, for data gets its place some time after it was written, and a file
    // that is deleted keeps it while a program has it open; before version 3 there is nothing else.
    uint64_t GetLastWrite() const { return bytes.U64Be(IsVersion3() ? 112 : kChanged); }

    uint32_t GetCoreSize() const { return IsVersion3() ? 176 : 100; }
    bool HasAttrFork() const { return bytes.U8(82) != 0; }

    eXfsFork GetDataFormat() const { return static_cast<eXfsFork>(bytes.U8(5)); }
    cByteView GetDataFork() const
    {
        return bytes.Sub(GetCoreSize(), HasAttrFork() ? 8 * uint64_t{bytes.U8(82)} : UINT64_MAX);
    }
    uint64_t GetDataExtentCount() const { return HasFlag(kLargeCounts) ? bytes.U64Be(24) : bytes.U32Be(76); }

    eXfsFork GetAttrFormat() const { return static_cast<eXfsFork>(bytes.U8(83)); }
    cByteView GetAttrFork() const
    {
        return HasAttrFork() ? bytes.Sub(GetCoreSize() + 8 * uint64_t{bytes.U8(82)}) : cByteView();
    }
    uint64_t GetAttrExtentCount() const { return HasFlag(kLargeCounts) ? bytes.U32Be(76) : bytes.U16Be(80); }

private:
    static constexpr uint64_t kShared = 0x02;
    static constexpr uint64_t kBigTime = 0x08;

    bool HasFlag(uint64_t flag) const { return IsVersion3() && (bytes.U64Be(120) & flag) != 0; }
};

} // namespace tessaro
