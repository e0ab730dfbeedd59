// How a UFS volume is laid out: UFS1 and UFS2 in either byte order, and the variant of Snap servers, which is
// UFS1 without a magic and with inodes and folder entries of its own.
//
// The volume is counted in fragments and cut into cylinder groups. Each holds a copy of the superblock, a
// header with the map of its free fragments, and a table of inodes.
//
//   superblock, u32 unless noted
//     8  fragment of its copy in a group    44  groups              188  fragments a group
//    12  fragment of the group's header     48  block size          212  last mount path, 468 bytes
//    16  fragment of the inode table        52  fragment size       680  name, 32 bytes
//    24  stagger of UFS1, 28 its mask       56  fragments a block   712  u64 id for the system
//    32  time, u64 at 1072                 144  u64 id             1372  magic
//    36  fragments, u64 at 1080            184  inodes a group
//    40  fragments for data

#pragma once

#include "fs/unix/inode.h"

#include <optional>

namespace tessaro {

constexpr uint32_t kUfsSuperblockSize = 1536;
constexpr uint32_t kSnapSuperblockOffset = 16384;

// Where the fields of an inode stand. All have the mode at 0 and the number of links at 2.
struct sUfsInodeLayout {
    uint32_t inodeSize;
    uint32_t width; // of times, pointers and the count of blocks
    uint32_t size, accessed, modified, changed, pointers, blocks;
};
constexpr sUfsInodeLayout kUfs1Inode{128, 4, 8, 16, 24, 32, 40, 104};
constexpr sUfsInodeLayout kUfs2Inode{256, 8, 16, 32, 40, 48, 112, 24};
constexpr sUfsInodeLayout kSnapInode{128, 4, 8, 32, 40, 48, 56, 120};

sInodeInfo ReadUfsInode(cByteView bytes, const sUfsInodeLayout &layout, bool isBigEndian);

struct sUfsGeometry {
    eFsType type = eFsType::Ufs;
    uint32_t version = 0;
    uint32_t fragmentSize = 0;
    uint32_t blockSize = 0;
    uint32_t fragmentsPerGroup = 0;
    uint32_t inodesPerGroup = 0;
    uint32_t groupCount = 0;
    uint32_t headerFragment = 0; // these two from the base of a group
    uint32_t inodeTableFragment = 0;
    uint32_t staggerOffset = 0; // UFS1 moves the base of each group a little further into it
    uint32_t staggerMask = 0;
    uint64_t fragmentCount = 0;

    bool IsBigEndian() const { return type == eFsType::UfsBigEndian; }
    // Only of a sound geometry may the places below be asked.
    bool IsSound() const;
    const sUfsInodeLayout &GetInodeLayout() const;
    sUnixFormat GetFormat() const
    {
        return {.type = type,
                .unitSize = fragmentSize,
                .blockSize = blockSize,
                .pointerSize = GetInodeLayout().width,
                .volumeBytes = fragmentCount * fragmentSize};
    }

    // In bytes, from the volume's first one.
    uint64_t GetGroupSize() const { return uint64_t{fragmentsPerGroup} * fragmentSize; }
    uint64_t GetGroupBase(uint32_t group) const;
    uint64_t GetHeaderOffset(uint32_t group) const;
    uint64_t GetInodeTableOffset(uint32_t group) const;
};

// 1 or 2 by the magic of a superblock in that byte order, else 0.
uint32_t GetUfsVersion(cByteView superblock, bool isBigEndian);
// Nothing when the geometry is not sound, or the magic is missing where the type has one.
std::optional<sUfsGeometry> ReadUfsSuperblock(cByteView superblock, eFsType type);
// The same for all copies of a superblock that has an id; else it is made of times and sizes.
uint64_t GetUfsVolumeId(cByteView superblock, eFsType type);

// Where the map of free fragments begins in the header of a group, of which 1024 bytes are needed; nothing
// when it is no header.
std::optional<uint32_t> FindUfsFreeMap(cByteView header, bool isBigEndian);
// The same for the map of the inodes in use.
struct sUfsInodeMap {
    uint32_t offset; // from the header
    uint32_t freeInodes;
    uint32_t writtenInodes; // anything may stand behind them in the table
};
std::optional<sUfsInodeMap> FindUfsInodeMap(cByteView header, const sUfsGeometry &geometry);

} // namespace tessaro
