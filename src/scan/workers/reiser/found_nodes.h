// The nodes of ReiserFS trees that a scan saw: the leaves with what their items say, and the internal nodes
// right above the leaves, whose block numbers tell where a volume begins.

#pragma once

#include "base/containers/arena.h"
#include "fs/reiser/format.h"
#include "scan/core/scan_worker.h"
#include "scan/store/scan_state.h"

#include <map>
#include <memory>
#include <span>
#include <variant>
#include <vector>

namespace tessaro::reiser_scan {

struct cL1StatFileItem {
    uint64_t size;
    uint32_t modified;
    bool isLink;
    uint32_t changed; // the inode, whose time no copy keeps
};
struct cL1StatFolderItem {
    uint32_t modified;
};
// Bytes of a file inside the leaf.
struct cL1PtrItem {
    uint64_t fileOffset;
    uint32_t position;
    uint32_t length;
};
struct cL1InderectItem {
    uint64_t fileOffset;
    std::span<const reiser::sBlockRun> runs;
};
struct cL1dirDataItem {
    struct sEntry {
        uint64_t target;
        std::string_view name;
    };
    std::span<const sEntry> entries; // without "." and ".."
};

struct cL1Item {
    uint64_t object;
    std::variant<cL1StatFileItem, cL1StatFolderItem, cL1PtrItem, cL1InderectItem, cL1dirDataItem> content;
};

struct sLeafRec {
    reiser::sKey first;
    reiser::sKey last;
    uint32_t blockSize = 0;
    std::span<const cL1Item> items;
};

struct sNodeRec {
    uint32_t blockSize = 0;
    std::vector<reiser::sKey> keys;
    std::vector<uint32_t> children; // one more than keys

    bool HasSingleKey() const { return keys.size() == 1; }
};

class cFoundNodes {
public:
    // Both by their sectors.
    using cLeaves = std::map<int64_t, sLeafRec>;
    using cNodes = std::map<int64_t, sNodeRec>;

    void Scan(const cScanChunk &chunk);
    void Clear();

    const cLeaves &GetLeaves() const { return leaves_; }
    const cNodes &GetNodes() const { return nodes_; }
    // Leaves with the same last key in the order of their sectors.
    std::vector<const cLeaves::value_type *> SortLeavesByLastKey() const;

    void Save(cScanStateWriter &out) const;
    bool Load(cScanStateReader &in);

private:
    void TestInternalNode(cByteView bytes, int64_t sector);
    void TestLeaf(const cScanChunk &chunk, uint32_t index);
    std::optional<cL1Item> ParseItem(const reiser::sItem &item);

    std::optional<cL1Item> LoadItem(cScanStateReader &in);
    bool LoadLeaf(cScanStateReader &in);
    bool AddLoadedNode(uint64_t sector, sNodeRec node);

    // Copies into the arena, where the records above point to.
    template <class T> std::span<const T> Keep(const std::vector<T> &values)
    {
        T *const kept = std::pmr::polymorphic_allocator<T>(&arena_).allocate(values.size());
        std::uninitialized_copy(values.begin(), values.end(), kept);
        return {kept, values.size()};
    }

    cArena arena_;
    cLeaves leaves_;
    cNodes nodes_;
};

} // namespace tessaro::reiser_scan
