#include "storage/raid/assembly/groups.h"

#include "io/views/remap_io.h"

#include <algorithm>
#include <set>
#include <utility>

namespace tessaro {
namespace {

// What lies inside a member is looked at in its array. A span, stripe set or mirror of one member needs none.
void CollectRaidInfos(const std::vector<cItemPtr<cPartTreeItem>> &items, const cHalves &lookedInto,
                      cGroups &groups)
{
    for (const auto &item : items) {
        const auto *info = item->record.Find<cPartSoftRAIDInfo>();
        const bool isMember = info && (info->memberCount > 1 || info->level == eSoftRaidLevel::None ||
                                       info->level > eSoftRaidLevel::Mirror);
        if (isMember)
            groups[{info->metadata, info->arrayId}].push_back(&item->record);
        if (!isMember || lookedInto.contains(&item->record))
            CollectRaidInfos(item->GetChildren(), lookedInto, groups);
    }
}

bool HasPlace(const cPartSoftRAIDInfo &info) { return info.memberIndex < info.memberCount; }

// What the members that were written to last know of their array.
class cNewestState {
public:
    explicit cNewestState(const cGroup &group)
    {
        for (const sPartRecord *member : group)
            if (HasPlace(InfoOf(member)))
                eventCount_ = std::max(eventCount_, InfoOf(member).eventCount);
        for (const sPartRecord *member : group)
            if (const cPartSoftRAIDInfo &info = InfoOf(member); info.eventCount == eventCount_)
                failedPlaces_.insert(info.failedPlaces.begin(), info.failedPlaces.end());
    }

