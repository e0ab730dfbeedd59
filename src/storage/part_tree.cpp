#include "storage/part_tree.h"

#include "storage/partition_type.h"

namespace tessaro {

bool CreatePartTreeRoot(cPartTree &tree, cBaseIO &io)
{
    tree.Clear();
    if (io.GetBlockCount() <= 0)
        return false;
    const auto blocks = static_cast<uint64_t>(io.GetBlockCount());
    tree.InsertItem(nullptr, std::make_unique<cPartTreeItem>(io, 0, blocks, partition_type::kWholeStorage));
    return true;
}

cPartTreeItem *AddPartTreeChild(cPartTree &tree, cPartTreeItem *parent, uint64_t firstBlock,
                                uint64_t blockCount)
{
    if (!parent && !tree.GetItems().empty())
        parent = tree.GetItems().front().get();
    cBaseIO *io = parent ? parent->record.GetIO() : nullptr;
    if (!io || blockCount == 0)
        return nullptr;
    return &tree.InsertItem(parent, std::make_unique<cPartTreeItem>(*io, firstBlock, blockCount));
}

void DeletePartTreeItem(cPartTree &tree, cPartTreeItem &item) { tree.UnlinkItem(item); }

} // namespace tessaro
