#include "scan/core/former_volumes.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "fs/core/partition/alt_file_systems.h"
#include "fs/core/space/blanked_ends.h"
#include "scan/store/occupied_space.h"
#include "scan/store/virtual_rfs.h"
#include "storage/part_record.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <functional>
#include <map>
#include <tuple>
#include <utility>
#include <vector>

namespace tessaro {
namespace {

struct sVolume {
    sScanResultEntry *result;
    uint64_t head; // the sector of its boot sector
    uint32_t lastUse = 0;
    bool isLiving = false; // it shows the files of a volume that is mounted
    bool isInImage = false;

    cVFSRSharedMemoryStorageV4 &GetStore() const { return result->fileSystem->GetStore(); }
    // What orders volumes in one place. Cameras have wrong clocks, so times decide last.
    auto GetRank() const { return std::pair(isLiving, lastUse); }
};
using cVolumes = std::vector<sVolume>;

struct sLivingVolume {
    cVFS &fileSystem;
    uint64_t head;        // its partition's first sector, counted from that of the range
    uint64_t sectorCount; // of the partition
};

// The results of a scan have one type for all sizes of FAT, and one for all versions of ReFS.
eFsType GetResultType(eFsType type)
{
    return type == eFsType::Fat32 ? eFsType::Fat : type == eFsType::ReFs3 ? eFsType::ReFs : type;
}

bool IsExistingFile(const cVRFSObjPtr &object)
{
    return object.IsFile() && (object.flags & vrfs_flag::kAnyDeleted) == 0;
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

// The volumes that people use today: the one that is mounted on the range, or those on its partitions.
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

// Whether anything in the root folder of the one stands in that of the other too.
bool ShareRootEntries(cVFS &one, cVFS &other)
{
    const auto root = one.GetObjectById(one.GetRootId());
    const auto otherRoot = other.GetObjectById(other.GetRootId());
    bool isShared = false;
    if (root && otherRoot) {
        one.EnumerateFolder(*root, [&](const cFSObject &object) {
            const auto same =
                object.modified == kNoTime ? std::nullopt : other.FindChildByName(*otherRoot, object.name);
            isShared = same && same->modified == object.modified;
            return !isShared;
        });
    }
    return isShared;
}

// Finds the result that shows the volume's own files: the one that the scan has taken over from it, else what
// it put together at its start. Where damage hides that start, nothing tells them from the files of former
// volumes of that type, and all of those are taken for its own.
void FindResultOf(const sLivingVolume &living, cVolumes &volumes)
{
    std::vector<std::pair<std::tuple<bool, bool, bool, bool>, sVolume *>> candidates;
    for (sVolume &volume : volumes) {
        const sScanResultEntry &result = *volume.result;
        const bool isInside = volume.head >= living.head && volume.head - living.head < living.sectorCount;
        if (isInside && result.type == GetResultType(living.fileSystem.GetTypeCode()))
            candidates.push_back({{result.rating != 0, volume.head != living.head,
                                   result.blockSize != living.fileSystem.GetBlockSize(),
                                   !ShareRootEntries(*result.fileSystem, living.fileSystem)},
                                  &volume});
    }
    const auto best = std::ranges::min_element(candidates);
    for (const auto &[misfit, volume] : candidates)
        volume->isLiving |= misfit == best->first;
}

// Whether most files between two sectors still begin as their names promise. Tells nothing of a volume
// without photos and other files of known types.
bool HasFileHeaders(const sVolume &volume, uint64_t first, uint64_t end,
                    const cFileByTypeInfoProvider &fileTypes)
{
    int there = 0, gone = 0;
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        const uint64_t sector = static_cast<uint64_t>(object->GetFirstRunStart()) / kBlockSize;
        if (!IsExistingFile(*object) || object->GetFirstRunStart() == kSparse || sector < first ||
            sector >= end)
            continue;
        if (const uint32_t type = fileTypes.TypeIdByFileName(Utf8ToWideText(object->GetName())))
            ++(fileTypes.IsTypeAt(sector, type) ? there : gone);
    }
    return there > gone;
}

// Whether somebody made the volume after an image of a disc had been written there.
bool CameAfterDisc(const sVolume &volume, uint64_t first, uint64_t end,
                   const cFileByTypeInfoProvider *fileTypes, const sPartRecord &range)
{
    if (volume.head > first && volume.head < end) {
        const uint64_t head = range.GetFirstBlock() + volume.head;
        // An image may hold volumes of its own, such as the partition from which a computer starts.
        const bool isPartOfImage = IsVolumeAt(*range.GetIO(), head, end - volume.head);
        if (isPartOfImage || IsVolumeAt(*range.GetIO(), head, range.GetBlockCount() - volume.head))
            return !isPartOfImage;
    }
    return fileTypes && HasFileHeaders(volume, first, end, *fileTypes);
}

// The image of a disc has no free space: all that lay in its place is gone. But on a stick that was formatted
// after it, the image is what is left of a former volume, and has taken nothing from the others. Answers how
// many sectors it took, from the first one of the volume on.
uint64_t CountSectorsOfDisc(const sLivingVolume &living, std::span<const sVolume> former,
                            const cFileByTypeInfoProvider *fileTypes, const sPartRecord &range)
{
    const eFsType type = living.fileSystem.GetTypeCode();
    if (type != eFsType::Iso9660 && type != eFsType::Udf)
        return 0;
    const uint64_t head = range.GetFirstBlock() + living.head;
    const std::optional<sDisc> disc = FindDiscAround(*range.GetIO(), head + kDiscDescriptor);
    if (type == eFsType::Udf && !disc)
        return 0;
    // The descriptor also counts what fills the image up behind the last file.
    uint64_t count = std::min(std::max(living.fileSystem.GetSectorCount(), disc ? disc->sectorCount : 0),
                              living.sectorCount);
    // Where tables lie before the volume, its first sector has a second descriptor, which counts the whole
    // image: also the partition behind the volume from which a computer starts.
    if (const auto image = ReadDiscDescriptor(*range.GetIO(), head))
        count = std::max(count, image->sectorCount - std::min(image->sectorCount, kDiscDescriptor));
    const bool isOlder = std::ranges::any_of(former, [&](const sVolume &volume) {
        return CameAfterDisc(volume, living.head, living.head + count, fileTypes, range);
    });
    return isOlder ? 0 : count;
}

// Counted from the first sector of the volume.
void MarkSectors(cOccupiedSpace &occupied, const sLivingVolume &living, uint64_t first, uint64_t count)
{
    const sExtent run{.volumeOffset = static_cast<int64_t>((living.head + first) * kBlockSize),
                      .length = count * kBlockSize};
    occupied.Mark(std::span(&run, 1));
}

// Also where the volume has written its own structures, and what its formatting has blanked.
void MarkUsed(cOccupiedSpace &occupied, const sLivingVolume &living)
{
    cVFS &mounted = living.fileSystem;
    for (const sExtent &end : GetBlankedEnds(mounted.GetTypeCode(), living.sectorCount * kBlockSize))
        MarkSectors(occupied, living, static_cast<uint64_t>(end.volumeOffset) / kBlockSize,
                    end.length / kBlockSize);

    const auto space = mounted.CreateFreeSpaceInfo(nullptr, {.isTolerant = true, .unwrittenIsFree = true});
    if (!space)
        return;
    MarkSectors(occupied, living, 0, space->firstSector); // such as the tables of FAT
    for (uint64_t unit = 0; (unit += space->used.CountClearRun(unit)) < space->used.GetSize();) {
        const uint64_t count = space->used.CountSetRun(unit);
        MarkSectors(occupied, living, space->firstSector + unit * space->sectorsPerUnit,
                    count * space->sectorsPerUnit);
        unit += count;
    }
}

// Flags the files whose place a later volume has, and marks the places of the volume's own files. Those that
// were overwritten have themselves overwritten what was there before, so they are flagged last.
void FlagAndMark(const sVolume &volume, cOccupiedSpace &occupied)
{
    std::vector<uint64_t> overwritten;
    const std::vector<const cVRFSObjPtr *> objects = volume.GetStore().GetObjects();
    for (const cVRFSObjPtr *object : objects) {
        if (object->IsFile() && occupied.HasAnyOf(object->GetRunList()))
            overwritten.push_back(object->GetId());
    }
    for (const cVRFSObjPtr *object : objects) {
        if (IsExistingFile(*object))
            occupied.Mark(object->GetRunList());
    }
    for (const uint64_t id : overwritten)
        volume.GetStore().AddFlags(id, vrfs_flag::kOverwritten);
}

// Flags the files that begin as no file does, while others of their kind on the volume do. What was written
// over them may be deleted again, so that nobody remembers it.
void FlagThoseWithoutHeader(const sVolume &volume, const cFileByTypeInfoProvider &fileTypes,
                            uint64_t sectorsRead)
{
    struct sKind {
        bool isRecognised = false;
        std::vector<uint64_t> strange;
    };
    std::map<uint32_t, sKind> kinds;
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        const int64_t start = object->GetFirstRunStart();
        const bool isPlain = !object->GetKind().isTransformed && (object->flags & vrfs_flag::kEncrypted) == 0;
        if (!object->IsFile() || !isPlain || start < 0 || start % kBlockSize != 0 ||
            static_cast<uint64_t>(start) / kBlockSize >= sectorsRead)
            continue;
        const uint32_t type = fileTypes.TypeIdByFileName(Utf8ToWideText(object->GetName()));
        if (type == 0)
            continue;
        if (fileTypes.HasHeaderAt(static_cast<uint64_t>(start) / kBlockSize))
            kinds[type].isRecognised = true;
        else
            kinds[type].strange.push_back(object->GetId());
    }
    for (const auto &[type, kind] : kinds) {
        for (const uint64_t id : kind.isRecognised ? kind.strange : std::vector<uint64_t>())
            volume.GetStore().AddFlags(id, vrfs_flag::kOverwritten);
    }
}

// Deleted files that still have their data, so that no older file has any there.
using cStandingFiles = std::vector<const cVRFSObjPtr *>;

void AddStanding(const sVolume &volume, cStandingFiles &standing)
{
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        if (object->IsFile() && !IsExistingFile(*object) && (object->flags & vrfs_flag::kOverwritten) == 0 &&
            object->GetCreateTime() != kNoTime)
            standing.push_back(object);
    }
}

