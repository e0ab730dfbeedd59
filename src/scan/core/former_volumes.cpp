#include "scan/core/former_volumes.h"

#include "base/text/letter_case.h"
#include "base/text/utf8.h"
#include "fs/core/space/blanked_ends.h"
#include "scan/core/volume_history.h"
#include "scan/store/occupied_space.h"
#include "scan/store/virtual_rfs.h"
#include "storage/part_record.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <array>
#include <set>
#include <vector>

namespace tessaro {
namespace {

// Whether most files between two sectors still begin as their names promise. Tells nothing of a volume
// without photos and other files of known types.
bool HasFileHeaders(const sScannedVolume &volume, uint64_t first, uint64_t end,
                    const cFileByTypeInfoProvider &fileTypes)
{
    int there = 0, gone = 0;
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        const uint64_t sector = static_cast<uint64_t>(object->GetFirstRunStart()) / kBlockSize;
        if (!IsExistingFile(*object) || object->GetFirstRunStart() == kSparse || sector < first ||
            sector >= end)
            continue;
        const _guardchar<char16_t> name = Utf8ToWideText(object->GetName());
        if (fileTypes.TypeIdByFileName(name) != 0)
            ++(fileTypes.BeginsAsNamed(sector, name) ? there : gone);
    }
    return there > gone;
}

// Whether somebody made the volume after an image of a disc had been written there.
bool CameAfterDisc(const sScannedVolume &volume, uint64_t first, uint64_t end,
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
uint64_t CountSectorsOfDisc(const sLivingVolume &living, std::span<const sScannedVolume> former,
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
    const bool isOlder = std::ranges::any_of(former, [&](const sScannedVolume &volume) {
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
void FlagAndMark(const sScannedVolume &volume, cOccupiedSpace &occupied)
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

// Flags the files that begin otherwise than their names promise, while others of their kind on the volume do
// not. What was written over them may be deleted again, so that nobody remembers it.
void FlagThoseThatBeginOtherwise(const sScannedVolume &volume, const cFileByTypeInfoProvider &fileTypes,
                                 const sPartRecord &range, uint64_t sectorsRead)
{
    std::set<_guardchar<char16_t>> seen;                           // extensions
    std::vector<std::pair<uint64_t, const cVRFSObjPtr *>> strange; // by their first sectors
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        const int64_t start = object->GetFirstRunStart();
        const uint64_t sector = static_cast<uint64_t>(start) / kBlockSize;
        const bool isPlain = !object->GetKind().isTransformed && (object->flags & vrfs_flag::kEncrypted) == 0;
        if (!object->IsFile() || !isPlain || start < 0 || start % kBlockSize != 0 || sector >= sectorsRead)
            continue;
        const _guardchar<char16_t> name = Utf8ToWideText(object->GetName());
        if (fileTypes.BeginsAsNamed(sector, name))
            seen.insert(GetFoldedExtension(name));
        else if ((object->flags & vrfs_flag::kOverwritten) == 0)
            strange.emplace_back(sector, object);
    }
    std::ranges::sort(strange);
    for (const auto &[sector, object] : strange) {
        const _guardchar<char16_t> name = Utf8ToWideText(object->GetName());
        const auto place = static_cast<int64_t>(range.GetFirstBlock() + sector);
        std::array<uint8_t, kBlockSize> bytes;
        if (seen.contains(GetFoldedExtension(name)) &&
            range.GetIO()->ReadBlocksAt(place, bytes.data(), 1) == 1 && !MayBeginWith(name, bytes))
            volume.GetStore().AddFlags(object->GetId(), vrfs_flag::kOverwritten);
    }
}

// Deleted files that still have their data, so that no older file has any there.
using cStandingFiles = std::vector<const cVRFSObjPtr *>;

void AddStanding(const sScannedVolume &volume, cStandingFiles &standing)
{
    for (const cVRFSObjPtr *object : volume.GetStore().GetObjects()) {
        if (object->IsFile() && !IsExistingFile(*object) && (object->flags & vrfs_flag::kOverwritten) == 0 &&
            object->GetCreateTime() != kNoTime)
            standing.push_back(object);
    }
}

// Marks and takes out those that are younger than all files of the volume. The others may be what is left of
// itself, or of one before it. An image does the volume in it no harm, but for pieces that lie elsewhere.
void MarkYounger(cStandingFiles &standing, const sScannedVolume &volume, cOccupiedSpace &occupied,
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
        const std::vector<sVolumeInFile> inside = FindVolumesIn(runs, {&volume.head, 1}, range);
        for (const sExtent &run : runs.GetExtents()) {
            if (inside.empty() || run.volumeOffset - static_cast<int64_t>(run.fileOffset) != inside[0].shift)
                occupied.Mark(std::span(&run, 1));
        }
        return inside.empty();
    });
}

} // namespace

void FlagFilesOfFormerVolumes(std::span<sScanResultEntry> results, const cFileByTypeInfoProvider *fileTypes,
                              sPartRecord &range, uint64_t sectorsRead)
{
    const sVolumeHistory history = TraceVolumes(results, range);
    const std::span<const sScannedVolume> former = history.GetOthers();
    if (former.empty())
        return;

    cOccupiedSpace occupied(range.GetBlockCount());
    cStandingFiles standing;
    for (const sScannedVolume &volume : history.GetLiving()) {
        FlagAndMark(volume, occupied);
        AddStanding(volume, standing);
    }
    for (const sLivingVolume &one : history.living) {
        MarkUsed(occupied, one);
        MarkSectors(occupied, one, 0, CountSectorsOfDisc(one, former, fileTypes, range));
    }
    for (const sScannedVolume &volume : former) {
        MarkYounger(standing, volume, occupied, range);
        FlagAndMark(volume, occupied);
        if (fileTypes)
            FlagThoseThatBeginOtherwise(volume, *fileTypes, range, sectorsRead);
        AddStanding(volume, standing);
    }
}

} // namespace tessaro
