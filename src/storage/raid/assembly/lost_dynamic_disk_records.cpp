#include "storage/parsers/volumes/ldm.h"
#include "storage/raid/assembly/lost_metadata.h"

#include <algorithm>

namespace tessaro {

void CompleteDynamicDisks(cQRNLStorageManager &storages)
{
    std::vector<std::pair<sStorage *, cPartTreeItem *>> disks;
    for (sStorage &storage : storages.GetStorages()) {
        cPartTreeItem *disk = nullptr; // no device holds two
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            if (!disk && FindLdmDisk(item))
                disk = &item;
        });
        if (disk)
            disks.emplace_back(&storage, disk);
    }
    for (const auto &[storage, item] : disks) {
        const cLdmDisk &disk = *FindLdmDisk(*item);
        if (!disk.database.isDamaged)
            continue;
        // A disk that was away for a while has records of volumes that were deleted since.
        uint64_t eventCount = disk.database.eventCount;
        for (const auto &other : disks)
            if (const cLdmDisk &copy = *FindLdmDisk(*other.second);
                disk.database.eventCount == 0 && copy.header.group == disk.header.group)
                eventCount = std::max(eventCount, copy.database.eventCount);
        sLdmDatabase complete = disk.database;
        bool isCompleted = false;
        for (const auto &other : disks) {
            const cLdmDisk &copy = *FindLdmDisk(*other.second);
            if (copy.header.group == disk.header.group && copy.database.eventCount == eventCount)
                isCompleted |= complete.Complete(copy.database);
        }
        if (!isCompleted)
            continue;
        item->record.SetExtension(std::make_unique<cLdmDisk>(disk.header, std::move(complete)));
        while (!item->GetChildren().empty())
            DeletePartTreeItem(storage->tree, *item->GetChildren().front());
        storages.ExtendTree(*storage, [&](cPartTreeBuilder &builder) { AddLdmPartitions(*item, builder); });
    }
}

} // namespace tessaro
