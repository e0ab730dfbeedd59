// The disks of a ZFS pool, or of a Btrfs volume, each tell which one they belong to, their place in it, and
// in which state it was when they were last written to. The readers find their way among the disks by
// themselves; they get them as one concatenation.
//
// A disk that was replaced, or was away for a while, still claims its place. It is in an older state than the
// others, and left out: neither reader could tell its old data from the files'. So is a disk that holds a
// newer volume by now, and one of a copy of the pool that went its own way.

#include "storage/raid/assembly/pools.h"

#include "base/text/format.h"
#include "io/dummy_io.h"
#include "io/raid/mirror_io.h"
#include "io/raid/raidz_io.h"
#include "io/raid/span_io.h"
#include "storage/fs_type.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/raid/zfs_pool.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>

namespace tessaro {
namespace {

using cDisks = std::vector<sPartRecord *>;

// Of what one disk claims to hold, no more is looked at. Nobody divides a disk among so many members.
constexpr int kMostOnOneDisk = 16;

bool IsJoined(const sStorage &storage)
{
    const auto &items = storage.tree.GetItems();
    const auto *volume = items.empty() ? nullptr : items.front()->record.Find<cBtrfsVolumeInfo>();
    return (volume && volume->isJoined) ||
           (!items.empty() && items.front()->record.Find<cZFSAssembledPoolInfo>());
}

// The members of each pool or volume, by its id.
template <class Info, class Id>
std::map<Id, cDisks> CollectMembers(cQRNLStorageManager &storages, Id Info::*id)
{
    std::map<Id, cDisks> members;
    for (sStorage &storage : storages.GetStorages()) {
        int left = IsJoined(storage) ? 0 : kMostOnOneDisk;
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            if (const auto *info = item.record.Find<Info>(); info && left-- > 0)
                members[info->*id].push_back(&item.record);
        });
    }
    return members;
}

bool AddDisk(cNestedIOResourceChain &members, const sPartRecord &disk, int64_t skipped = 0)
{
    return members.AddMember(*disk.GetIO(), static_cast<int64_t>(disk.GetFirstBlock()) + skipped,
                             static_cast<int64_t>(disk.GetBlockCount()) - skipped);
}

// How many of the pool's disks an earlier one has, too.
int64_t CountShared(const cNestedIOResourceChain &disks, const cNestedIOResourceChain &earlier)
{
    return std::ranges::count_if(disks.GetMembers(), [&](const auto &disk) {
        return std::ranges::any_of(earlier.GetMembers(), [&](const auto &other) {
            return disk.second.firstBlock == other.second.firstBlock &&
                   disk.second.io->IsSameSource(*other.second.io);
        });
    });
}

enum class eJoined { No, Before, Now };

// Lists the disks as one item if that mounts. An earlier one that lacks some of them makes room for it.
eJoined Join(cQRNLStorageManager &storages, const cNestedIOResourceChain &members,
             std::unique_ptr<cPartExtension> mark)
{
    auto joined = std::make_unique<cRaidJIO>();
    if (!joined->Open(members, /*readOnly=*/true))
        return eJoined::No;
    const cNestedIOResourceChain all = ListPoolDisks(*joined);
    const cRaidIO *earlier = nullptr;
    for (const sStorage &storage : storages.GetStorages()) {
        const auto *other = IsJoined(storage) ? dynamic_cast<const cRaidIO *>(storage.io.get()) : nullptr;
        const int64_t shared = other ? CountShared(all, ListPoolDisks(*other)) : 0;
        if (shared == std::ssize(all.GetMembers()))
            return eJoined::Before;
        if (shared > 0)
            earlier = other;
    }
    const sStorage &storage = storages.AddStorage(std::move(joined), std::move(mark));
    const sPartRecord &volume = storage.tree.GetItems().front()->record;
    if (!volume.FindExtension(eExtension::FileSystem)) {
        storages.RemoveStorage(*storage.io);
        return eJoined::No;
    }
    const auto *label = volume.Find<cPartNameData>();
    const eFsType type = volume.Find<cBtrfsVolumeInfo>() ? eFsType::Btrfs : eFsType::Zfs;
    storage.io->SetName(
        label ? label->name
              : FormatWideText(u"%s (%d drives)", GetFsTypeName(type), all.GetMembers().size()));
    if (earlier)
        storages.RemoveStorage(*earlier);
    return eJoined::Now;
}

// The newest disk shows which others belong to it. When these make nothing, the newest of the rest has its
// turn.
int JoinNewest(cDisks disks, bool (*belongs)(const sPartRecord *disk, const sPartRecord *newest),
               const std::function<eJoined(const cDisks &)> &join)
{
    while (!disks.empty()) {
        const auto others = std::ranges::stable_partition(
            disks, [&, newest = disks.front()](const sPartRecord *disk) { return belongs(disk, newest); });
        const cDisks together(disks.begin(), others.begin());
        const eJoined joined = join(together);
        if (joined == eJoined::No) {
            disks.erase(disks.begin(), others.begin());
            continue;
        }
        // What one of them shows alone is a part of the same, or older: also a second half of a mirror.
        for (sPartRecord *disk : together) {
            disk->RemoveExtension(eExtension::FileSystem);
            disk->RemoveExtension(eExtension::Name);
        }
        return joined == eJoined::Now;
    }
    return 0;
}

