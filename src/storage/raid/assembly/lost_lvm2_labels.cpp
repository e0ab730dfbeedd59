#include "storage/parsers/volumes/lvm2.h"
#include "storage/parsers/volumes/lvm2_volumes.h"
#include "storage/raid/assembly/lost_metadata.h"
#include "storage/raid/assembly/supposed_member.h"

#include <algorithm>
#include <map>
#include <set>

namespace tessaro {
namespace {

struct sGroup {
    std::string text;
    cLVM2TextConfig config;
};

// The volume groups that the texts on all disks describe, the newest state first.
std::vector<sGroup> CollectGroups(cQRNLStorageManager &storages)
{
    std::set<std::string> texts;
    for (const sStorage &storage : storages.GetStorages())
        storage.tree.ForEachItem([&](const cPartTreeItem &item) {
            if (const auto *volume = item.record.Find<cLVMPVID>(); volume && !volume->text.empty())
                texts.insert(volume->text);
        });
    std::vector<sGroup> groups;
    for (const std::string &text : texts)
        groups.emplace_back(text).config.Parse(text);
    std::ranges::stable_sort(groups, std::greater(),
                             [](const sGroup &group) { return GetLvm2Version(group.config); });
    return groups;
}

void IdentifyVolumesWithoutLabel(cQRNLStorageManager &storages)
{
    std::map<std::string, const sPartRecord *> labelled;
    std::set<std::string> known;
    std::vector<std::pair<sStorage *, cPartTreeItem *>> others;
    for (sStorage &storage : storages.GetStorages())
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            const auto *volume = item.record.Find<cLVMPVID>();
            if (volume && volume->id.empty())
                others.emplace_back(&storage, &item);
            else if (volume && known.insert(volume->id).second)
                labelled.emplace(volume->id, &item.record);
        });
    for (const auto &[storage, item] : others) {
        cLVM2TextConfig group;
        group.Parse(item->record.Find<cLVMPVID>()->text);
        const auto volume = FindLvm2VolumeBySize(group, item->record.GetBlockCount(), known);
        if (!volume || std::ranges::any_of(labelled, [&](const auto &other) {
                return HasLvm2Volume(group, other.first) &&
                       other.second->GetBlockCount() == item->record.GetBlockCount() &&
                       AreCopies(item->record, *other.second, volume->dataOffset / kBlockSize);
            }))
            continue;
        MarkLvm2Volume(*item, volume->dataOffset, volume->id);
        known.insert(volume->id);
        labelled.emplace(volume->id, &item->record);
        storages.ExtendTree(*storage, [&](cPartTreeBuilder &builder) {
            AddLvm2DataArea(*item, volume->dataOffset, item->record.GetBlockCount() * kBlockSize, builder);
        });
    }
}

} // namespace

void CompleteVolumeGroups(cQRNLStorageManager &storages)
{
    // First: a volume that is identified gets a new mark without its text, which may be the group's only one.
    const std::vector<sGroup> groups = CollectGroups(storages);
    IdentifyVolumesWithoutLabel(storages);
    for (sStorage &storage : storages.GetStorages()) {
        // Each is looked for in the texts of all groups, and a disk can be made to claim thousands.
        constexpr size_t kMostOnOneDisk = 64;
        std::vector<cPartTreeItem *> silent; // their data areas
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            const auto *volume = item.record.Find<cLVMPVID>();
            if (volume && volume->text.empty() && !item.GetChildren().empty() &&
                silent.size() < kMostOnOneDisk)
                silent.push_back(item.GetChildren().front().get());
        });
        for (cPartTreeItem *dataArea : silent) {
            const sPartRecord &record = dataArea->GetParent()->record;
            cLVMPVID &known = *record.Find<cLVMPVID>();
            const sLvm2PhysicalVolume volume{known.id, record.GetFirstBlock(), *dataArea};
            const auto group = std::ranges::find_if(
                groups, [&](const sGroup &one) { return HasLvm2Volume(one.config, volume.id); });
            if (group == groups.end())
                continue;
            known.text = group->text;
            dataArea->record.RemoveExtension(eExtension::FileSystem); // that of its first logical volume
            storages.ExtendTree(storage, [&](cPartTreeBuilder &builder) {
                BuildLvm2Volumes(group->config, volume, builder);
            });
        }
    }
}

} // namespace tessaro
