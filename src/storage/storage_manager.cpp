#include "storage/storage_manager.h"

#include "base/guarded_call.h"
#include "storage/events.h"
#include "storage/tree_builder.h"

#include <algorithm>

namespace tessaro {

sStorage &cQRNLStorageManager::AddStorage(std::unique_ptr<cBaseIO> io)
{
    DispatchGlobalEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kAdded, io.get()));
    sStorage &storage = storages_.emplace_back();
    storage.io = std::move(io);
    GuardedCall([&] { cPartTreeBuilder(storage.tree).BuildPartitionTree(*storage.io); });
    MountStorage(storage);
    return storage;
}

void cQRNLStorageManager::MountStorage(sStorage &storage)
{
    storage.tree.ForEachItem([this](cPartTreeItem &item) {
        if (item.GetChildren().empty())
            GuardedCall([&] { detector_.DetectAndAttach(item.record); });
    });
}

void cQRNLStorageManager::RemoveStorage(const cBaseIO &io)
{
    DispatchGlobalEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kRemoved, &io));
    storages_.remove_if([&io](const sStorage &storage) { return storage.io.get() == &io; });
}

sStorage *cQRNLStorageManager::FindStorage(const cBaseIO &io)
{
    const auto found = std::ranges::find_if(
        storages_, [&io](const sStorage &storage) { return storage.io->IsSameSource(io); });
    return found == storages_.end() ? nullptr : &*found;
}

} // namespace tessaro