// --- ZFS

const cZFSComponentInfo &ZfsInfoOf(const sPartRecord *disk) { return *disk->Find<cZFSComponentInfo>(); }

// Whether both know a transaction of the same number that was another one.
bool WentOtherWays(const cZFSComponentInfo &one, const cZFSComponentInfo &other)
{
    return std::ranges::any_of(one.states, [&](const sZfsState &state) {
        return std::ranges::any_of(other.states, [&](const sZfsState &another) {
            return state.transaction == another.transaction && state != another;
        });
    });
}

// A power failure may leave some disks of a vdev one state behind.
bool IsUpToDate(const cZFSComponentInfo &disk, const cZFSComponentInfo &newest)
{
    return std::ranges::count(newest.states, disk.states[0]) != 0;
}

// A copy of a disk from before the pool grew may show all files that it had then. So may a disk that fell out
// of a pool of one mirror, and the others may have lost some of these since.
bool IsOfZfsPool(const sPartRecord *disk, const sPartRecord *newest)
{
    const cZFSComponentInfo &info = ZfsInfoOf(disk), &other = ZfsInfoOf(newest);
    return info.vdevCount == other.vdevCount && !WentOtherWays(info, other) &&
           (info.vdevCount != 1 || IsUpToDate(info, other));
}

bool AddRaidZ(const cDisks &found, cNestedIOResourceChain &vdevs)
{
    const cZFSComponentInfo &info = ZfsInfoOf(found.front());
    std::map<uint32_t, sPartRecord *> places;
    for (sPartRecord *disk : found)
        if (ZfsInfoOf(disk).isWhole && ZfsInfoOf(disk).vdevType == info.vdevType)
            places.try_emplace(ZfsInfoOf(disk).memberIndex, disk);
    if (places.empty() || info.children > cRaidIO::kMostMembers ||
        places.size() + info.parity < info.children)
        return false;
    cNestedIOResourceChain members;
    for (uint32_t place = 0; place < info.children; ++place) {
        if (!places.contains(place))
            members.AddPlaceholder();
        else if (!AddDisk(members, *places[place], cRaidZIO::kLabelBlocks))
            return false;
    }
    cRaidZIO set;
    return set.OpenWithLayout(members, info.sectorSize / kBlockSize, info.parity) && vdevs.AddMember(set);
}

// The reader chooses among the disks by the checksums of the blocks. Whoever reads without these gets what
// the first one has, and the others only stand in for its bad sectors.
bool AddMirror(const cDisks &found, cNestedIOResourceChain &vdevs)
{
    cNestedIOResourceChain halves;
    for (const bool isWhole : {true, false})
        for (const sPartRecord *disk : found)
            if (ZfsInfoOf(disk).isWhole == isWhole)
                AddDisk(halves, *disk);
    cRaid1IO mirror;
    return mirror.OpenWithLayout(halves, /*parallel=*/false, /*readOnly=*/true, /*balance=*/false) &&
           vdevs.AddMember(mirror);
}

// Adds a disk, a mirror, or a RAID-Z set that lacks no more disks than it has parities. The newest disk is
// the first.
bool AddVdev(const cDisks &found, cNestedIOResourceChain &vdevs)
{
    const cZFSComponentInfo &newest = ZfsInfoOf(found.front());
    cDisks disks;
    std::ranges::copy_if(found, std::back_inserter(disks),
                         [&](const sPartRecord *disk) { return IsUpToDate(ZfsInfoOf(disk), newest); });
    if (newest.vdevType == eZfsVdev::RaidZ)
        return AddRaidZ(disks, vdevs);
    return newest.vdevType == eZfsVdev::Mirror && disks.size() > 1 ? AddMirror(disks, vdevs)
                                                                   : AddDisk(vdevs, *disks.front());
}

// Whether the place holds a volume that was made after the disk's pool was last written to.
bool IsReused(const sPartRecord &place, const sPartRecord &disk, const cFileSystemDetector &detector)
{
    const uint64_t time = std::min<uint64_t>(ZfsInfoOf(&disk).states[0].time, UINT32_MAX);
    return !detector.SampleUsedBlocks(place, 1, static_cast<uint32_t>(time)).empty();
}

