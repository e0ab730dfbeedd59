// The inodes and trees of JFS, as Linux writes them (little-endian) and as AIX does (JFS2, big-endian).
// Nothing here needs a mounted volume.
//
//   extent        24 bits length in blocks, 3 high byte of the address, 4 its low u32
//   inode         512 bytes; see the table of each layout. 224: the root of its tree, 288 bytes
//   extent page   4096 bytes. 0 next leaf u64, 16 flags (2 leaf, 4 internal), 18 entries + 2 u16
//                 32 entries of 16 bytes: 0 flags, 3 high byte of the file's block, 4 its low u32, 8 extent
//   folder page   up to 4096 bytes, in slots of 32. 0 next leaf u64, 16 flags, 17 entries u8, 19 first free
//                 slot, 21 the slot of the table that lists the entries' slots in order, 24 its own extent
//   folder root   16 flags, 17 entries u8, 24 the table; slots 1 to 8
//   slots         of an internal page: the child's extent. Of a leaf: inode, next slot, length of the name,
//                 its first units. Of the rest of a name: 0 next slot, 2 thirty bytes

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"
#include "fs/core/vfs.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>

namespace tessaro::jfs {

constexpr uint32_t kInodeSize = 512;
constexpr uint32_t kInodesPerExtent = 32;
constexpr uint32_t kRootSize = 288;
constexpr uint32_t kSlotSize = 32;
constexpr uint8_t kLeafFlag = 0x02;
constexpr uint8_t kInternalFlag = 0x04;
constexpr int64_t kSuperblockSector = 64;
constexpr int64_t kSecondSuperblockSector = 120;

// An aggregate holds filesets, each with inodes of its own; the aggregate's inode 16 maps those of the first.
constexpr uint32_t kFirstFileset = 16;
constexpr uint32_t kRootInode = 2; // of a fileset
constexpr uint64_t kRootId = 0x1'0000'0001;

constexpr uint64_t MakeId(uint64_t fileset, uint32_t inode) { return fileset << 32 | inode; }
_guardchar<char16_t> NameOfFileset(uint64_t fileset);
bool IsBlockSize(uint64_t size);
// Of a page or a root of either tree.
inline bool IsLeaf(cByteView page) { return (page.U8(16) & kLeafFlag) != 0; }

struct sBlocks {
    uint64_t address = 0;
    uint32_t length = 0;

    friend bool operator==(const sBlocks &, const sBlocks &) = default;
};

struct sInode {
    uint64_t number = 0;
    uint32_t fileset = 0;
    uint64_t size = 0;
    uint32_t mode = 0;
    uint32_t links = 0;
    uint32_t parent = 0; // of a folder
    uint64_t accessed = 0;
    uint64_t modified = 0;
    uint64_t changed = 0;
    std::array<uint8_t, kRootSize> root = {};
};

// What differs between the layouts.
struct sLayout {
    struct sField {
        uint16_t at = 0;
        uint8_t bytes = 0; // 0: there is no such field
    };

    bool isBigEndian;
    sField number, fileset, size, mode, links, parent, accessed, modified, changed;
    // In the first slot of an entry: the inode, the next slot behind it, the name's length, and the name.
    uint8_t entryAt;
    uint8_t firstNameBytes;
    uint8_t bytesPerUnit;

    uint64_t Number(cByteView bytes, sField field) const;
    sBlocks GetBlocks(cByteView descriptor) const;
    sInode GetInode(cByteView bytes) const;
};

extern const sLayout kLinuxLayout;
// The room of the folder index holds two more units of the name.
extern const sLayout kLinuxLayoutWithoutIndex;
extern const sLayout kAixLayout;

struct sSuperblock {
    const sLayout *layout = nullptr;
    uint32_t blockSize = 0;
    uint64_t blockCount = 0;
    uint64_t inodeTableSector = 0; // of the aggregate's own inodes
    bool isMounted = false;        // or was never unmounted
};
std::optional<sSuperblock> ParseLinuxSuperblock(cByteView sector);
// Whatever its magic.
std::optional<sSuperblock> ParseAixSuperblock(cByteView sector);

// Linux stores either UTF-16 or, unless it is told the character set, each byte of a name as one unit.
_guardchar<char16_t> DecodeName(std::u16string_view units, int codePage);

// The trees of one volume. Pages belong to the call, so a callback may use the same trees.
struct sTrees {
    // Gets an entry of a folder; false ends the listing.
    using cOnEntry = std::function<bool(uint32_t inode, _guardchar<char16_t> name)>;

    cBaseIO &device;
    int64_t origin; // the volume's first byte on the device, which may lie before it
    uint32_t blockSize;
    const sLayout &layout;
    int codePage;

    // Where on the device the bytes of a file lie, holes included; nothing when its tree is damaged.
    std::optional<cExtentMap> MapFile(cByteView root, uint64_t size) const;
    // The second callback gets what stands in slots that no entry uses.
    eListing ListFolder(cByteView root, const cOnEntry &onEntry, const cOnEntry &onFreeSlot = {}) const;
};

} // namespace tessaro::jfs