// How far the file lies behind its own offsets where it is an image of a disk in which the volume begins.
std::optional<int64_t> FindShiftOfImage(const cExtentMap &file, const sVolume &volume,
                                        const sPartRecord &range)
{
    const auto head = static_cast<int64_t>(volume.head * kBlockSize);
    for (const sExtent &run : file.GetExtents()) {
        const int64_t shift = run.volumeOffset - static_cast<int64_t>(run.fileOffset);
        if (!run.IsSparse() && head >= run.volumeOffset &&
            head < run.volumeOffset + static_cast<int64_t>(run.length) &&
            IsVolumeAt(*range.GetIO(), range.GetFirstBlock() + volume.head,
                       (file.GetEnd() - static_cast<uint64_t>(head - shift)) / kBlockSize))
            return shift;
    }
    return std::nullopt;
}

// Marks and takes out those that are younger than all files of the volume. The others may be what is left of
// itself, or of one before it. An image does the volume in it no harm, but for pieces that lie elsewhere.
void MarkYounger(cStandingFiles &standing, const sVolume &volume, cOccupiedSpace &occupied,
                 const sPartRecord &range)
{
    uint32_t last = 0;
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        if (object->IsFile() && object->GetCreateTime() != kNoTime)
            last = std::max(last, object->GetCreateTime());
    }
    if (last == 0)
        return;
    std::erase_if(standing, [&](const cVRFSObjPtr *file) {
        if (file->GetCreateTime() <= last)
            return false;
        const cExtentMap runs = file->GetRunList();
        const std::optional<int64_t> shift = FindShiftOfImage(runs, volume, range);
        for (const sExtent &run : runs.GetExtents()) {
            if (!shift || run.volumeOffset - static_cast<int64_t>(run.fileOffset) != *shift)
                occupied.Mark(std::span(&run, 1));
        }
        return !shift.has_value();
    });
}

} // namespace