    // A member may be one event behind: the power failed while the metadata was written to one disk after the
    // other. But the failure of a disk counts as one event too, or in DDF as none. So a member is also stale
    // when the newest ones tell of a failure in its place and its own metadata does not: it is the disk that
    // failed.
    bool IsStale(const cPartSoftRAIDInfo &member) const
    {
        return eventCount_ - member.eventCount > 1 ||
               (failedPlaces_.contains(member.memberIndex) &&
                std::ranges::count(member.failedPlaces, member.memberIndex) == 0);
    }

private:
    uint64_t eventCount_ = 0;
    std::set<uint32_t> failedPlaces_;
};

// Leaves the newest first, and answers those that it took out.
cGroup DropSparesAndStaleMembers(cGroup &group)
{
    std::ranges::stable_sort(group, std::greater(),
                             [](const auto *member) { return InfoOf(member).eventCount; });
    const cNewestState newest(group);
    cGroup dropped;
    for (const sPartRecord *member : std::exchange(group, {}))
        (HasPlace(InfoOf(member)) && !newest.IsStale(InfoOf(member)) ? group : dropped).push_back(member);
    return dropped;
}

// In a RAID10, a disk that failed is the newest of its mirror when its twin is gone. Only the other mirrors
// show its age.
void DropOutdatedMirrors(cGroups &groups)
{
    std::map<std::string_view, uint64_t> newest;
    for (const auto &[key, group] : groups)
        for (const sPartRecord *member : group)
            if (const cPartSoftRAIDInfo *array = FindRaid10(InfoOf(member)))
                newest[array->arrayId] = std::max(newest[array->arrayId], array->eventCount);
    for (auto &[key, group] : groups) {
        const bool isAlone = std::ranges::all_of(group, [&](const sPartRecord *member) {
            return InfoOf(member).memberIndex == InfoOf(group.front()).memberIndex;
        });
        std::erase_if(group, [&](const sPartRecord *member) {
            const cPartSoftRAIDInfo *array = FindRaid10(InfoOf(member));
            return isAlone && array && array->eventCount < newest[array->arrayId];
        });
    }
}

// The half of a mirror that begins with its disk has its partitions beside it, not below it. When it is out
// of date, so are the members of further arrays in them.
void DropOutdatedMembers(cGroups &groups)
{
    std::map<const cBaseIO *, uint64_t> outdatedBlocks;
    for (auto &[key, group] : groups)
        for (const sPartRecord *member : DropSparesAndStaleMembers(group))
            if (member->GetFirstBlock() == 0 && InfoOf(member).level == eSoftRaidLevel::Mirror)
                outdatedBlocks[member->GetIO()] = member->GetBlockCount();
    for (auto &[key, group] : groups)
        std::erase_if(group, [&](const auto *member) {
            return member->GetFirstBlock() < outdatedBlocks[member->GetIO()];
        });
    DropOutdatedMirrors(groups);
}

uint64_t CountBlocksThere(const sPartRecord &member)
{
    const auto end = static_cast<uint64_t>(member.GetIO()->GetBlockCount());
    return std::min(member.GetBlockCount(), end - std::min(end, member.GetFirstBlock()));
}

// The member's device, without the blocks that hold old data: the array takes those from the others.
std::unique_ptr<cBaseIO> OpenDevice(const sPartRecord &member)
{
    std::unique_ptr<cBaseIO> device = member.GetIO()->Clone();
    if (!device || InfoOf(&member).staleBlocks.empty())
        return device;
    auto sound = std::make_unique<cIORemapIO>();
    sound->Attach(std::move(device));
    for (const auto &[first, count] : InfoOf(&member).staleBlocks)
        sound->AddMapping(static_cast<int64_t>(member.GetFirstBlock() + first), static_cast<int64_t>(count),
                          cIORemapIO::kNoData);
    return sound;
}

bool AddMember(cNestedIOResourceChain &members, const sPartRecord &member)
{
    const std::unique_ptr<cBaseIO> device = OpenDevice(member);
    return device && members.AddMember(*device, static_cast<int64_t>(member.GetFirstBlock()),
                                       static_cast<int64_t>(member.GetBlockCount()));
}

bool HasAllMembers(const cGroup &group)
{
    std::set<uint32_t> places;
    for (const sPartRecord *member : group)
        places.insert(InfoOf(member).memberIndex);
    return places.size() >= InfoOf(group.front()).memberCount;
}

// Whether the storage is an array with a member that fits.
template <class Fits> bool HasMember(const sStorage &storage, Fits fits)
{
    const auto *array = dynamic_cast<const cRaidIO *>(storage.io.get());
    return array && std::ranges::any_of(array->GetMembers().GetMembers(), [&](const auto &member) {
               return member.second.io && fits(member.second);
           });
}

bool IsInArray(cQRNLStorageManager &storages, const sPartRecord &member)
{
    const std::unique_ptr<cBaseIO> device = OpenDevice(member);
    return device && std::ranges::any_of(storages.GetStorages(), [&](const sStorage &storage) {
               return HasMember(storage, [&](const cNestedIOResourceChain::sMember &other) {
                   return static_cast<uint64_t>(other.firstBlock) == member.GetFirstBlock() &&
                          other.io->IsSameSource(*device);
               });
           });
}

} // namespace

const cPartSoftRAIDInfo &InfoOf(const sPartRecord *member) { return *member->Find<cPartSoftRAIDInfo>(); }

const cPartSoftRAIDInfo *FindRaid10(const cPartSoftRAIDInfo &info)
{
    const auto *above = dynamic_cast<const cPartSoftRAIDInfo *>(info.arrayExtension.get());
    return info.level == eSoftRaidLevel::Mirror && above && above->level == eSoftRaidLevel::Stripe ? above
                                                                                                   : nullptr;
}

cGroups FindGroups(cQRNLStorageManager &storages, const cHalves &lookedInto)
{
    cGroups groups;
    for (const sStorage &storage : storages.GetStorages())
        CollectRaidInfos(storage.tree.GetItems(), lookedInto, groups);
    DropOutdatedMembers(groups);
    return groups;
}

cHalves FindLoneHalves(cQRNLStorageManager &storages)
{
    cHalves halves;
    for (const auto &[key, group] : FindGroups(storages))
        if (!group.empty() && InfoOf(group.front()).level == eSoftRaidLevel::Mirror &&
            std::ranges::none_of(group, [&](const auto *half) { return IsInArray(storages, *half); }))
            halves.insert(group.front());
    return halves;
}

void RemoveArraysOfOtherHalves(cQRNLStorageManager &storages, const cHalves &halves)
{
    cGroup others;
    for (const sStorage &storage : storages.GetStorages())
        storage.tree.ForEachItem([&](const cPartTreeItem &item) {
            const auto *info = item.record.Find<cPartSoftRAIDInfo>();
            // One that begins with its disk has its partitions beside it, and they were not looked into.
            if (info && info->level == eSoftRaidLevel::Mirror && info->memberCount > 1 &&
                item.record.GetFirstBlock() != 0 && !halves.contains(&item.record))
                others.push_back(&item.record);
        });
    const auto isInOther = [&](const cNestedIOResourceChain::sMember &member) {
        return std::ranges::any_of(others, [&](const sPartRecord *half) {
            const auto first = static_cast<uint64_t>(member.firstBlock);
            return first > half->GetFirstBlock() && first - half->GetFirstBlock() < half->GetBlockCount() &&
                   member.io->IsSameSource(*half->GetIO());
        });
    };
    std::vector<const cBaseIO *> outdated;
    for (const sStorage &storage : storages.GetStorages())
        if (HasMember(storage, isInOther))
            outdated.push_back(storage.io.get());
    for (const cBaseIO *array : outdated)
        storages.RemoveStorage(*array);
}

std::vector<cGroup> SplitCopies(const cGroup &group)
{
    // The members on one disk follow each other. A place that comes again belongs to a copy on the same disk.
    std::vector<cGroup> disks;
    std::set<uint32_t> places;
    for (const sPartRecord *member : group) {
        const uint32_t place = InfoOf(member).memberIndex;
        if (disks.empty() || disks.back().front()->GetIO() != member->GetIO() || places.contains(place)) {
            disks.emplace_back();
            places.clear();
        }
        disks.back().push_back(member);
        places.insert(place);
    }
    std::vector<cGroup> copies;
    std::map<uint64_t, cGroup, std::greater<>> versions;
    for (const cGroup &disk : disks) {
        if (HasAllMembers(disk))
            copies.push_back(disk);
        else
            std::ranges::copy(disk, std::back_inserter(versions[InfoOf(disk.front()).groupVersion]));
    }
    cGroup others;
    for (const auto &[version, members] : versions) {
        if (HasAllMembers(members))
            copies.push_back(members);
        else
            std::ranges::copy(members, std::back_inserter(others));
    }
    if (!others.empty())
        copies.push_back(others);
    return copies;
}

std::optional<cGroup> FillSlots(const cGroup &group)
{
    const cPartSoftRAIDInfo &first = InfoOf(group.front());
    if (first.memberCount > cRaidIO::kMostMembers)
        return std::nullopt;
    cGroup slots(first.memberCount);
    for (const sPartRecord *member : group) {
        const cPartSoftRAIDInfo &info = InfoOf(member);
        if (info.memberCount != first.memberCount || info.level != first.level)
            return std::nullopt;
        // Of two images of one disk, one may have been cut short.
        const sPartRecord *&slot = slots[info.memberIndex];
        if (!slot || (info.eventCount == InfoOf(slot).eventCount &&
                      CountBlocksThere(*member) > CountBlocksThere(*slot)))
            slot = member;
    }
    return slots;
}

std::unique_ptr<cRaidIO> CreateFromSlots(const cGroup &slots, const cPartSoftRAIDInfo &info, bool parallel)
{
    cNestedIOResourceChain members;
    for (const sPartRecord *member : slots) {
        if (!member)
            members.AddPlaceholder();
        else if (!AddMember(members, *member))
            return nullptr;
    }
    return CreateArrayFromInfo(members, info, parallel);
}

bool SharesMember(const cRaidIO &array, const cRaidIO &other, int32_t member)
{
    const auto &ours = array.GetMembers().GetMembers().at(member);
    const auto &theirs = other.GetMembers().GetMembers().at(member);
    return !other.IsMissing(member) && ours.firstBlock == theirs.firstBlock &&
           ours.blockCount == theirs.blockCount && ours.io->IsSameSource(*theirs.io);
}

cRaidIO *FindAssembledArray(cQRNLStorageManager &storages, const cRaidIO &fresh)
{
    for (const sStorage &storage : storages.GetStorages()) {
        auto *earlier = dynamic_cast<cRaidIO *>(storage.io.get());
        for (int32_t i = 0; earlier && earlier->HasSameLayout(fresh) && i < fresh.GetMemberCount(); ++i)
            if (SharesMember(*earlier, fresh, i))
                return earlier;
    }
    return nullptr;
}

} // namespace tessaro
