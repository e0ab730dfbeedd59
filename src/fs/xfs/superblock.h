// An XFS volume is a row of allocation groups of one size; only the last may be shorter. Each begins with a
// copy of the superblock, followed sector by sector by the head of its free space (AGF) and of its inodes
// (AGI). All numbers are big-endian.
//
//    0  "XFSB"            64  2 x u64 real-time inodes   102  u16 sector size   160  2 x u64 quota inodes
//    4  u32 block size    84  u32 blocks a group         104  u16 inode size    192  u8  folder block log
//    8  u64 blocks        88  u32 groups                 108  12  label         200  u32 features
//   32  16  UUID          96  u32 log blocks             124  u8  group log     232  u64 quota inode
//   48  u64 log start    100  u16 version
//   56  u64 root inode
//
// A block number has the group in its high bits and the block within the group in the low ones, so the
// numbers have gaps. An inode number is that of its block, followed by the bits of its place in the block.

#pragma once

#include "base/byte_view.h"

#include <array>
#include <cstdint>
#include <optional>

namespace tessaro {

// No block, no inode.
constexpr uint64_t kXfsNone = UINT64_MAX;
constexpr uint32_t kXfsLargestBlock = 65536;
constexpr uint32_t kXfsLargestInode = 2048;

// The conversions are for a sound geometry only.
struct sXfsGeometry {
    // The byte at which the volume begins in what is being read. It is negative for a volume that begins
    // before a scanned range, and so are the positions of its first blocks.
    int64_t start = 0;
    uint64_t blockCount = 0;
    uint32_t blockSize = 0;
    uint32_t dirBlockSize = 0;
    uint32_t agBlocks = 0;
    uint32_t inodeSize = 0;
    uint8_t agBlockLog = 0;

    bool IsSound() const;
    int64_t GetEnd() const { return start + static_cast<int64_t>(blockCount * blockSize); }
    uint64_t GetGroupBytes() const { return uint64_t{agBlocks} * blockSize; }

    // Nothing when the blocks do not lie in one group of the volume.
    std::optional<int64_t> PositionOfBlocks(uint64_t first, uint64_t count = 1) const;
    std::optional<int64_t> PositionOfInode(uint64_t number) const;
    // Nothing where no inode of the volume can begin.
    std::optional<uint64_t> InodeAt(uint64_t position) const;
};

struct sXfsSuperblock {
    sXfsGeometry geometry;
    std::array<uint8_t, 16> uuid = {};
    uint64_t rootInode = kXfsNone; // some copies lack it
    uint32_t agCount = 0;
    uint64_t logStart = 0; // 0 when the log is on another device
    uint32_t logBlocks = 0;
    uint32_t sectorSize = 512;
    bool hasFileTypes = false; // in the entries of folders
    // Files that no folder lists: the bitmap and the summary of the real-time device, and the quotas of
    // users, groups and projects. 0 where the superblock names none.
    std::array<uint64_t, 5> ownInodes = {};

    bool IsSound() const;
};

// Nothing unless the sector holds a sound superblock.
std::optional<sXfsSuperblock> ReadXfsSuperblock(cByteView sector);

} // namespace tessaro
