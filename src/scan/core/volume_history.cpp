#include "scan/core/volume_history.h"

#include "base/rounding.h"
#include "fs/core/partition/alt_file_systems.h"
#include "scan/store/virtual_rfs.h"
#include "storage/part_record.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <functional>
#include <set>
#include <tuple>

namespace tessaro {
namespace {

using cVolumes = std::vector<sScannedVolume>;

// The results of a scan have one type for all sizes of FAT, and one for all versions of ReFS.
eFsType GetResultType(eFsType type)
{
    return type == eFsType::Fat32 ? eFsType::Fat : type == eFsType::ReFs3 ? eFsType::ReFs : type;
}

cVolumes ListVolumes(std::span<sScanResultEntry> results)
{
    cVolumes volumes;
    for (sScanResultEntry &result : results) {
        if (result.type != eFsType::Unknown)
            volumes.push_back({.result = &result, .head = result.bootSector.value_or(result.firstSector)});
    }
    return volumes;
}

// The one that is mounted on the range, or those on its partitions.
std::vector<sLivingVolume> ListLiving(const sPartRecord &range)
{
    if (cVFS *mounted = FindItemFileSystem(range))
        return {{*mounted, 0, range.GetBlockCount()}};
    std::vector<sLivingVolume> living;
    const auto *partitions = range.Find<cPartitionsWithin>();
    for (const sPartRecord *record : partitions ? partitions->records : std::vector<sPartRecord *>()) {
        cVFS *mounted = FindItemFileSystem(*record);
        const uint64_t head = record->GetFirstBlock() - range.GetFirstBlock();
        if (mounted && record->GetIO() == range.GetIO() && head < range.GetBlockCount())
            living.push_back({*mounted, head, record->GetBlockCount()});
    }
    return living;
}

// By name and time.
std::set<std::pair<_guardchar<char16_t>, uint32_t>> ListRootEntries(cVFS &fileSystem)
{
    std::set<std::pair<_guardchar<char16_t>, uint32_t>> entries;
    if (const auto root = fileSystem.GetObjectById(fileSystem.GetRootId())) {
        fileSystem.EnumerateFolder(*root, [&](const cFSObject &object) {
            if (object.modified != kNoTime)
                entries.emplace(object.name, object.modified);
            return true;
        });
    }
    return entries;
}

// Finds the result that shows the volume's own files: the one that the scan has taken over from it, else what
// it put together at its start. A former volume of that type may have begun in the same place: then the root
// folder tells the two apart. Where damage hides that start, nothing does, and all former volumes of that
// type are taken for its own.
void FindResultOf(const sLivingVolume &living, cVolumes &volumes)
{
    const auto misfit = [&living](const sScannedVolume &volume) {
        const sScanResultEntry &result = *volume.result;
        return std::tuple(result.rating != 0, volume.head != living.head,
                          result.blockSize != living.fileSystem.GetBlockSize());
    };
    std::vector<sScannedVolume *> fitting;
    for (sScannedVolume &volume : volumes) {
        if (!living.Contains(volume.head) ||
            volume.result->type != GetResultType(living.fileSystem.GetTypeCode()))
            continue;
        if (!fitting.empty() && misfit(volume) < misfit(*fitting.front()))
            fitting.clear();
        if (fitting.empty() || misfit(volume) == misfit(*fitting.front()))
            fitting.push_back(&volume);
    }
    if (fitting.size() > 1) {
        const auto own = ListRootEntries(living.fileSystem);
        const auto others = std::ranges::stable_partition(fitting, [&own](const sScannedVolume *volume) {
            return std::ranges::any_of(ListRootEntries(*volume->result->fileSystem),
                                       [&own](const auto &entry) { return own.contains(entry); });
        });
        if (others.size() < fitting.size())
            fitting.erase(others.begin(), others.end());
    }
    for (sScannedVolume *volume : fitting)
        volume->isLiving = true;
}

// Whether a mounted volume has its place. It may have begun before that one: its boot sector then lies among
// the partition tables, and most of its files in the partition.
bool IsFormer(const sScannedVolume &volume, std::span<const sLivingVolume> living)
{
    const auto isInUse = [living](uint64_t sector) {
        return std::ranges::any_of(living, [sector](const auto &one) { return one.Contains(sector); });
    };
    if (volume.isLiving || isInUse(volume.head))
        return !volume.isLiving;
    int inside = 0, outside = 0;
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        if (const int64_t start = object->GetFirstRunStart(); IsExistingFile(*object) && start >= 0)
            ++(isInUse(static_cast<uint64_t>(start) / kBlockSize) ? inside : outside);
    }
    return inside > outside;
}

void DropThoseInImages(cVolumes &volumes, const sPartRecord &range)
{
    std::ranges::sort(volumes, {}, &sScannedVolume::head);
    std::vector<uint64_t> heads;
    std::ranges::transform(volumes, std::back_inserter(heads), &sScannedVolume::head);
    for (const sScannedVolume &outer : volumes) {
        for (const cVRFSObjPtr *object : outer.GetStore().GetObjects()) {
            if (!IsExistingFile(*object))
                continue;
            for (const sVolumeInFile &found : FindVolumesIn(object->GetRunList(), heads, range)) {
                sScannedVolume &inner = volumes[found.head];
                if (inner.head == outer.head)
                    continue;
                inner.isInImage = true;
                inner.result->isFormer &= !outer.isLiving;
            }
        }
    }
    std::erase_if(volumes, std::mem_fn(&sScannedVolume::isInImage));
}

// When the last existing files came to the volume. Nine of ten did before, so that a few wrong times do no
// harm.
uint32_t FindLastUse(const cVFSRSharedMemoryStorageV4 &store)
{
    std::vector<uint32_t> times;
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        if (IsExistingFile(*object) && object->GetCreateTime() != kNoTime)
            times.push_back(object->GetCreateTime());
    }
    if (times.empty())
        return 0;
    const auto late = times.begin() + std::ssize(times) * 9 / 10;
    std::ranges::nth_element(times, late);
    return *late;
}

} // namespace

