// What a storage holds: its root is the whole storage, below it lie its partitions and volumes, and below
// those what was found inside them. The leaves are what people recover files from.

#pragma once

#include "base/containers/item_tree.h"
#include "storage/part_record.h"

namespace tessaro {

class cPartTreeItem : public cTreeItem<cPartTreeItem> {
public:
    cPartTreeItem(cBaseIO &io, uint64_t firstBlock, uint64_t blockCount, uint16_t type = 0)
        : record(io, firstBlock, blockCount, type)
    {
    }

    sPartRecord record;
};

// Belongs to its storage, whose device must outlive it. Nobody changes it while another thread walks it.
using cPartTree = cItemTree<cPartTreeItem>;

// The item of the whole storage in place of everything that was there. False for a storage without blocks.
bool CreatePartTreeRoot(cPartTree &tree, cBaseIO &io);

// A range of the parent's device as its last child; null when it is empty. A null parent is the root.
cPartTreeItem *AddPartTreeChild(cPartTree &tree, cPartTreeItem *parent, uint64_t firstBlock,
                                uint64_t blockCount);

void DeletePartTreeItem(cPartTree &tree, cPartTreeItem &item);

} // namespace tessaro
