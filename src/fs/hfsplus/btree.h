// The B-trees of HFS and HFS+: catalog, extents overflow and attributes. Each is a file of nodes of one size.
// All numbers are big-endian.
//
//   node      0  u32  next node of this level         header node   16  u32  root node
//             4  u32  previous one                    (node 0)      32  u16  node size
//             8  s8   -1 leaf, 0 index, 1 header, 2 map             36  u32  nodes in the file
//             9  u8   level, 1 for leaves                           52  u32  attributes
//            10  u16  records                         its third record is the map of the nodes in use
//            14  ...  the records: a key, and data at the next even byte
//           end  u16  from the back: where each record begins, and where the free space does
//
// The data of an index record is the number of a child node. Every key begins with an id (a parent folder or
// a file), and nothing else of a key is ever compared here.

#pragma once

#include "fs/core/vfs.h"

#include <functional>
#include <optional>

namespace tessaro {

constexpr uint32_t kSmallestNode = 512;
constexpr uint32_t kLargestNode = 32768;

enum class eNodeKind : uint8_t { Index = 0, Header = 1, Map = 2, Leaf = 0xFF };

// How the keys of a tree are written.
struct sKeyFormat {
    uint8_t lengthSize = 2; // of the number that begins a key
    uint8_t idAt = 4;
    uint16_t paddedSize = 0; // where every key takes the room of the longest
};

struct sBTreeRecord {
    // Nothing when the key does not lie in the bytes.
    static std::optional<sBTreeRecord> Read(cByteView bytes, sKeyFormat format);

    uint32_t id = 0;
    cByteView key; // with its length
    cByteView data;
};

class cBTreeNode {
public:
    static constexpr uint32_t kFirstRecordAt = 14;

    // In one with bad sectors, zeros at the end of the last record are no empty file, but lost.
    explicit cBTreeNode(cByteView bytes, bool hasBadSectors = false)
        : bytes_(bytes), hasBadSectors_(hasBadSectors)
    {
    }

    cByteView Bytes() const { return bytes_; }
    uint32_t GetNext() const { return bytes_.U32Be(0); }
    uint32_t GetPrevious() const { return bytes_.U32Be(4); }
    eNodeKind GetKind() const { return eNodeKind{bytes_.U8(8)}; }
    uint8_t GetLevel() const { return bytes_.U8(9); }
    uint32_t GetCount() const { return bytes_.U16Be(10); }
    uint16_t GetReserved() const { return bytes_.U16Be(12); }

    uint32_t GetOffset(uint32_t record) const { return bytes_.U16Be(bytes_.Size() - 2 * (record + 1)); }
    // Whether the offsets ascend from the first record to the table. A node that is taken for larger or
    // smaller than it is fails here.
    bool HasSoundOffsets() const;
    // Up to the next record, or to a sector that is lost; empty when it lies outside the node.
    cByteView GetRecord(uint32_t record) const;

private:
    cByteView bytes_;
    bool hasBadSectors_;
};

struct sBTreeHeader {
    static constexpr uint32_t kBigKeys = 2;
    static constexpr uint32_t kVariableKeys = 4;

    // From the first sector of a header node; nothing for another kind of node or an impossible node size.
    static std::optional<sBTreeHeader> Read(cByteView sector);

    uint32_t root = 0;        // 0 when the tree is empty
    uint32_t recordCount = 0; // in its leaves
    uint32_t nodeSize = 0;
    uint32_t nodeCount = 0;
    uint32_t attributes = 0;
};

// Where a record stands in its tree.
struct sRecordPlace {
    uint32_t node = 0;
    uint16_t offset = 0;
    uint16_t length = 0;
};

// A tree that is read from its file. One whose header node is lost has a node size of 0 and no records.
class cBTree {
public:
    // False ends the walk. The record's bytes live for the call.
    using cVisit = std::function<bool(const sBTreeRecord &, sRecordPlace)>;

    cBTree() = default;
    cBTree(std::shared_ptr<cBaseIO> volume, cExtentMap runs, uint64_t size, sKeyFormat keys);

    const sBTreeHeader &GetHeader() const { return header_; }
    const cExtentMap &GetRuns() const { return *file_.GetPlainRuns(); }
    uint64_t GetSize() const { return file_.GetSize(); }
    sKeyFormat GetKeyFormat() const { return keys_; }
    void SetKeyFormat(sKeyFormat keys) { keys_ = keys; }
    void SetSource(std::shared_ptr<cBaseIO> volume) { file_.SetSource(std::move(volume)); }

    // Visits the leaf records that have the id, in the order of their keys. Behind a damaged node it goes on
    // with the next one that the index knows.
    eListing Walk(uint32_t id, const cVisit &visit);

    // Empty when they cannot be read.
    std::vector<uint8_t> ReadNode(uint32_t number);
    std::vector<uint8_t> ReadRecord(sRecordPlace place);
    // The byte of the volume, or kSparse.
    int64_t MapToDevice(uint32_t node, uint32_t offset = 0) const;

private:
    class cWalk;

    // Whether the sector in which the last record of the node ends is bad.
    bool EndsOnBadSector(uint32_t number, cByteView bytes);

    cDirectlyMappedObjectHandle file_{nullptr, {}, 0};
    sBTreeHeader header_;
    sKeyFormat keys_;
};

} // namespace tessaro
