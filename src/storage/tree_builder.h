// Finds out what a storage holds: partition tables, volume managers and what stands inside their partitions.
//
// Which formats there are, and in which order they are tried, is told by two tables in the .cpp; a new one
// joins by a line. The first that recognises the blocks at the start of an item takes it, and makes the
// item's children.
//
// Tables contain each other on a hostile disk, and themselves. So the tree has a depth and a size that it
// never passes, and nothing looks twice at the same range below itself.

#pragma once

#include "base/byte_view.h"
#include "storage/part_marks.h"
#include "storage/part_tree.h"

#include <cstdint>

namespace tessaro {

class cPartTreeBuilder {
public:
    explicit cPartTreeBuilder(cPartTree &tree) : tree_(tree) {}

    // Builds the tree anew. The answer tells whether anything was recognised; the root item is there anyway,
    // unless the storage is empty.
    bool BuildPartitionTree(cBaseIO &io);

    // For the parsers: a range of the item's device as its last child, or null when there is no place for it.
    cPartTreeItem *AddChild(cPartTreeItem &parent, uint64_t firstBlock, uint64_t blockCount, uint16_t type);
    // Looks into an item that a parser made. No MBR is looked for inside a partition of an MBR.
    bool BuildNestedContents(cPartTreeItem &item, bool allowMbr);

private:
    bool SearchDeletedPartitions(cPartTreeItem &root);

    cPartTree &tree_;
    int itemsLeft_ = 65536;
};

// What a parser gets to see: the item, and its first blocks. Those that cannot be read are zeros.
struct sPartStart {
    static constexpr uint32_t kBlocks = 40;

    cPartTreeItem &item;
    cByteView blocks;

    cBaseIO &GetIO() const { return *item.record.GetIO(); }
};

// A kind of partition table or volume manager. Parse makes the children; it answers false when the table is
// damaged, and what it found until then stays.
struct sPartFormat {
    ePartParser id;
    bool (*recognise)(const sPartStart &start);
    bool (*parse)(const sPartStart &start, cPartTreeBuilder &builder);
};

} // namespace tessaro