void FlagFilesOfFormerVolumes(std::span<sScanResultEntry> results, const cFileByTypeInfoProvider *fileTypes,
                              sPartRecord &range, uint64_t sectorsRead)
{
    const std::vector<sLivingVolume> living = ListLiving(range);
    cVolumes volumes = ListVolumes(results);
    for (const sLivingVolume &one : living)
        FindResultOf(one, volumes);
    if (std::ranges::all_of(volumes, &sVolume::isLiving))
        return;
    for (const sVolume &volume : volumes) {
        volume.result->isFormer = !volume.isLiving && std::ranges::any_of(living, [&](const auto &one) {
            return volume.head - one.head < one.sectorCount;
        });
    }
    DropThoseInImages(volumes, range);
    for (sVolume &volume : volumes)
        volume.lastUse = FindLastUse(volume.GetStore());
    std::ranges::stable_sort(volumes, std::greater(), &sVolume::GetRank);

    cOccupiedSpace occupied(range.GetBlockCount());
    const auto former = std::ranges::partition_point(volumes, &sVolume::isLiving);
    cStandingFiles standing;
    for (const sVolume &volume : std::ranges::subrange(volumes.begin(), former)) {
        FlagAndMark(volume, occupied);
        AddStanding(volume, standing);
    }
    for (const sLivingVolume &one : living) {
        MarkUsed(occupied, one);
        MarkSectors(occupied, one, 0, CountSectorsOfDisc(one, {former, volumes.end()}, fileTypes, range));
    }
    for (const sVolume &volume : std::ranges::subrange(former, volumes.end())) {
        MarkYounger(standing, volume, occupied, range);
        FlagAndMark(volume, occupied);
        if (fileTypes)
            FlagThoseWithoutHeader(volume, *fileTypes, sectorsRead);
        AddStanding(volume, standing);
    }
}

} // namespace tessaro
