#include "scan/core/former_volumes.h"

#include "base/rounding.h"
#include "fs/core/partition/alt_file_systems.h"
#include "fs/core/space/blanked_ends.h"
#include "fs/detection/detect_manager.h"
#include "scan/store/occupied_space.h"
#include "scan/store/virtual_rfs.h"
#include "storage/part_record.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <functional>
#include <tuple>
#include <vector>

namespace tessaro {
namespace {

struct sVolume {
    const sScanResultEntry *result;
    uint64_t head; // the sector of its boot sector
    bool isMounted;
    uint32_t lastUse = 0;
    eFsType typeNow = eFsType::Unknown; // what stands at the head by now
    bool isReplaced = false;            // another one was made in its place
    bool isInImage = false;

    bool IsThereNow() const { return typeNow == result->type; }
    cVFSRSharedMemoryStorageV4 &GetStore() const { return result->fileSystem->GetStore(); }
    // What orders volumes in one place. Cameras have wrong clocks, so times decide last.
    auto GetRank() const { return std::tuple(isMounted, !isReplaced, lastUse); }
};
using cVolumes = std::vector<sVolume>;

// The results of a scan have one type for all sizes of FAT, and one for all versions of ReFS.
eFsType GetResultType(eFsType type)
{
    return type == eFsType::Fat32 ? eFsType::Fat : type == eFsType::ReFs3 ? eFsType::ReFs : type;
}

bool IsExistingFile(const cVRFSObjPtr &object)
{
    return object.IsFile() && (object.flags & vrfs_flag::kAnyDeleted) == 0;
}

cVolumes ListVolumes(std::span<const sScanResultEntry> results)
{
    cVolumes volumes;
    for (const sScanResultEntry &result : results) {
        if (result.type != eFsType::Unknown)
            volumes.push_back({.result = &result,
                               .head = result.bootSector.value_or(result.firstSector),
                               .isMounted = result.rating == 0});
    }
    return volumes;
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

void FindReplaced(cVolumes &volumes, const sPartRecord &range)
{
    for (sVolume &volume : volumes) {
        if (const auto claim = RecogniseVolume(*range.GetIO(), range.GetFirstBlock() + volume.head))
            volume.typeNow = GetResultType(claim->type);
        volume.isReplaced = !volume.IsThereNow() && std::ranges::any_of(volumes, [&](const sVolume &other) {
            return other.head == volume.head && other.result->type == volume.typeNow;
        });
    }
}

// Finds the volumes that begin in the file, which then is an image of a disk. An old file may also lie around
// the start of a newer volume by chance, but is too short to hold it.
void FindVolumesIn(const cExtentMap &file, uint64_t outerHead, cVolumes &byHead, const sPartRecord &range)
{
    for (const sExtent &run : file.GetExtents()) {
        if (run.IsSparse())
            continue;
        const uint64_t first = DivideUp(static_cast<uint64_t>(run.volumeOffset), kBlockSize);
        const uint64_t end = first + run.length / kBlockSize;
        const uint64_t fileEnd = first + (file.GetEnd() - run.fileOffset) / kBlockSize; // if all lay together
        for (auto inner = std::ranges::lower_bound(byHead, first, {}, &sVolume::head);
             inner != byHead.end() && inner->head < end; ++inner) {
            if (inner->head != outerHead &&
                IsVolumeAt(*range.GetIO(), range.GetFirstBlock() + inner->head, fileEnd - inner->head))
                inner->isInImage = true;
        }
    }
}

// An image and the volume in it do no harm to each other.
void DropThoseInImages(cVolumes &volumes, const sPartRecord &range)
{
    std::ranges::sort(volumes, {}, &sVolume::head);
    for (const sVolume &volume : volumes) {
        for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
            if (IsExistingFile(*object))
                FindVolumesIn(object->GetRunList(), volume.head, volumes, range);
        }
    }
    std::erase_if(volumes, std::mem_fn(&sVolume::isInImage));
}

// Whether the mounted volume is among those that were put together from what the scan found, because a part
// of its metadata is damaged. Then nothing tells its own files from those of a former volume of that type.
bool IsRebuilt(const cVFS &mounted, const cVolumes &volumes)
{
    const auto isOfItsType = [type = GetResultType(mounted.GetTypeCode())](const sVolume &volume) {
        return volume.result->type == type;
    };
    return std::ranges::none_of(volumes, &sVolume::isMounted) && std::ranges::any_of(volumes, isOfItsType);
}

// Also where the volume has written its own structures, and what its formatting has blanked. It begins at
// that sector of the range.
void MarkUsed(cOccupiedSpace &occupied, cVFS &mounted, uint64_t head)
{
    const auto mark = [&](uint64_t firstSector, uint64_t count) {
        const sExtent run{.volumeOffset = static_cast<int64_t>((head + firstSector) * kBlockSize),
                          .length = count * kBlockSize};
        occupied.Mark(std::span(&run, 1));
    };
    for (const sExtent &end :
         GetBlankedEnds(mounted.GetTypeCode(), mounted.GetBlockCount() * mounted.GetBlockSize()))
        mark(static_cast<uint64_t>(end.volumeOffset) / kBlockSize, end.length / kBlockSize);

    const auto space = mounted.CreateFreeSpaceInfo(nullptr, {.isTolerant = true, .unwrittenIsFree = true});
    if (!space)
        return;
    mark(0, space->firstSector); // such as the tables of FAT
    for (uint64_t unit = 0; (unit += space->used.CountClearRun(unit)) < space->used.GetSize();) {
        const uint64_t count = space->used.CountSetRun(unit);
        mark(space->firstSector + unit * space->sectorsPerUnit, count * space->sectorsPerUnit);
        unit += count;
    }
}

// What the volume uses that is there now, in a range that holds several.
void MarkUsedAt(cOccupiedSpace &occupied, const sVolume &volume, const sPartRecord &range)
{
    if (volume.typeNow == eFsType::Unknown || volume.head >= range.GetBlockCount())
        return;
    sPartRecord partition(*range.GetIO(), range.GetFirstBlock() + volume.head,
                          range.GetBlockCount() - volume.head);
    const std::unique_ptr<cVFS> mounted = cVFSDetectManager().Detect(partition);
    if (mounted && GetResultType(mounted->GetTypeCode()) == volume.typeNow)
        MarkUsed(occupied, *mounted, volume.head);
}

// Flags the files whose place a later volume has, and marks the places of the volume's own files. Those that
// were overwritten have themselves overwritten what was there before, so they are flagged last.
void FlagAndMark(const sVolume &volume, cOccupiedSpace &occupied)
{
    std::vector<uint64_t> overwritten;
    const std::vector<const cVRFSObjPtr *> objects = volume.GetStore().GetObjects();
    for (const cVRFSObjPtr *object : objects) {
        if (!volume.isMounted && object->IsFile() && occupied.HasAnyOf(object->GetRunList()))
            overwritten.push_back(object->GetId());
    }
    for (const cVRFSObjPtr *object : objects) {
        if (IsExistingFile(*object))
            occupied.Mark(object->GetRunList());
    }
    for (const uint64_t id : overwritten)
        volume.GetStore().AddFlags(id, vrfs_flag::kOverwritten);
}

} // namespace

void FlagFilesOfFormerVolumes(std::span<const sScanResultEntry> results, sPartRecord &range)
{
    cVFS *mounted = FindItemFileSystem(range);
    cVolumes volumes = ListVolumes(results);
    if (std::ranges::all_of(volumes, &sVolume::isMounted))
        return;
    FindReplaced(volumes, range);
    DropThoseInImages(volumes, range);
    for (sVolume &volume : volumes)
        volume.lastUse = FindLastUse(volume.GetStore());
    std::ranges::stable_sort(volumes, std::greater(), &sVolume::GetRank);

    cOccupiedSpace occupied(range.GetBlockCount());
    if (mounted && !IsRebuilt(*mounted, volumes))
        MarkUsed(occupied, *mounted, 0);
    for (const sVolume &volume : volumes) {
        if (!mounted && !volume.IsThereNow() && !volume.isReplaced) // by one that has no files yet
            MarkUsedAt(occupied, volume, range);
    }
    for (const sVolume &volume : volumes) {
        FlagAndMark(volume, occupied);
        if (!mounted && volume.IsThereNow() && &volume != &volumes.back())
            MarkUsedAt(occupied, volume, range);
    }
}

} // namespace tessaro
