// How an ext2, ext3 or ext4 volume is laid out. It is cut into groups of blocks; each has a bitmap of its
// blocks, one of its inodes and a table of inodes, and a descriptor says where those three are. The
// superblock stands at byte 1024 and the descriptors in the blocks behind it. Some groups begin with a backup
// of both.
//
//   superblock                                      descriptor
//     0  u32  inodes          96  u32  incompatible     0  u32  block bitmap, high half at 32
//     4  u32  blocks, low    100  u32  read-only        4  u32  inode bitmap, high half at 36
//    20  u32  first block    104  16   UUID             8  u32  inode table, high half at 40
//    24  u32  log of 1 KiB   120  16   name            18  u16  flags
//    32  u32  blocks a group 206  u16  reserved descriptor blocks
//    40  u32  inodes a group 224  u32  journal's inode 28  u16  inodes never written, high at 50
//    56  u16  EF53           254  u16  descriptor size      336  u32  blocks, high
//    88  u16  inode size     260  u32  first meta group     372  u8   log of groups in a flex group
//    90  u16  this group     264  u32  creation time        620, 640  u32  inodes of project quota, orphans
//    76  u32  revision; 0 does not number the groups
//   253  u8   1 when from 268 on the journal's inode is repeated: 60 bytes of pointers or extents, then its
//             size u32, high half first

#pragma once

#include "fs/unix/inode.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro {

constexpr uint16_t kExtMagic = 0xEF53;
constexpr uint32_t kExtSuperblockOffset = 1024;
constexpr uint32_t kExtSuperblockSize = 1024;
// Petabytes; a superblock that claims more is damaged.
constexpr uint32_t kMostExtGroups = 1 << 24;
// The first groups that have a backup, however sparse the backups are.
constexpr std::array<uint32_t, 7> kExtBackupGroups = {1, 3, 5, 7, 9, 25, 49};

using cExtUuid = std::array<uint8_t, 16>;

struct sExtGroup;

struct sExtSuperblock {
    uint64_t blockCount = 0;
    uint32_t inodeCount = 0;
    uint32_t firstDataBlock = 0;
    uint32_t blockSize = 0;
    uint32_t blocksPerGroup = 0;
    uint32_t inodesPerGroup = 0;
    uint32_t inodeSize = 0;
    uint32_t group = 0; // in which this copy stands
    bool hasGroupNumber = true;
    uint32_t descriptorSize = 32;
    bool hasOddDescriptorSize = false; // below 32 or above 512, as no tool writes it
    uint32_t reservedDescriptorBlocks = 0;
    uint32_t groupsPerFlexGroup = 0;        // 0 when every group holds its own metadata
    std::optional<uint32_t> firstMetaGroup; // from this block of descriptors on they stand with their groups
    bool hasSparseBackups = false;
    bool hasClusters = false; // a bit of a block bitmap stands for several blocks
    bool hasAttributeInodes = false;
    bool needsJournal = false; // as long as it is mounted
    uint32_t creationTime = 0;
    uint32_t lastCheck = 0; // when its structures were last checked as a whole
    uint32_t journalInode = 0;
    std::optional<sInodeInfo> journal{}; // what is repeated of that inode, in case it is lost
    std::array<uint32_t, 2> nameless{};  // inodes above the reserved ones that belong to the file system
    cExtUuid uuid{};
    std::array<uint8_t, 16> name{};

    uint32_t GetGroupCount() const;
    uint64_t GetFirstBlockOf(uint64_t ofGroup) const { return firstDataBlock + ofGroup * blocksPerGroup; }
    bool HasSuperblockIn(uint64_t ofGroup) const;
    uint32_t GetInodeTableBlocks() const;
    // The first blocks of that table. The formatter leaves the others as they were, and the driver may take
    // hours until it has blanked them.
    uint32_t GetWrittenTableBlocks(const sExtGroup &ofGroup) const;

    uint32_t GetDescriptorsPerBlock() const { return blockSize / descriptorSize; }
    uint32_t GetDescriptorBlockCount() const;
    // How many of them follow the superblock and its backups.
    uint32_t GetLeadingDescriptorBlocks() const;
    // The first block of a group behind its superblock, if it has one.
    uint64_t GetBlockBehindSuperblock(uint64_t ofGroup) const;
    // The copies of a descriptor block that stands with its groups, the original first.
    std::array<uint64_t, 3> GetMetaGroupBlocks(uint32_t descriptorBlock) const;
    // Where a block of descriptors stands that belongs to the superblock in that group.
    uint64_t GetDescriptorBlock(uint32_t descriptorBlock, uint32_t ofGroup) const;
};

// Nothing unless the numbers agree with each other. The first 512 bytes decide.
std::optional<sExtSuperblock> ReadExtSuperblock(cByteView bytes);

// Blocks; 0 where it is not known.
struct sExtGroup {
    uint64_t blockBitmap = 0;
    uint64_t inodeBitmap = 0;
    uint64_t inodeTable = 0;
    bool hasUnwrittenInodes = false; // no inode was ever used, and their bitmap holds anything
    bool hasUnwrittenBlocks = false; // the same for blocks
    uint32_t unwrittenInodes = 0;    // at the end of the table: anything may stand there
    uint32_t freeInodes = 0;

    bool IsPlausible(uint64_t blockCount) const;
};

// The view is as long as the descriptor.
sExtGroup ReadExtDescriptor(cByteView bytes);

// Where the formatter puts the inode table of a group; 0 when that cannot be told.
uint64_t GuessInodeTableBlock(const sExtSuperblock &superblock, uint32_t group);

// Forgets the bitmaps that cannot be where their descriptors say, and guesses such inode tables. False when
// there was any.
bool CheckGroupDescriptors(const sExtSuperblock &superblock, std::vector<sExtGroup> &groups);

} // namespace tessaro
