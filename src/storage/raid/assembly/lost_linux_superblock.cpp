#include "storage/parsers/raid/linux_md.h"
#include "storage/raid/assembly/groups.h"
#include "storage/raid/assembly/lost_metadata.h"
#include "storage/raid/assembly/supposed_member.h"

#include <algorithm>
#include <map>

namespace tessaro {
namespace {

// A disk or partition.
struct sItem {
    sStorage &storage;
    cPartTreeItem &item;

    bool IsDisk() const { return !item.GetParent(); }
};

// The place of the only member that the array lacks, though one should be there.
std::optional<uint32_t> FindOnlyEmptyPlace(const cGroup &group, const cGroup &slots)
{
    const auto place = std::ranges::find(slots, nullptr) - slots.begin();
    const bool hasFailed = std::ranges::any_of(group, [&](const sPartRecord *member) {
        return std::ranges::count(InfoOf(member).failedPlaces, place) != 0;
    });
    return std::ranges::count(slots, nullptr) == 1 && !hasFailed ? std::optional(static_cast<uint32_t>(place))
                                                                 : std::nullopt;
}

// By the records of the members that they hold.
std::map<const sPartRecord *, sItem> MapHolders(cQRNLStorageManager &storages)
{
    std::map<const sPartRecord *, sItem> holders;
    for (sStorage &storage : storages.GetStorages())
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            if (item.GetParent() && item.record.Find<cPartSoftRAIDInfo>())
                holders.emplace(&item.record, sItem{storage, *item.GetParent()});
        });
    return holders;
}

std::vector<sItem> ListItemsWithoutMember(cQRNLStorageManager &storages)
{
    std::vector<sItem> items;
    for (sStorage &storage : storages.GetStorages())
        if (storage.io->GetIOKind() != eIOKind::LogicalVolume)
            storage.tree.ForEachItem([&](cPartTreeItem &item) {
                if (!HoldsMember(item))
                    items.push_back({storage, item});
            });
    return items;
}

// A disk can be made to consist of halves of mirrors and empty partitions, and each may belong to each. So
// one disk is searched for the members that another one lacks so often and no more: by a look at the place of
// the superblock, and by hundreds of reads where that was lost.
class cLimits {
public:
    bool AllowArray(const sItem &known) { return arrays_[&known.storage]++ < 64; }
    bool AllowLook(const sItem &known, const sItem &other)
    {
        return looks_[{&known.storage, &other.storage}]++ < 256;
    }
    bool AllowComparison(const sItem &known, const sItem &other)
    {
        return comparisons_[{&known.storage, &other.storage}]++ < 16;
    }

private:
    using cPair = std::pair<const sStorage *, const sStorage *>;
    std::map<const sStorage *, int> arrays_;
    std::map<cPair, int> looks_, comparisons_;
};

std::optional<sMdPattern> ReadPattern(const sItem &known)
{
    cBaseIO &io = *known.storage.io;
    const std::vector<uint8_t> blocks =
        ReadWithZeros(io, known.item.record.GetFirstBlock(), sPartStart::kBlocks);
    return ReadMdPattern({known.item, blocks, io});
}

// An array that lacks one member, and what that would be by the metadata of the others.
struct sSearch {
    cGroup slots;
    sItem known; // holds the newest of the others
    sMdPattern pattern;
    cPartSoftRAIDInfo info;
    uint64_t firstBlock; // counted from the start of the disk or partition
};

std::optional<sSearch> PrepareSearch(const cGroup &group, const std::map<const sPartRecord *, sItem> &holders,
                                     cLimits &limits)
{
    const std::optional<cGroup> slots = group.empty() ? std::nullopt : FillSlots(group);
    const auto place = slots ? FindOnlyEmptyPlace(group, *slots) : std::nullopt;
    const auto known = place ? holders.find(group.front()) : holders.end();
    const auto pattern = known != holders.end() && limits.AllowArray(known->second)
                             ? ReadPattern(known->second)
                             : std::nullopt;
    if (!pattern)
        return std::nullopt;
    cPartSoftRAIDInfo info = InfoOf(group.front());
    info.memberIndex = *place;
    info.staleBlocks.clear();
    return sSearch{*slots, known->second, *pattern, info,
                   group.front()->GetFirstBlock() - known->second.item.record.GetFirstBlock()};
}

// The blocks of the item that the array uses, if its contents are those of the member; else 0.
uint64_t CountBlocksIfMember(const sItem &one, const sSearch &search, cLimits &limits,
                             const cFileSystemDetector &detector)
{
    if (one.IsDisk() != search.known.IsDisk() || !limits.AllowLook(search.known, one))
        return 0;
    const uint64_t count =
        CountBlocksOfLostMember({one.item, {}, *one.storage.io}, search.pattern, search.info);
    if (count == 0 || !limits.AllowComparison(search.known, one))
        return 0;
    sPartRecord record(*one.storage.io, one.item.record.GetFirstBlock() + search.firstBlock, count);
    record.SetExtension(search.info.CloneExtension());
    cGroup slots = search.slots;
    slots[search.info.memberIndex] = &record;
    const std::unique_ptr<cRaidIO> array = CreateFromSlots(slots, search.info, /*parallel=*/false);
    return array && HasContentsOfMember(*array, search.info, detector) ? count : 0;
}

} // namespace

bool FindLostLinuxMember(cQRNLStorageManager &storages)
{
    const std::map<const sPartRecord *, sItem> holders = MapHolders(storages);
    const std::vector<sItem> items = ListItemsWithoutMember(storages);
    cLimits limits;
    for (const auto &[key, group] : FindGroups(storages)) {
        const std::optional<sSearch> search =
            key.first == eRaidMetadata::LinuxMd ? PrepareSearch(group, holders, limits) : std::nullopt;
        if (!search)
            continue;
        std::vector<std::pair<sItem, uint64_t>> fitting; // and how many of its blocks the array uses
        for (const sItem &one : items) {
            if (const uint64_t count = CountBlocksIfMember(one, *search, limits, storages.GetDetector()))
                fitting.emplace_back(one, count);
        }
        if (fitting.size() != 1)
            continue;
        const auto &[found, blockCount] = fitting.front();
        AddMembersByOthers(
            storages, found.storage, found.item, [&](const sPartStart &start, cPartTreeBuilder &builder) {
                start.item.record.SetExtension(std::make_unique<cPartParser>(ePartParser::LinuxMd));
                AddMember(start, builder, search->firstBlock, blockCount, search->info);
            });
        return true;
    }
    return false;
}

} // namespace tessaro