// The labels of a pool that was the whole disk stay before the partitions that the disk got since.
void DropPoolsBelowPartitions(cQRNLStorageManager &storages)
{
    for (sStorage &storage : storages.GetStorages()) {
        cPartTreeItem *pool = nullptr;
        storage.tree.ForEachItem([&](cPartTreeItem &item) {
            if (item.GetParent() && item.record.GetFirstBlock() == 0 && item.record.Find<cZFSComponentInfo>())
                pool = &item;
        });
        bool isReused = false;
        storage.tree.ForEachItem([&](const cPartTreeItem &item) {
            isReused |= pool && item.record.GetFirstBlock() != 0 && item.GetChildren().empty() &&
                        IsReused(item.record, pool->record, storages.GetDetector());
        });
        if (isReused)
            DeletePartTreeItem(storage.tree, *pool);
    }
}

// A pool on a single disk mounts where it lies, and so does what is left of others on one disk.
// In place of a disk that is missing, a copy from before the pool grew still has what was written until then.
eJoined JoinZfsPool(cQRNLStorageManager &storages, const cDisks &disks, const cDisks &all)
{
    std::map<uint32_t, cDisks> found, older; // by vdev
    const cZFSComponentInfo &newest = ZfsInfoOf(disks.front());
    for (sPartRecord *disk : all) {
        const cZFSComponentInfo &info = ZfsInfoOf(disk);
        const bool isOfPool = std::ranges::count(disks, disk) != 0;
        if (info.vdevId < cRaidIO::kMostMembers &&
            (isOfPool || (info.vdevCount < newest.vdevCount && !WentOtherWays(info, newest))))
            (isOfPool ? found : older)[info.vdevId].push_back(disk);
    }
    found.merge(older);
    if (found.empty())
        return eJoined::No;
    const cDisks &first = found.begin()->second;
    const eZfsVdev type = ZfsInfoOf(first.front()).vdevType;
    if (found.size() == 1 && (type == eZfsVdev::Disk || (type == eZfsVdev::Mirror && first.size() == 1)))
        return eJoined::No;

    cNestedIOResourceChain vdevs;
    bool hasVdev = false;
    for (uint32_t id = 0; id <= found.rbegin()->first; ++id) {
        if (found.contains(id) && AddVdev(found[id], vdevs))
            hasVdev = true;
        else
            vdevs.GetOrAddSlot(static_cast<int32_t>(id)) = {std::make_unique<cDummyIO>(), 0, 0};
    }
    return hasVdev ? Join(storages, vdevs, std::make_unique<cZFSAssembledPoolInfo>()) : eJoined::No;
}

// --- Btrfs

const cBtrfsVolumeInfo &BtrfsInfoOf(const sPartRecord *disk) { return *disk->Find<cBtrfsVolumeInfo>(); }

// A power failure may leave some disks one state behind. Half of a mirror that was used alone may look the
// same; the reader tells them apart.
bool IsOfBtrfsVolume(const sPartRecord *disk, const sPartRecord *newest)
{
    const cBtrfsVolumeInfo &info = BtrfsInfoOf(disk), &other = BtrfsInfoOf(newest);
    return info.state == other.state || info.generation + 1 == other.generation;
}

// The halves of a mirror mount alone. The newest disk is the first, and its state counts for all.
eJoined JoinBtrfsVolume(cQRNLStorageManager &storages, const cDisks &disks)
{
    std::set<uint64_t> places;
    cDisks used;
    for (sPartRecord *disk : disks)
        if (const uint64_t id = BtrfsInfoOf(disk).deviceId;
            id != 0 && places.insert(id).second) // 0 is to replace another disk, and not yet whole
            used.push_back(disk);
    if (used.size() < 2)
        return eJoined::No;

    cNestedIOResourceChain members;
    for (const sPartRecord *disk : used)
        AddDisk(members, *disk);
    auto mark = std::make_unique<cBtrfsVolumeInfo>(BtrfsInfoOf(used.front()));
    mark->isJoined = true;
    mark->areHalves = std::ranges::all_of(
        used, [](const sPartRecord *disk) { return disk->FindExtension(eExtension::FileSystem) != nullptr; });
    return Join(storages, members, std::move(mark));
}

} // namespace

int JoinPools(cQRNLStorageManager &storages)
{
    int joined = 0;
    DropPoolsBelowPartitions(storages);
    for (auto &[id, disks] : CollectMembers(storages, &cZFSComponentInfo::poolGuid)) {
        std::erase_if(disks,
                      [&](const auto *disk) { return IsReused(*disk, *disk, storages.GetDetector()); });
        std::ranges::stable_sort(disks, std::greater(),
                                 [](const auto *disk) { return ZfsInfoOf(disk).states[0].transaction; });
        joined += JoinNewest(disks, IsOfZfsPool,
                             [&](const cDisks &together) { return JoinZfsPool(storages, together, disks); });
    }
    for (auto &[id, disks] : CollectMembers(storages, &cBtrfsVolumeInfo::volumeUuid)) {
        std::ranges::stable_sort(disks, std::greater(),
                                 [](const auto *disk) { return BtrfsInfoOf(disk).generation; });
        joined += JoinNewest(disks, IsOfBtrfsVolume,
                             [&](const cDisks &together) { return JoinBtrfsVolume(storages, together); });
    }
    return joined;
}

} // namespace tessaro
