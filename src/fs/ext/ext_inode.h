// An ext inode, the extent tree that begins in it, and its extended attributes.
//
//   inode                                                     extent node
//     0  u16  mode          32  u32  flags                      0  u16  F30A     4  u16  room for entries
//     4  u32  size, low     40  60   pointers or extents        2  u16  entries  6  u16  depth
//     8  u32  accessed     100  u32  generation                12  ..   entries of 12 bytes
//    12  u32  changed      104  u32  attribute block, low
//    16  u32  modified     108  u32  size, high               index entry: first block of the file u32,
//    20  u32  deleted      118  u16  attribute block, high      child low u32, high u16
//    26  u16  links        128  u16  bytes of further fields  leaf entry: first block of the file u32,
//    28  u32  sectors      132  u32  changed, more              length u16, start high u16, low u32
//                          136  u32  modified, more
//                          140  u32  accessed, more
//                          behind those: attributes
//
//   attribute: name length u8, prefix u8, value offset u16, value's inode u32, value size u32, hash u32, name

#pragma once

#include "fs/core/reading/extent_map.h"
#include "fs/core/reading/lost_sectors.h"
#include "fs/unix/inode.h"

#include <optional>
#include <string>

namespace tessaro {

constexpr uint32_t kExtInodeCoreSize = 128;
constexpr uint32_t kExtInodeTimesEnd = 144;
constexpr uint32_t kExtAreaOffset = 40;
constexpr uint32_t kExtAreaSize = 60;

namespace ext_flag {
constexpr uint32_t kEncrypted = 0x800;
constexpr uint32_t kCountsBlocks = 0x40000; // in place of sectors
constexpr uint32_t kExtents = 0x80000;
constexpr uint32_t kHoldsAttribute = 0x200000;
constexpr uint32_t kInlineData = 0x10000000;
} // namespace ext_flag

// An inode of 128 bytes will do; times after 2038 stand behind those.
sInodeInfo ReadExtInode(cByteView bytes);
inline uint32_t GetExtInodeFlags(cByteView bytes) { return bytes.U32(32); }
// Differs between the files that have had one inode number.
inline uint32_t GetExtInodeGeneration(cByteView bytes) { return bytes.U32(100); }

class cExtentNode {
public:
    static constexpr uint32_t kEntrySize = 12; // the header's too

    explicit cExtentNode(cByteView bytes) : bytes_(bytes) {}

    // It has the magic, and its entries lie in the view.
    bool IsValid() const
    {
        return bytes_.U16(0) == 0xF30A && GetCount() <= GetRoom() && bytes_.Has(0, GetUsedBytes());
    }
    uint32_t GetCount() const { return bytes_.U16(2); }
    uint32_t GetRoom() const { return bytes_.U16(4); }
    uint32_t GetDepth() const { return bytes_.U16(6); }
    uint32_t GetUsedBytes() const { return (GetCount() + 1) * kEntrySize; }

    uint32_t GetLogicalBlock(uint32_t i) const { return Entry(i).U32(0); }
    // As it stands in a leaf: above 32768 it is that much more than the length of an unwritten extent.
    uint32_t GetRawLength(uint32_t i) const { return Entry(i).U16(4); }
    bool IsWritten(uint32_t i) const { return GetRawLength(i) <= kLongestExtent; }
    uint32_t GetLength(uint32_t i) const { return GetRawLength(i) - (IsWritten(i) ? 0 : kLongestExtent); }
    // The first block of an extent, or the child of an index entry.
    uint64_t GetBlock(uint32_t i) const
    {
        const cByteView entry = Entry(i);
        return GetDepth() == 0 ? uint64_t{entry.U16(6)} << 32 | entry.U32(8)
                               : uint64_t{entry.U16(8)} << 32 | entry.U32(4);
    }

    // Whether the entry lies in a sector that the copy of a failing disk has lost.
    bool IsLost(uint32_t i) const { return HasLostSector(bytes_, (i + 1) * kEntrySize, kEntrySize); }

private:
    static constexpr uint32_t kLongestExtent = 32768;

    cByteView Entry(uint32_t i) const { return bytes_.Sub((i + 1) * kEntrySize, kEntrySize); }

    cByteView bytes_;
};

// The runs up to the file's size, which may end in a hole. What a broken node or extent should have mapped is
// a gap that ends a read: then the map has eGaps::Lost. Nothing when the root is none.
std::optional<cExtentMap> MapExtentTree(const sInodeInfo &inode, const sUnixFormat &format,
                                        const cReadVolume &read);
// The same up to the end of the last extent, or up to `most` bytes.
std::optional<cExtentMap> MapExtentTree(const sInodeInfo &inode, uint64_t most, const sUnixFormat &format,
                                        const cReadVolume &read);

struct sExtAttribute {
    std::string name; // with its prefix
    uint32_t size = 0;
    uint32_t valueInode = 0; // holds the value, unless it is 0
    cByteView value;         // empty when it does not lie in the attributes' area
};

// Those of the attribute block, then those in the inode. False from the callback ends the one of the two.
void ReadXattrs(cByteView inode, uint32_t blockSize, const cReadVolume &read,
                const std::function<bool(const sExtAttribute &)> &onAttribute);

} // namespace tessaro
