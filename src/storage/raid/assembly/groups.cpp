#include "storage/raid/assembly/groups.h"

#include "io/views/remap_io.h"

#include <algorithm>
#include <set>
#include <utility>

namespace tessaro {
namespace {

// What lies inside a member is looked at in its array. A span, stripe set or mirror of one member needs none,
// and neither does what stands for a mirror that was not put together.
void CollectRaidInfos(const std::vector<cItemPtr<cPartTreeItem>> &items, cGroups &groups,
                      const std::set<const sPartRecord *> &mirrors)
{
    for (const auto &item : items) {
        const auto *info = item->record.Find<cPartSoftRAIDInfo>();
        const bool isMember = info && (info->memberCount > 1 || info->level == eSoftRaidLevel::None ||
                                       info->level > eSoftRaidLevel::Mirror);
        if (isMember)
            groups[{info->metadata, info->arrayId}].push_back(&item->record);
        if (!isMember || mirrors.contains(&item->record))
            CollectRaidInfos(item->GetChildren(), groups, mirrors);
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

// The member's device without the blocks that hold old data, so that the array takes those from the others.
std::unique_ptr<cBaseIO> HideStaleBlocks(const sPartRecord &member)
{
    auto device = std::make_unique<cIORemapIO>();
    device->Attach(member.GetIO()->Clone());
    for (const auto &[first, count] : InfoOf(&member).staleBlocks)
        device->AddMapping(static_cast<int64_t>(member.GetFirstBlock() + first), static_cast<int64_t>(count),
                           cIORemapIO::kNoData);
    return device;
}

bool IsInArray(cQRNLStorageManager &storages, const sPartRecord &member)
{
    const std::unique_ptr<cBaseIO> sound =
        InfoOf(&member).staleBlocks.empty() ? nullptr : HideStaleBlocks(member);
    const cBaseIO &io = sound ? *sound : *member.GetIO();
    return std::ranges::any_of(storages.GetStorages(), [&](const sStorage &storage) {
        const auto *array = dynamic_cast<const cRaidIO *>(storage.io.get());
        return array && std::ranges::any_of(array->GetMembers().GetMembers(), [&](const auto &one) {
                   return one.second.io && one.second.io->IsSameSource(io) &&
                          static_cast<uint64_t>(one.second.firstBlock) == member.GetFirstBlock();
               });
    });
}

// What was made of one disk of a mirror makes room when there is all of the mirror, or a newer disk of it.
void RemoveArraysOfOthers(cQRNLStorageManager &storages, const std::set<const sPartRecord *> &mirrors)
{
    std::vector<const sPartRecord *> others;
    for (sStorage &storage : storages.GetStorages())
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            const auto *info = item.record.Find<cPartSoftRAIDInfo>();
            if (info && info->level == eSoftRaidLevel::Mirror && info->memberCount > 1 &&
                item.record.GetFirstBlock() != 0 && !mirrors.contains(&item.record))
                others.push_back(&item.record);
        });
    std::vector<const cBaseIO *> outdated;
    for (const sStorage &storage : storages.GetStorages()) {
        const auto *array = dynamic_cast<const cRaidIO *>(storage.io.get());
        const auto isInside = [&](const auto &one) {
            return one.second.io && std::ranges::any_of(others, [&](const sPartRecord *mirror) {
                       const auto first = static_cast<uint64_t>(one.second.firstBlock);
                       return first > mirror->GetFirstBlock() &&
                              first - mirror->GetFirstBlock() < mirror->GetBlockCount() &&
                              one.second.io->IsSameSource(*mirror->GetIO());
                   });
        };
        if (array && std::ranges::any_of(array->GetMembers().GetMembers(), isInside))
            outdated.push_back(storage.io.get());
    }
    for (const cBaseIO *array : outdated)
        storages.RemoveStorage(*array);
}

bool AddMember(cNestedIOResourceChain &members, const sPartRecord &member)
{
    const std::unique_ptr<cBaseIO> sound =
        InfoOf(&member).staleBlocks.empty() ? nullptr : HideStaleBlocks(member);
    return members.AddMember(sound ? *sound : *member.GetIO(), static_cast<int64_t>(member.GetFirstBlock()),
                             static_cast<int64_t>(member.GetBlockCount()));
}

} // namespace

const cPartSoftRAIDInfo &InfoOf(const sPartRecord *member) { return *member->Find<cPartSoftRAIDInfo>(); }

const cPartSoftRAIDInfo *FindRaid10(const cPartSoftRAIDInfo &info)
{
    const auto *above = dynamic_cast<const cPartSoftRAIDInfo *>(info.arrayExtension.get());
    return info.level == eSoftRaidLevel::Mirror && above && above->level == eSoftRaidLevel::Stripe ? above
                                                                                                   : nullptr;
}

cGroups FindGroups(cQRNLStorageManager &storages, bool looksIntoMirrors)
{
    const auto find = [&storages](const std::set<const sPartRecord *> &mirrors) {
        cGroups groups;
        for (const sStorage &storage : storages.GetStorages())
            CollectRaidInfos(storage.tree.GetItems(), groups, mirrors);
        DropOutdatedMembers(groups);
        return groups;
    };
    cGroups groups = find({});
    if (!looksIntoMirrors)
        return groups;
    std::set<const sPartRecord *> newest; // of each mirror that was not put together
    for (const auto &[key, group] : groups)
        if (!group.empty() && InfoOf(group.front()).level == eSoftRaidLevel::Mirror &&
            std::ranges::none_of(group, [&](const auto *member) { return IsInArray(storages, *member); }))
            newest.insert(group.front());
    RemoveArraysOfOthers(storages, newest);
    return find(newest);
}

std::vector<cGroup> PartCopies(const cGroup &group)
{
    std::vector<cGroup> places; // the pieces in one place of a disk follow each other
    std::set<uint32_t> indices;
    for (const sPartRecord *member : group) {
        const uint32_t index = InfoOf(member).memberIndex;
        if (places.empty() || places.back().front()->GetIO() != member->GetIO() ||
            !indices.insert(index).second) {
            places.emplace_back();
            indices = {index};
        }
        places.back().push_back(member);
    }
    std::vector<cGroup> arrays;
    cGroup rest;
    for (const cGroup &place : places) {
        if (place.size() < InfoOf(place.front()).memberCount)
            rest.insert(rest.end(), place.begin(), place.end());
        else
            arrays.push_back(place);
    }
    if (!rest.empty())
        arrays.push_back(rest);
    return arrays;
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