cVFSRSharedMemoryStorageV4 &sScannedVolume::GetStore() const { return result->fileSystem->GetStore(); }

std::span<const sScannedVolume> sVolumeHistory::GetLiving() const
{
    return {volumes.begin(), std::ranges::partition_point(volumes, &sScannedVolume::isLiving)};
}

std::span<const sScannedVolume> sVolumeHistory::GetOthers() const
{
    return std::span(volumes).subspan(GetLiving().size());
}

bool IsExistingFile(const cVRFSObjPtr &object)
{
    return object.IsFile() && (object.flags & vrfs_flag::kAnyDeleted) == 0;
}

std::vector<sVolumeInFile> FindVolumesIn(const cExtentMap &file, std::span<const uint64_t> heads,
                                         const sPartRecord &range)
{
    std::vector<sVolumeInFile> found;
    for (const sExtent &run : file.GetExtents()) {
        if (run.IsSparse())
            continue;
        const uint64_t first = DivideUp(static_cast<uint64_t>(run.volumeOffset), kBlockSize);
        const uint64_t end = first + run.length / kBlockSize;
        const uint64_t fileEnd = first + (file.GetEnd() - run.fileOffset) / kBlockSize; // if all lay together
        for (auto head = std::ranges::lower_bound(heads, first); head != heads.end() && *head < end; ++head) {
            if (IsVolumeAt(*range.GetIO(), range.GetFirstBlock() + *head, fileEnd - *head))
                found.push_back({static_cast<size_t>(head - heads.begin()),
                                 run.volumeOffset - static_cast<int64_t>(run.fileOffset)});
        }
    }
    return found;
}

sVolumeHistory TraceVolumes(std::span<sScanResultEntry> results, sPartRecord &range)
{
    sVolumeHistory history{ListLiving(range), ListVolumes(results)};
    cVolumes &volumes = history.volumes;
    for (const sLivingVolume &one : history.living)
        FindResultOf(one, volumes);
    if (std::ranges::all_of(volumes, &sScannedVolume::isLiving))
        return history;
    for (const sScannedVolume &volume : volumes)
        volume.result->isFormer = IsFormer(volume, history.living);
    DropThoseInImages(volumes, range);
    for (sScannedVolume &volume : volumes)
        volume.lastUse = FindLastUse(volume.GetStore());
    std::ranges::stable_sort(volumes, std::greater(), &sScannedVolume::GetRank);
    return history;
}

} // namespace tessaro
