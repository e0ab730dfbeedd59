// The superblock, and the B-trees in which Btrfs keeps everything else.
//
//   node      0 checksum of all from byte 32 on, 32 UUID, 48 own address u64, 80 generation u64,
//             96 count u32, 100 level (0: a leaf), 101 pointers or items
//   key       0 object u64, 8 type, 9 offset u64
//   pointer   0 key, 17 address of the child u64, 25 generation u64
//   item      0 key, 17 offset of the data from byte 101 u32, 21 its size u32

#pragma once

#include "fs/btrfs/checksum.h"
#include "fs/btrfs/chunks.h"
#include "fs/core/reading/node_cache.h"
#include "fs/core/vfs.h"

#include <array>

namespace tessaro {

// Where a node is, and the generation in which it was written. A copy of another generation is out of date.
struct sBtrfsPointer {
    uint64_t address = 0;
    uint64_t generation = 0;
};

class cBtrfsSuperblock {
public:
    static constexpr uint64_t kOffset = 65536;

    // Nothing unless the device has one that makes sense.
    static std::optional<cBtrfsSuperblock> Read(cBaseIO &device);
    // One of the copies, which may also be left of a volume that is no more.
    static std::optional<cBtrfsSuperblock> ReadBackup(cBaseIO &device);

    cByteView GetVolumeUuid() const { return View().Sub(32, 16); }
    // The UUID that stands in the nodes. `btrfstune -m` gives the volume a new one, and leaves the old one
    // there.
    cByteView GetNodeUuid() const
    {
        constexpr uint64_t kHasMetadataUuid = 0x400;
        return (View().U64(188) & kHasMetadataUuid) != 0 ? View().Sub(571, 16) : GetVolumeUuid();
    }
    uint64_t GetGeneration() const { return View().U64(72); }
    // What is the same on all disks of the volume, and changes with each generation. The log tree does not
    // count: between two generations it is told to one disk after the other.
    std::string GetState() const
    {
        return std::string(View().Sub(72, 24).Text()).append(View().Sub(112, 88).Text());
    }
    sBtrfsPointer GetRootTree() const { return {View().U64(80), GetGeneration()}; }
    sBtrfsPointer GetChunkTree() const { return {View().U64(88), View().U64(164)}; }
    // The tree of the top subvolume, which is also in the root tree. Address 0 when it is not known here.
    sBtrfsPointer GetTopTree() const;
    // Holds the files that were synchronised since the last commit; 0 when there are none.
    uint64_t GetLogTree() const { return View().U64(96); }
    uint64_t GetTotalBytes() const { return View().U64(112); }
    uint64_t GetRootDirectory() const { return View().U64(128); }
    uint32_t GetSectorSize() const { return View().U32(144); }
    uint32_t GetNodeSize() const { return View().U32(148); }
    eBtrfsChecksum GetChecksumKind() const { return eBtrfsChecksum{View().U16(196)}; }
    uint64_t GetDeviceId() const { return View().U64(201); }
    cByteView GetDeviceUuid() const { return View().Sub(267, 16); }
    std::string_view GetLabel() const { return View().Sub(299, 256).Text(); }
    // Keys and chunk items in turn: the chunks in which the chunk tree lies. Empty when their size is wrong.
    cByteView GetSystemChunks() const;

private:
    static std::optional<cBtrfsSuperblock> ReadAt(cBaseIO &device, uint64_t offset);
    cByteView View() const { return bytes_; }

    std::array<uint8_t, 4096> bytes_;
};

enum class eBtrfsItem : uint8_t {
    Inode = 1,
    InodeReference = 12,
    Attribute = 24,
    Directory = 84,
    FileExtent = 108,
    Checksums = 128, // of the sectors of data from the address on that is the key's offset
    Root = 132,
    RootBackReference = 144,
    UsedData = 168, // an extent that is in use: the key has its address and length
    UsedNode = 169, // the same for a node of a tree; the key has its level in place of the length
    Chunk = 228,
};

struct sBtrfsKey {
    static constexpr size_t kSize = 17;
    static sBtrfsKey From(cByteView bytes) { return {bytes.U64(0), eBtrfsItem{bytes.U8(8)}, bytes.U64(9)}; }

    uint64_t object;
    eBtrfsItem type;
    uint64_t offset;

    friend auto operator<=>(const sBtrfsKey &, const sBtrfsKey &) = default;
};

struct sBtrfsItem {
    sBtrfsKey key;
    cByteView data;
    uint64_t address; // of the data
};

// The node that a root item leads to.
sBtrfsPointer GetRootOf(cByteView rootItem);

class cBtrfsTrees {
public:
    // False ends the search. It may search again.
    using cVisitor = std::function<bool(const sBtrfsItem &)>;

    cBtrfsTrees(const cBtrfsSuperblock &superblock, std::shared_ptr<cBtrfsLogicalIO> logical);

    // All visit items in the order of their keys. They go on behind a damaged node, and say so in the end.
    eListing SearchTree(const sBtrfsPointer &root, uint64_t object, eBtrfsItem type, const cVisitor &visitor);
    eListing WalkTree(const sBtrfsPointer &root, const cVisitor &visitor);
    // The items from one key to another.
    eListing VisitRange(const sBtrfsPointer &root, const sBtrfsKey &first, const sBtrfsKey &last,
                        const cVisitor &visitor);

    // Whether the copies of a root come from one history; those on halves of a mirror that were each used
    // alone do not. The root is the newest that all disks should have: also a disk that missed the last
    // commit, or that a power failure left behind, shares it with the others.
    bool HaveOneHistory(const sBtrfsPointer &sharedRoot, uint64_t newestGeneration) const;

private:
    // Of copies that make sense, one with a right checksum goes first, and of those the newest. Empty when
    // there is none.
    std::vector<uint8_t> ReadNode(const sBtrfsPointer &pointer) const;
    // Both answer the bytes of a copy, or none. What came before its first bad sector is told by the first
    // one to the second, for to ask again for a bad sector takes seconds.
    std::vector<uint8_t> ReadWhole(uint64_t address, size_t copy, size_t &came) const;
    // Needs the table of items or pointers. Items whose data lay on bad sectors come out damaged.
    std::vector<uint8_t> ReadAroundBadSectors(uint64_t address, size_t copy, size_t &came) const;

    std::string nodeUuid_;
    uint32_t nodeSize_;
    eBtrfsChecksum checksumKind_;
    std::shared_ptr<cBtrfsLogicalIO> logical_;
    cNodeCache<uint64_t> nodes_;
};

} // namespace tessaro
