// What a scan notes of the inode of a JFS file or folder. The description has what is needed of its tree:
//
//   0 fileset, 1 kind (1 folder, 2 the root is no leaf, 4 deleted), 2 the owner's rights; then
//   folder, leaf   3 parent u32, 7 the table of slots, 15 nine slots, of which the last is empty
//   folder         3 parent u32, 7 the extent of the first child page
//   file, leaf     3 the entries, each with its halves exchanged: the extent, then flags and offset
//   file           3 the extent of the first child page

#pragma once

#include "fs/jfs/format.h"

#include <array>
#include <optional>
#include <vector>

namespace tessaro::jfs_scan {

struct sInodeRec {
    static constexpr uint8_t kFolder = 1;
    static constexpr uint8_t kHasPages = 2;
    static constexpr uint8_t kDeleted = 4;

    uint64_t ownExtent = 0; // as it stands on the disk
    uint64_t size = 0;
    uint32_t number = 0;
    uint32_t modified = 0;
    uint32_t accessed = 0;
    uint32_t changed = 0;
    cByteView description;

    uint32_t GetFileset() const { return description.U8(0); }
    bool Is(uint8_t kind) const { return (description.U8(1) & kind) != 0; }
    uint32_t GetRights() const { return description.U8(2) & 7u; }
    uint32_t GetParent() const { return description.U32(3); }
    // The root of its tree, as far as walks look at it.
    std::array<uint8_t, jfs::kRootSize> MakeRoot() const;
};

jfs::sBlocks BlocksOf(uint64_t extent);

// Nothing for a sector that is no inode of a file or folder with content. The record points into the buffer.
std::optional<sInodeRec> RecogniseInode(cByteView sector, uint64_t sourceSectors,
                                        std::vector<uint8_t> &buffer);

} // namespace tessaro::jfs_scan
