// Where the data of an XFS fork lies. An extent record has 128 bits:
//
//   1 unwritten   54 offset in the file, in blocks   52 first block   21 blocks
//
// The records stand in the inode while they fit, and else in the leaves of a bmap B+tree:
//
//   root in the inode   u16 level, u16 count, as many keys of 8 bytes as would fit, then the pointers
//   block               "BMAP", u16 level, u16 count, u64 left and u64 right sibling, then records, or keys
//                       and pointers. "BMA3" (version 5) has a header of 72 bytes, with the owner at 56.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "fs/xfs/inode.h"
#include "fs/xfs/superblock.h"

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace tessaro {

constexpr uint64_t kXfsExtentSize = 16;
// From this offset on a folder keeps its index, not its entries.
constexpr uint64_t kXfsFolderDataEnd = uint64_t{1} << 35;
// On version 5, before the bytes of a link's target or an attribute's value that has blocks of its own.
constexpr uint32_t kXfsRemoteHeader = 56;

// Fills the buffer from a position as the geometry gives it, or answers false.
using cXfsRead = std::function<bool(int64_t position, std::span<uint8_t> buffer)>;

struct sXfsExtent {
    bool isUnwritten; // reserved, and reads as zeros
    uint64_t fileBlock;
    uint64_t startBlock;
    uint32_t blockCount;
};
sXfsExtent UnpackXfsBmbtRecord(cByteView record);

// The first records of a fork; nothing when it has no room for so many. What follows them is stale.
std::optional<cByteView> TakeXfsExtents(cByteView fork, uint64_t count);

// What a record does that begins before the end of the one before it.
enum class eXfsOverlap { Fails, Replaces };

// The runs of a fork of that size, holes included; without a size, up to the end of the last record. What
// lies before position 0 is lost. Nothing when a record is empty or lies outside the volume.
std::optional<cExtentMap> MapXfsExtents(cByteView records, const sXfsGeometry &geometry,
                                        std::optional<uint64_t> size,
                                        eXfsOverlap overlap = eXfsOverlap::Fails);

// The target of a link that is too long for its inode; empty when it cannot be read.
std::string ReadXfsRemoteLink(const cExtentMap &runs, uint64_t size, bool hasHeaders, uint32_t blockSize,
                              const cXfsRead &read);

// --- The bmap B+tree

struct sXfsBmapBlock {
    uint16_t level = 0;
    uint64_t owner = 0; // the inode; 0 before version 5
    uint64_t left = kXfsNone;
    uint64_t right = kXfsNone;
    uint64_t firstChild = 0; // above the leaves
    cByteView records = {};  // of a leaf
};
// The view ends with the block: where the pointers stand depends on its size.
std::optional<sXfsBmapBlock> ReadXfsBmapBlock(cByteView block);

struct sXfsBmapRoot {
    uint16_t level = 0;
    // Blocks that may be children, the most likely first.
    std::vector<uint64_t> candidates;
};
// Without an attribute fork the first pointer's place depends on the size of the inode: there is a candidate
// for each of these sizes. With one, the other pointers follow in case the first is damaged.
sXfsBmapRoot ReadBmapRoot(const sXfsInode &inode, uint32_t leastInodeSize, uint32_t mostInodeSize);
// The same from a fork that is no longer called a tree. How much room it had is forgotten with that, so any
// number behind the keys may be a child. Without candidates when it was no tree.
sXfsBmapRoot ReadFreedBmapRoot(cByteView fork);

// Yields the block at a position. Its records stay until the next call.
using cXfsBmapSource = std::function<std::optional<sXfsBmapBlock>(int64_t position)>;

// The records of all leaves, by the first candidate that leads to a whole chain of them. Leaves behind
// `fileEnd` are not needed.
std::optional<std::vector<uint8_t>> WalkBmapTree(const sXfsBmapRoot &root, uint64_t inode, uint64_t fileEnd,
                                                 const sXfsGeometry &geometry, const cXfsBmapSource &source);

} // namespace tessaro
