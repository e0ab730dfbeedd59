#include "storage/raid/assembly.h"

#include "io/raid/adaptec_raid6_io.h"
#include "io/raid/mirror_io.h"
#include "io/raid/raid3_io.h"
#include "io/raid/raid6_io.h"
#include "io/raid/raidz_io.h"
#include "io/raid/span_io.h"
#include "io/raid/stripe_io.h"
#include "io/views/remap_io.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/parsers/raid/intel_matrix.h"
#include "storage/parsers/raid/linux_md.h"
#include "storage/parsers/volumes/ldm.h"
#include "storage/parsers/volumes/lvm2.h"
#include "storage/raid/former_member.h"
#include "storage/raid/supposed_member.h"
#include "storage/raid/zfs_pool.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace tessaro {
namespace {

constexpr int kMostLevels = 16; // of arrays inside arrays

eParityLayout GetParityLayout(const cPartSoftRAIDInfo &info)
{
    using enum eSoftRaidLayout;
    const bool isRaid5 = info.level == eSoftRaidLevel::Raid5;
    const bool isRaid6 = info.level == eSoftRaidLevel::Raid6;
    if (info.layout <= RightAsymmetric)
        return static_cast<eParityLayout>(info.layout);
    if (info.layout == LeftByTwo && (isRaid5 || isRaid6))
        return eParityLayout::LeftByTwo;
    if (info.layout == RightByTwo && isRaid6)
        return eParityLayout::RightByTwo;
    if ((info.layout == Raid5ParityLast && isRaid5) || (info.layout == Raid6ParityLast && isRaid6))
        return eParityLayout::ParityLast;
    return eParityLayout::LeftSymmetric;
}

sRaid6Coding GetRaid6Coding(const cPartSoftRAIDInfo &info)
{
    constexpr eCoefficientIndex kIndices[] = {eCoefficientIndex::AfterParity, eCoefficientIndex::Member,
                                              eCoefficientIndex::AmongData};
    constexpr eCoefficientSource kSources[] = {eCoefficientSource::Linear, eCoefficientSource::PowersOfTwo,
                                               eCoefficientSource::TwoTables, eCoefficientSource::Table};
    return {.isPBeforeQ = info.isPBeforeQ,
            .polynomial =
                info.polynomial == eSoftRaidPolynomial::X14D ? ePolynomial::X14D : ePolynomial::X11D,
            .index = kIndices[static_cast<size_t>(info.coefficientIndex)],
            .source = kSources[static_cast<size_t>(info.coefficientSource)]};
}

template <class Array, class Open> std::unique_ptr<cRaidIO> Create(Open open)
{
    auto array = std::make_unique<Array>();
    return open(*array) ? std::move(array) : nullptr;
}

template <class Array, class... Arguments>
std::unique_ptr<cRaidIO> CreateWithLayout(const Arguments &...arguments)
{
    return Create<Array>([&](Array &array) { return array.OpenWithLayout(arguments...); });
}

std::unique_ptr<cRaidIO> CreateArray(const cNestedIOResourceChain &members, const cPartSoftRAIDInfo &info,
                                     bool parallel)
{
    constexpr bool kReadOnly = true;
    const uint32_t stripe = info.stripeBytes / kBlockSize;
    const sParityLayout layout = {GetParityLayout(info), stripe, info.parityDelay, info.rotationOffset};
    switch (info.level) {
    case eSoftRaidLevel::Span:
        return Create<cRaidJIO>([&](cRaidJIO &array) { return array.Open(members, kReadOnly); });
    case eSoftRaidLevel::Stripe:
        return CreateWithLayout<cRaid0IO>(members, stripe, parallel, kReadOnly, info.longerMembers);
    case eSoftRaidLevel::Mirror:
        return CreateWithLayout<cRaid1IO>(members, parallel, kReadOnly, /*balance=*/true);
    case eSoftRaidLevel::DedicatedParity:
        if (stripe == 0)
            return CreateWithLayout<cRaid3IO>(members, info.stripeBytes, parallel, kReadOnly);
        return CreateWithLayout<cRaid5IO>(members, sParityLayout{eParityLayout::ParityLast, stripe}, parallel,
                                          kReadOnly);
    case eSoftRaidLevel::Raid5:
        return CreateWithLayout<cRaid5IO>(members, layout, parallel, kReadOnly);
    case eSoftRaidLevel::Raid6:
        return CreateWithLayout<cRaid6IO>(members, layout, GetRaid6Coding(info), parallel, kReadOnly);
    case eSoftRaidLevel::AdjacentMirror:
        return CreateWithLayout<cRaid1EIO>(members, stripe, eMirrorVariant::Adjacent, kReadOnly);
    case eSoftRaidLevel::OffsetMirror:
        return CreateWithLayout<cRaid1EIO>(members, stripe, eMirrorVariant::Offset, kReadOnly);
    case eSoftRaidLevel::Raid5EE:
        return Create<cAdaptecRaid5EEIO>(
            [&](cAdaptecRaid5EEIO &array) { return array.OpenRaid5EE(members, layout.kind, stripe); });
    case eSoftRaidLevel::AdaptecRaid6:
        return CreateWithLayout<cRaid6AIO>(members, stripe, kReadOnly);
    default:
        return nullptr;
    }
}

// The items that call themselves members of one array, in the order in which they were found.
using cGroup = std::vector<const sPartRecord *>;
using cGroups = std::map<std::pair<eRaidMetadata, std::string>, cGroup>;

const cPartSoftRAIDInfo &InfoOf(const sPartRecord *member) { return *member->Find<cPartSoftRAIDInfo>(); }

// What lies inside a member is looked at in its array. A span, stripe set or mirror of one member needs none.
void CollectRaidInfos(const std::vector<cItemPtr<cPartTreeItem>> &items, cGroups &groups)
{
    for (const auto &item : items) {
        const auto *info = item->record.Find<cPartSoftRAIDInfo>();
        if (info && (info->memberCount > 1 || info->level == eSoftRaidLevel::None ||
                     info->level > eSoftRaidLevel::Mirror))
            groups[{info->metadata, info->arrayId}].push_back(&item->record);
        else
            CollectRaidInfos(item->GetChildren(), groups);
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

// The RAID10 whose stripes the mirror holds; null for any other.
const cPartSoftRAIDInfo *FindRaid10(const cPartSoftRAIDInfo &info)
{
    const auto *above = dynamic_cast<const cPartSoftRAIDInfo *>(info.arrayExtension.get());
    return info.level == eSoftRaidLevel::Mirror && above && above->level == eSoftRaidLevel::Stripe ? above
                                                                                                   : nullptr;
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

// The member for each place, null for a missing one; nothing when the members disagree about the array.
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

bool AddMember(cNestedIOResourceChain &members, const sPartRecord &member)
{
    const std::unique_ptr<cBaseIO> sound =
        InfoOf(&member).staleBlocks.empty() ? nullptr : HideStaleBlocks(member);
    return members.AddMember(sound ? *sound : *member.GetIO(), static_cast<int64_t>(member.GetFirstBlock()),
                             static_cast<int64_t>(member.GetBlockCount()));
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

// Whether the other has that member, and the array has the same.
bool SharesMember(const cRaidIO &array, const cRaidIO &other, int32_t member)
{
    const auto &ours = array.GetMembers().GetMembers().at(member);
    const auto &theirs = other.GetMembers().GetMembers().at(member);
    return !other.IsMissing(member) && ours.firstBlock == theirs.firstBlock &&
           ours.blockCount == theirs.blockCount && ours.io->IsSameSource(*theirs.io);
}

// The storage that stands for the same array already, perhaps with other members missing.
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

// Answers whether the earlier array got a member.
bool FillMissing(cRaidIO &earlier, const cRaidIO &fresh)
{
    bool isUpdated = false;
    for (const auto &[i, member] : fresh.GetMembers().GetMembers())
        if (!fresh.IsMissing(i) && !SharesMember(earlier, fresh, i))
            isUpdated |= earlier.SetMember(i, member.io.get(), member.firstBlock, member.blockCount);
    return isUpdated;
}

std::unique_ptr<cPartExtension> MakeRootExtension(const cPartSoftRAIDInfo &info)
{
    if (info.arrayExtension)
        return info.arrayExtension->CloneExtension();
    // The id of a whole logical volume is text; those of its parts are not.
    const bool isText = info.arrayId.size() > 4 && info.arrayId[3] >= 32 && (info.arrayId[3] & 0x80) == 0;
    return info.metadata == eRaidMetadata::Lvm2 && isText ? std::make_unique<cLVMLVID>(info.arrayId)
                                                          : nullptr;
}

// Whether the mirror belongs to a RAID10 that is whole, because there is a disk of each mirror.
bool IsInWholeRaid10(const cPartSoftRAIDInfo &mirror, const cGroups &groups)
{
    const cPartSoftRAIDInfo *raid10 = FindRaid10(mirror);
    if (!raid10)
        return false;
    std::set<uint32_t> mirrors;
    for (const auto &[key, group] : groups)
        for (const sPartRecord *member : group)
            if (const cPartSoftRAIDInfo *above = FindRaid10(InfoOf(member));
                above && above->metadata == raid10->metadata && above->arrayId == raid10->arrayId)
                mirrors.insert(above->memberIndex);
    return mirrors.size() == raid10->memberCount;
}

void AssembleGroup(cQRNLStorageManager &storages, const cGroup &group, const cGroups &groups,
                   const sAssemblyOptions &options, sAssemblyStats &stats)
{
    if (group.empty())
        return;
    const cPartSoftRAIDInfo &info = InfoOf(group.front());
    if (info.level == eSoftRaidLevel::None || info.memberCount == 1)
        return;

    const bool mayLackMembers = options.allowIncomplete || IsInWholeRaid10(info, groups);
    const std::optional<cGroup> slots = FillSlots(group);
    if (slots && std::ranges::count(*slots, nullptr) > (mayLackMembers ? info.GetMostMissing() : 0)) {
        ++stats.incomplete;
        return;
    }
    std::unique_ptr<cRaidIO> array = slots ? CreateFromSlots(*slots, info, options.parallel) : nullptr;
    if (!array) {
        ++stats.rejected;
    } else if (!TakeOutFormerMembers(*array, *slots, info.GetMostMissing(), storages)) {
        ++stats.incomplete;
    } else if (cRaidIO *earlier = FindAssembledArray(storages, *array)) {
        stats.updated += options.fillMissing && FillMissing(*earlier, *array);
    } else if (!options.jbodOnly || info.level == eSoftRaidLevel::Span) {
        storages.AddStorage(std::move(array), MakeRootExtension(info));
        ++stats.created;
    }
}

cGroups FindGroups(cQRNLStorageManager &storages)
{
    cGroups groups;
    for (const sStorage &storage : storages.GetStorages())
        CollectRaidInfos(storage.tree.GetItems(), groups);
    DropOutdatedMembers(groups);
    return groups;
}

// The place of the only member that a Linux array lacks, though one should be there.
std::optional<uint32_t> FindOnlyEmptyPlace(const cGroup &group, const cGroup &slots)
{
    const auto place = std::ranges::find(slots, nullptr) - slots.begin();
    const bool hasFailed = std::ranges::any_of(group, [&](const sPartRecord *member) {
        return std::ranges::count(InfoOf(member).failedPlaces, place) != 0;
    });
    return std::ranges::count(slots, nullptr) == 1 && !hasFailed ? std::optional(static_cast<uint32_t>(place))
                                                                 : std::nullopt;
}

// One bad sector may take a member's metadata. Marks the disk that is the member which an array lacks, when
// it is the only one whose contents fit. Answers whether there was one.
bool FindMemberWithoutMetadata(cQRNLStorageManager &storages)
{
    constexpr int kMostTries = 256; // each reads some hundred blocks, and a disk may be made of halves of mirrors
    int tries = 0;
    for (const auto &[key, group] : FindGroups(storages)) {
        std::optional<cGroup> slots;
        if (key.first == eRaidMetadata::LinuxMd && !group.empty())
            slots = FillSlots(group);
        const auto place = slots ? FindOnlyEmptyPlace(group, *slots) : std::nullopt;
        if (!place)
            continue;
        std::vector<const sSupposedMember *> fitting;
        const std::vector<sSupposedMember> all = FindMDMembersByAnother(*group.front(), *place, storages);
        for (const sSupposedMember &one : all) {
            if (++tries > kMostTries)
                return false;
            const uint64_t first = one.item.record.GetFirstBlock() + one.firstBlock;
            sPartRecord record(*one.storage.io, first, one.blockCount);
            record.SetExtension(one.info.CloneExtension());
            (*slots)[*place] = &record;
            const std::unique_ptr<cRaidIO> array = CreateFromSlots(*slots, one.info, /*parallel=*/false);
            if (array && HasContentsOfMember(*array, one.info, storages.GetDetector()))
                fitting.push_back(&one);
        }
        if (fitting.size() != 1)
            continue;
        const sSupposedMember &found = *fitting.front();
        AddMembersByOthers(
            storages, found.storage, found.item, [&](const sPartStart &start, cPartTreeBuilder &builder) {
                start.item.record.SetExtension(std::make_unique<cPartParser>(ePartParser::LinuxMd));
                AddMember(start, builder, found.firstBlock, found.blockCount, found.info);
            });
        return true;
    }
    return false;
}

// Answers whether it made an array. Every pass meets the groups that fail again, and counts them anew.
bool RunPass(cQRNLStorageManager &storages, const sAssemblyOptions &options, sAssemblyStats &stats)
{
    ReadLvm2VolumesByOtherDisks(storages);
    ReadDynamicDisksByOtherDisks(storages);
    const cGroups groups = FindGroups(storages);
    const int createdBefore = stats.created;
    stats.rejected = stats.incomplete = 0;
    for (const auto &[key, group] : groups)
        AssembleGroup(storages, group, groups, options, stats);
    return stats.created > createdBefore;
}

// The members of one ZFS pool: those of each top-level vdev, by their place in it.
using cZfsVdevs = std::map<uint32_t, std::map<uint32_t, const sPartRecord *>>;

void CollectZfsMembers(const std::vector<cItemPtr<cPartTreeItem>> &items, std::map<uint64_t, cZfsVdevs> &pools)
{
    for (const auto &item : items) {
        if (const auto *member = item->record.Find<cZFSComponentInfo>())
            pools[member->poolGuid][member->vdevId][member->memberIndex] = &item->record;
        CollectZfsMembers(item->GetChildren(), pools);
    }
}

bool AddDisk(cNestedIOResourceChain &members, const sPartRecord &member, int64_t skipped = 0)
{
    return members.AddMember(*member.GetIO(), static_cast<int64_t>(member.GetFirstBlock()) + skipped,
                             static_cast<int64_t>(member.GetBlockCount()) - skipped);
}

// A disk, one half of a mirror, or a RAID-Z set that lacks no more members than it has parities.
bool AddZfsVdev(cNestedIOResourceChain &vdevs, const std::map<uint32_t, const sPartRecord *> &found)
{
    const auto &info = *found.begin()->second->Find<cZFSComponentInfo>();
    if (info.vdevType != eZfsVdev::RaidZ)
        return AddDisk(vdevs, *found.begin()->second);
    if (info.children > cRaidIO::kMostMembers || found.size() + info.parity < info.children)
        return false;
    cNestedIOResourceChain members;
    for (uint32_t place = 0; place < info.children; ++place) {
        if (const auto member = found.find(place); member == found.end())
            members.AddPlaceholder();
        else if (!AddDisk(members, *member->second, cRaidZIO::kLabelBlocks))
            return false;
    }
    cRaidZIO set;
    return set.OpenWithLayout(members, info.sectorSize / kBlockSize, info.parity) && vdevs.AddMember(set);
}

// A pool of one disk or mirror mounts where it lies.
void AssembleZfsPools(cQRNLStorageManager &storages, sAssemblyStats &stats)
{
    std::map<uint64_t, cZfsVdevs> pools;
    for (const sStorage &storage : storages.GetStorages())
        CollectZfsMembers(storage.tree.GetItems(), pools);
    for (const auto &[guid, found] : pools) {
        const uint32_t last = found.rbegin()->first;
        const auto &first = *found.begin()->second.begin()->second->Find<cZFSComponentInfo>();
        if (last >= cRaidIO::kMostMembers || (last == 0 && first.vdevType != eZfsVdev::RaidZ))
            continue;
        cNestedIOResourceChain vdevs;
        for (uint32_t id = 0; id <= last; ++id) {
            if (const auto vdev = found.find(id); vdev == found.end() || !AddZfsVdev(vdevs, vdev->second))
                vdevs.AddPlaceholder();
        }
        auto pool = std::make_unique<cRaidJIO>();
        if (!pool->Open(vdevs, true) || FindAssembledArray(storages, *pool))
            continue;
        storages.AddStorage(std::move(pool), std::make_unique<cZFSAssembledPoolInfo>());
        ++stats.created;
    }
}

void CollectBtrfsMembers(const std::vector<cItemPtr<cPartTreeItem>> &items,
                         std::map<std::array<uint64_t, 2>, std::map<uint64_t, const sPartRecord *>> &volumes)
{
    for (const auto &item : items) {
        if (const auto *member = item->record.Find<cBtrfsVolumeInfo>())
            volumes[member->volumeUuid].emplace(member->deviceId, &item->record);
        CollectBtrfsMembers(item->GetChildren(), volumes);
    }
}

// The reader finds its way among the disks by itself. The halves of a mirror mount alone.
void AssembleBtrfsVolumes(cQRNLStorageManager &storages, sAssemblyStats &stats)
{
    std::map<std::array<uint64_t, 2>, std::map<uint64_t, const sPartRecord *>> volumes;
    for (const sStorage &storage : storages.GetStorages())
        CollectBtrfsMembers(storage.tree.GetItems(), volumes);
    for (const auto &[uuid, found] : volumes) {
        if (std::ranges::all_of(found, [](const auto &disk) {
                return disk.second->FindExtension(eExtension::FileSystem) != nullptr;
            }))
            continue;
        cNestedIOResourceChain disks;
        for (const auto &[id, disk] : found)
            AddDisk(disks, *disk);
        auto volume = std::make_unique<cRaidJIO>();
        if (found.size() < 2 || !volume->Open(disks, true) || FindAssembledArray(storages, *volume))
            continue;
        storages.AddStorage(std::move(volume));
        ++stats.created;
    }
}

} // namespace

sAssemblyStats AssembleVirtualRaids(cQRNLStorageManager &storages, const sAssemblyOptions &options)
{
    // Whole arrays go first: one of them may be the member that another lacks.
    sAssemblyOptions wholeOnly = options;
    wholeOnly.allowIncomplete = false;
    sAssemblyStats stats;
    ReadIntelDisksByOtherDisks(storages);
    for (int level = 0; level < kMostLevels; ++level)
        if (!RunPass(storages, wholeOnly, stats) && !FindMemberWithoutMetadata(storages) &&
            !(options.allowIncomplete && RunPass(storages, options, stats)))
            break;
    AssembleZfsPools(storages, stats);
    AssembleBtrfsVolumes(storages, stats);
    return stats;
}

std::unique_ptr<cRaidIO> CreateArrayFromInfo(const cNestedIOResourceChain &members,
                                             const cPartSoftRAIDInfo &info, bool parallel)
{
    std::unique_ptr<cRaidIO> array = CreateArray(members, info, parallel);
    if (array && !info.arrayName.empty())
        array->SetName(info.arrayName);
    return array;
}

} // namespace tessaro
