#include "storage/parsers/raid/intel_matrix.h"
#include "storage/raid/assembly/lost_metadata.h"
#include "storage/raid/soft_raid_info.h"

#include <algorithm>

namespace tessaro {
namespace {

bool HasMembers(const cPartTreeItem &root)
{
    return std::ranges::any_of(root.GetChildren(), [](const auto &item) {
        const auto *info = item->record.template Find<cPartSoftRAIDInfo>();
        return info && info->metadata == eRaidMetadata::IntelMatrix;
    });
}

// The newest of those that list the disk; null when they belong to several sets, for then it has moved.
const std::vector<uint8_t> *FindMetadataOf(const cBaseIO &disk,
                                           const std::vector<std::vector<uint8_t>> &known)
{
    const std::vector<uint8_t> *newest = nullptr;
    std::optional<sIntelSet> newestSet;
    for (const std::vector<uint8_t> &one : known) {
        const std::optional<sIntelSet> set = FindIntelSetOf(disk, one);
        if (!set)
            continue;
        if (newestSet && set->id != newestSet->id)
            return nullptr;
        if (!newestSet || set->generation > newestSet->generation) {
            newest = &one;
            newestSet = set;
        }
    }
    return newest;
}

} // namespace

void CompleteIntelSets(cQRNLStorageManager &storages)
{
    std::vector<std::vector<uint8_t>> known;
    std::vector<sStorage *> others;
    for (sStorage &storage : storages.GetStorages()) {
        if (storage.tree.GetItems().empty())
            continue;
        cPartTreeItem &root = *storage.tree.GetItems().front();
        if (!HasMembers(root))
            others.push_back(&storage);
        else if (auto metadata = ReadIntelMetadata({root, {}, *storage.io}); !metadata.empty())
            known.push_back(std::move(metadata));
    }
    for (sStorage *storage : others) {
        cPartTreeItem &root = *storage->tree.GetItems().front();
        const std::vector<uint8_t> *metadata = FindMetadataOf(*storage->io, known);
        if (!metadata || !HasLostIntelMetadata({root, {}, *storage->io}, *metadata))
            continue;
        AddMembersByOthers(storages, *storage, root, [&](const sPartStart &start, cPartTreeBuilder &builder) {
            AddIntelMembers(start, builder, *metadata);
        });
    }
}

} // namespace tessaro
