// The forms of an XFS folder. Where the volume has file types, each name is followed by one byte for that.
//
//   short form     in the inode: u8 count, u8 "wide", the parent; then u8 length, u16 offset, name, inode.
//                  Inode numbers have 8 bytes when "wide" is not 0, else 4.
//   data block     "XD2D" and a header of 16 bytes, or "XDD3" and 64, with the block's own sector at 8 and
//                  its folder at 40. Items follow at multiples of 8, each ending in its offset as u16:
//                  an entry (u64 inode, u8 length, name) or a free region (FF FF, u16 length).
//   single block   "XD2B" or "XDB3": a data block that ends in its index, pairs of u32 hash and
//                  u32 offset / 8, their u32 count, and 4 bytes more
//   version 1      FE EB at 8, u16 count at 12; from 32 on u32 hash, u16 offset, u8 length, u8; at the offset
//                  u64 inode and the name

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace tessaro {

struct sXfsDirEntry {
    uint64_t inode;
    std::string_view name; // in the bytes that were parsed
    uint32_t at = 0;       // in its block
};

struct sXfsDirEntries {
    std::vector<sXfsDirEntry> list;
    uint64_t end = 0;     // of what was understood
    bool isWhole = false; // else the list has what stands before the damage
};

// --- Short form

enum class eXfsShortform {
    Plain,
    Typed,  // with file types
    Padded, // the parent at 4; an entry is u8 length, 7 bytes, name, inode, 3 bytes
};

inline uint32_t GetXfsShortformWidth(cByteView fork) { return fork.U8(1) != 0 ? 8 : 4; }
uint64_t ReadXfsShortformNumber(cByteView fork, uint64_t at);
uint64_t ReadXfsShortformParent(cByteView fork, eXfsShortform layout);
// Entries have to lie inside, have a name without zeros, and offsets that rise.
sXfsDirEntries ReadXfsShortform(cByteView fork, eXfsShortform layout);
// The layout of a folder without file types; nothing when neither holds.
std::optional<eXfsShortform> CheckXfsShortformLayout(cByteView fork);

// --- Blocks

enum class eXfsDirBlock { None, Single, Data, Version1Leaf, Version1Node };

// A view that ends with the block, as far as its size is known.
struct sXfsDirBlock {
    cByteView bytes;

    eXfsDirBlock GetForm() const;
    bool IsVersion5() const { return bytes.U8(3) == '3'; }
    uint32_t GetHeaderSize() const { return IsVersion5() ? 64 : 16; }
    // These two are 0 before version 5.
    uint64_t GetOwnSector() const { return IsVersion5() ? bytes.U64Be(8) : 0; }
    uint64_t GetOwner() const { return IsVersion5() ? bytes.U64Be(40) : 0; }

    // By the items, for as long as each ends in its own offset.
    sXfsDirEntries ReadItems(bool hasFileTypes) const;
    // Of a single block, by its index; `end` is where that begins.
    sXfsDirEntries ReadIndexed() const;
    sXfsDirEntries ReadVersion1Leaf() const;
    // Whichever of these the form asks for.
    sXfsDirEntries ReadEntries(bool hasFileTypes) const;
};

constexpr uint64_t GetXfsDirEntrySize(uint64_t nameLength, bool hasFileTypes)
{
    return (11 + nameLength + hasFileTypes + 7) / 8 * 8;
}

} // namespace tessaro
