// The B-trees of a container: object maps, and the file-system trees that are read through them.
//
// A node is taken when it has the id, the kind and the level that its parent expects. No node is visited
// twice, and a node that is lost costs only what lies below it.

#pragma once

#include "fs/apfs/records.h"

#include <memory>

namespace tessaro::apfs {

struct sBlockSource {
    uint32_t blockSize;
    // Fills the buffer from the start of that block on, or answers false.
    std::function<bool(uint64_t block, std::span<uint8_t> buffer)> read;

    // Empty when it cannot be read.
    std::vector<uint8_t> ReadBlock(uint64_t block) const;
    // The same for a physical object; also empty when the block holds another.
    std::vector<uint8_t> ReadObject(uint64_t block) const;
};

// The records in the leaves of a tree of physical nodes, in their order. False when it has lost a part. A
// root of 0 stands for no tree.
bool WalkPhysicalTree(const sBlockSource &blocks, uint64_t root,
                      const std::function<void(const sRecord &)> &onRecord);

struct sMapping {
    uint64_t id;
    uint64_t xid;
    uint64_t block;

    // Of a record in a leaf of an object map.
    static sMapping From(const sRecord &record)
    {
        return {record.key.U64(0), record.key.U64(8), record.value.U64(8)};
    }
};

class cObjectMap {
public:
    // From the root node of its tree.
    static cObjectMap ReadObjectMap(const sBlockSource &blocks, uint64_t tree);

    // Where the object lay at that transaction.
    std::optional<uint64_t> Find(uint64_t id, uint64_t xid) const;
    const std::vector<sMapping> &GetMappings() const { return mappings_; }
    bool IsWhole() const { return isWhole_; }

private:
    std::vector<sMapping> mappings_; // by id, then by transaction
    bool isWhole_ = true;
};

// A leaf of a file-system tree, or a part of the tree that is lost.
struct sLeaf {
    uint64_t firstKey;
    uint64_t id;
    std::optional<uint64_t> block;
};
using cLeafIndex = std::vector<sLeaf>; // in the order of the keys, and never empty

// The tree as it was at that transaction. Only its index nodes are read.
cLeafIndex BuildLeafIndex(const sBlockSource &blocks, const cObjectMap &objects, uint64_t rootId,
                          uint64_t xid);

struct sLoadedLeaf {
    uint64_t block;
    std::vector<uint8_t> bytes;
    std::optional<cNode> node;
};

// Reads the leaves of a file-system tree as they are needed. Records that are asked for together mostly stand
// together, so the leaf that was read last is kept: in `lastLeaf`, which can serve one tree after the other.
// All that it is given must outlive it.
class cFileTree : public cRecordSource {
public:
    cFileTree(const cLeafIndex &leaves, sBlockSource blocks, std::shared_ptr<const sLoadedLeaf> &lastLeaf)
        : leaves_(leaves), blocks_(std::move(blocks)), lastLeaf_(lastLeaf)
    {
    }

    bool WalkObjectRecords(uint64_t key, const cOnRecord &onRecord) override;
    // With a node; null when the leaf is lost or its block holds something else.
    std::shared_ptr<const sLoadedLeaf> ReadLeaf(const sLeaf &leaf);

private:
    const cLeafIndex &leaves_;
    sBlockSource blocks_;
    std::shared_ptr<const sLoadedLeaf> &lastLeaf_;
};

} // namespace tessaro::apfs
