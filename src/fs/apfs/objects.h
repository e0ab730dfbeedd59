// The blocks of an APFS container. Each piece of metadata is an object that fills a block and begins:
//
//     0  u64 checksum   8  u64 object id   16  u64 transaction id   24  u32 type   28  u32 subtype
//
// Nothing is changed in place: a transaction writes new blocks, and the old ones stay until their room is
// needed. A physical object has its block number for an id. A virtual one keeps its id as it moves, and an
// object map says where it lay at which transaction. These views need no mounted container.

#pragma once

#include "base/byte_view.h"
#include "base/checksums.h"

#include <array>
#include <compare>
#include <optional>
#include <vector>

namespace tessaro {
class cBaseIO;
}

namespace tessaro::apfs {

// The low half of an object's type, and its subtype.
constexpr uint32_t kContainerType = 0x1;
constexpr uint32_t kRootNodeType = 0x2;
constexpr uint32_t kNodeType = 0x3;
constexpr uint32_t kObjectMapType = 0xB;
constexpr uint32_t kVolumeType = 0xD;
constexpr uint32_t kFileTreeType = 0xE;
// The high half.
constexpr uint32_t kPhysical = 0x40000000;
constexpr uint32_t kEphemeral = 0x80000000;

constexpr uint32_t kUsualBlockSize = 4096;
constexpr bool IsBlockSize(uint32_t size)
{
    return size >= 512 && size <= 65536 && std::has_single_bit(size);
}

struct sUuid {
    uint64_t low = 0;
    uint64_t high = 0;

    static sUuid At(cByteView bytes, uint64_t at) { return {bytes.U64(at), bytes.U64(at + 8)}; }
    std::array<uint8_t, 16> Bytes() const { return std::bit_cast<std::array<uint8_t, 16>>(*this); }
    friend auto operator<=>(const sUuid &, const sUuid &) = default;
};

// The Fletcher-64 sum of a whole block.
uint64_t ComputeObjectChecksum(cByteView block);
inline bool VerifyObjectChecksum(cByteView block)
{
    return kAcceptsAnyChecksum || block.U64(0) == ComputeObjectChecksum(block);
}

class cObject {
public:
    explicit cObject(cByteView block) : bytes_(block) {}

    uint64_t GetId() const { return bytes_.U64(8); }
    uint64_t GetXid() const { return bytes_.U64(16); }
    uint32_t GetType() const { return bytes_.U32(24); }
    uint32_t GetSubtype() const { return bytes_.U32(28); }
    bool IsPhysical() const { return (GetType() & kPhysical) != 0; }

protected:
    cByteView bytes_;
};

// Block 0, and a copy for each checkpoint in the descriptor area, which is a ring.
class cContainerSuperblock : public cObject {
public:
    using cObject::cObject;

    bool IsValid() const;
    uint32_t GetBlockSize() const { return bytes_.U32(36); }
    uint64_t GetBlockCount() const { return bytes_.U64(40); }
    sUuid GetUuid() const { return sUuid::At(bytes_, 72); }
    // No blocks when the area does not lie in one piece.
    uint32_t GetDescriptorBlocks() const;
    uint64_t GetDescriptorBase() const { return bytes_.U64(112); }
    // The ring begins at block 1 as a rule, which makes this the number of the copy's own block.
    uint32_t GetNextDescriptor() const { return bytes_.U32(128); }
    uint64_t GetCheckpointMap() const { return GetDescriptorBase() + bytes_.U32(136); }
    uint64_t GetSpaceManagerId() const { return bytes_.U64(152); }
    uint64_t GetObjectMap() const { return bytes_.U64(160); }
    uint64_t GetKeybag() const { return bytes_.U64(1296); }
    uint64_t GetKeybagBlocks() const { return bytes_.U64(1304); }
};

class cObjectMapHead : public cObject {
public:
    using cObject::cObject;

    bool HasPhysicalTrees() const;
    uint64_t GetTree() const { return bytes_.U64(48); }
};

// Of a volume it is a virtual object; a snapshot keeps a physical copy without an object map.
class cVolumeSuperblock : public cObject {
public:
    static constexpr size_t kSize = 960;
    using cObject::cObject;

    bool IsValid() const { return bytes_.Has(0, kSize) && bytes_.Sub(32).StartsWith("APSB"); }
    uint32_t GetIndex() const { return bytes_.U32(36); }
    uint64_t GetObjectMap() const { return bytes_.U64(128); }
    uint64_t GetRootTreeId() const { return bytes_.U64(136); }
    uint64_t GetSnapshotTree() const { return bytes_.U64(152); }
    sUuid GetUuid() const { return sUuid::At(bytes_, 240); }
    uint32_t GetModifyTime() const;
    bool IsEncrypted() const { return (bytes_.U64(264) & 1) == 0; }
    std::string_view GetName() const;
};

struct sRecord {
    cByteView key;
    cByteView value;
    uint32_t valueOffset = 0; // in the node's block
};

// A node of any B-tree:
//
//    32  u16 flags   34  u16 level   36  u32 records
//    40  u16 offset, u16 length of the table of contents   44  the same of the free space
//    56  the table, the keys, free space, the values from the end backwards; in a root, 40 bytes more
//
// An entry of the table is {key offset, key length, value offset, value length}, all u16. In object maps,
// which have flag 0x4, the lengths are fixed and left out.
class cNode : public cObject {
public:
    // Nothing unless the areas fit the block, and the level and the number of records are possible.
    static std::optional<cNode> From(cByteView block);

    int GetLevel() const { return bytes_.U16(34); }
    bool IsLeaf() const { return GetLevel() == 0; }
    uint32_t GetCount() const { return bytes_.U32(36); }
    // Key and value have at least 8 bytes in an index node. Nothing for a record that leaves its area, or
    // whose key lies in a lost sector; the value is empty when it does.
    std::optional<sRecord> GetRecord(uint32_t index) const;
    // Whether its sum is right, or cannot be for the sectors that it has lost.
    bool IsSoundButForLostSectors() const;
    bool HasWrongSum() const { return hasWrongSum_; }

private:
    using cObject::cObject;
    bool HasFixedSizes() const { return (bytes_.U16(32) & 0x4) != 0; }
    bool IsLost(cByteView part) const;

    cByteView table_;
    cByteView keys_;
    cByteView values_;
    bool hasWrongSum_ = false;
};

// Where the blocks of a container lie.
struct sLayout {
    uint32_t blockSize = kUsualBlockSize;
    int64_t start = 0; // a byte of the device; a lost container may begin before it
    // The first sector of each half of a Fusion drive. The bits of a block number from 50 on choose the half.
    std::vector<uint64_t> memberStarts = {};

    // The byte of the device; nothing for a block that does not lie on it.
    std::optional<uint64_t> PositionOf(uint64_t block) const;
};

// Empty unless the device is a spanned array.
std::vector<uint64_t> BuildMemberStartTable(const cBaseIO &device);
// Counted from the start of its own half.
constexpr uint64_t BlockInMember(uint64_t block) { return block & ((uint64_t{1} << 50) - 1); }

} // namespace tessaro::apfs
