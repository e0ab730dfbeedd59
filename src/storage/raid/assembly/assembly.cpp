#include "storage/raid/assembly.h"

#include "storage/raid/assembly/former_members.h"
#include "storage/raid/assembly/groups.h"
#include "storage/raid/assembly/lost_metadata.h"
#include "storage/raid/assembly/pools.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

constexpr int kMostLevels = 16; // of arrays inside arrays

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

// For each RAID10 the mirrors of which there is a disk.
using cMirrors = std::map<std::pair<eRaidMetadata, std::string_view>, std::set<uint32_t>>;

cMirrors CollectMirrors(const cGroups &groups)
{
    cMirrors mirrors;
    for (const auto &[key, group] : groups)
        for (const sPartRecord *member : group)
            if (const cPartSoftRAIDInfo *raid10 = FindRaid10(InfoOf(member)))
                mirrors[{raid10->metadata, raid10->arrayId}].insert(raid10->memberIndex);
    return mirrors;
}

// Whether the mirror belongs to a RAID10 that is whole, because there is a disk of each mirror.
bool IsInWholeRaid10(const cPartSoftRAIDInfo &mirror, const cMirrors &mirrors)
{
    const cPartSoftRAIDInfo *raid10 = FindRaid10(mirror);
    return raid10 && mirrors.at({raid10->metadata, raid10->arrayId}).size() == raid10->memberCount;
}

void AssembleGroup(cQRNLStorageManager &storages, const cGroup &group, const cMirrors &mirrors,
                   const sAssemblyOptions &options, sAssemblyStats &stats)
{
    if (group.empty())
        return;
    const cPartSoftRAIDInfo &info = InfoOf(group.front());
    if (info.level == eSoftRaidLevel::None || info.memberCount == 1)
        return;

    const bool mayLackMembers = options.allowIncomplete || IsInWholeRaid10(info, mirrors);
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

// Answers whether it made an array. Every pass meets the groups that fail again, and counts them anew.
bool RunPass(cQRNLStorageManager &storages, const sAssemblyOptions &options, sAssemblyStats &stats,
             const cHalves &halves = {})
{
    CompleteVolumeGroups(storages);
    CompleteDynamicDisks(storages);
    const cGroups groups = FindGroups(storages, halves);
    const cMirrors mirrors = CollectMirrors(groups);
    const int createdBefore = stats.created;
    stats.rejected = stats.incomplete = 0;
    for (const auto &[key, group] : groups)
        for (const cGroup &array : SplitCopies(group))
            AssembleGroup(storages, array, mirrors, options, stats);
    return stats.created > createdBefore;
}

// A disk of a mirror that was not put together may hold all members of other arrays.
int AssembleInHalves(cQRNLStorageManager &storages, const sAssemblyOptions &options)
{
    sAssemblyStats stats;
    for (int level = 0; level < kMostLevels; ++level) {
        const cHalves halves = FindLoneHalves(storages);
        RemoveArraysOfOtherHalves(storages, halves);
        if (halves.empty() || !RunPass(storages, options, stats, halves))
            break;
    }
    return stats.created;
}

} // namespace

sAssemblyStats AssembleVirtualRaids(cQRNLStorageManager &storages, const sAssemblyOptions &options)
{
    // Whole arrays go first: one of them may be the member that another lacks.
    sAssemblyOptions wholeOnly = options;
    wholeOnly.allowIncomplete = false;
    sAssemblyStats stats;
    CompleteIntelSets(storages);
    for (int level = 0; level < kMostLevels; ++level)
        if (!RunPass(storages, wholeOnly, stats) && !FindLostLinuxMember(storages) &&
            !(options.allowIncomplete && RunPass(storages, options, stats)))
            break;
    stats.created += AssembleInHalves(storages, wholeOnly);
    stats.created += JoinPools(storages);
    return stats;
}

} // namespace tessaro
