#include "storage/raid/assembly/lost_metadata.h"

#include "storage/raid/membership.h"
#include "storage/tree_builder.h"

namespace tessaro {

void AddMembersByOthers(cQRNLStorageManager &storages, sStorage &storage, cPartTreeItem &item,
                        const std::function<void(const sPartStart &, cPartTreeBuilder &)> &add)
{
    item.record.RemoveExtension(eExtension::FileSystem); // that of the array, as far as the disk shows it
    item.record.RemoveExtension(eExtension::Name);
    // Deleted partitions were looked for because nothing was known.
    const auto &children = item.GetChildren();
    for (size_t i = children.size(); i-- > 0;)
        if (children[i]->record.Find<cDeletedPartIndication>())
            DeletePartTreeItem(storage.tree, *children[i]);
    storages.ExtendTree(storage, [&](cPartTreeBuilder &builder) {
        cProbeIO &probe = *builder.GetProbe(item);
        const std::vector<uint8_t> blocks =
            ReadWithZeros(probe, item.record.GetFirstBlock(), sPartStart::kBlocks);
        const sPartStart start{item, blocks, probe};
        add(start, builder);
        DropItemsOfArray(storage.tree, start);
    });
}

} // namespace tessaro
