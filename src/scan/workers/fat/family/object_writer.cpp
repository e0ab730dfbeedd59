#include "scan/workers/fat/family/object_writer.h"

#include "fs/core/vfs.h"
#include "scan/workers/common/repair_names.h"

#include <algorithm>
#include <array>

namespace tessaro::fat_scan {
namespace {

constexpr uint64_t kIdStep = uint64_t{1} << 32;
constexpr uint64_t kMetadataIds = 16;
constexpr uint64_t kFolderStep = 2; // for a folder whose cluster is a file's now
constexpr std::array<uint64_t, 6> kFileSteps{0, 3, 4, 5, 6, 7};

bool IsOfRepair(const cVRFSObjPtr &file)
{
    return (file.flags & vrfs_flag::kAnyDeleted) == 0 && IsMadeByRepair(file.GetName(), file.GetSize());
}

// The bin of Windows, macOS or Linux, or a person's folder in that of Windows. A short name that was deleted
// has lost its first letter.
bool IsOfRecycleBin(std::string_view name)
{
    constexpr std::array<std::string_view, 3> kOfWindows{"RECYCLE.BIN", "ECYCLED", "ecycled"};
    return std::ranges::find(kOfWindows, name.substr(1)) != kOfWindows.end() || name.starts_with("S-1-") ||
           name.starts_with(".Trash") || name.starts_with("~RASH");
}

} // namespace

void cClusterMap::Mark(std::span<const sClusterRun> runs)
{
    for (const sClusterRun &run : runs)
        SetRange(run.first, run.count, true);
}

bool cClusterMap::HasAnyOf(std::span<const sClusterRun> runs) const
{
    return std::ranges::any_of(runs, [this](const sClusterRun &run) { return AnySet(run.first, run.count); });
}

cObjectWriter::cObjectWriter(const sVolumeRec &volume, uint64_t mapSize, cVFSRSharedMemoryStorageV4 &store,
                             cOccupiedSpace &occupied)
    : volume_(volume), store_(store), occupied_(occupied), used_(mapSize),
      nextSpareId_(kFirstMetadataId + kMetadataIds)
{
    MarkUsed(volume.folderRuns);
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        if (object->IsFile() && !IsOfRepair(*object))
            MarkUsed(object->GetRunList());
    }
}

void cObjectWriter::MarkUsed(const cExtentMap &extents)
{
    used_.Mark(ToClusters(extents));
    occupied_.Mark(extents);
}

cClusterRuns cObjectWriter::ToClusters(const cExtentMap &extents) const
{
    const sVolumeGeometry &geometry = volume_.geometry;
    cClusterRuns runs;
    for (const sExtent &run : extents.GetExtents()) {
        const uint64_t sector = static_cast<uint64_t>(run.volumeOffset) / kBlockSize;
        if (const uint32_t first = run.IsSparse() ? 0 : geometry.ClusterAt(sector))
            AppendClusters(runs, {first, geometry.CountClusters(run.length)});
    }
    return runs;
}

// --- Files

void cObjectWriter::PutLiveFile(const sDirEntry &entry, const cClusterRuns &runs)
{
    const cExtentMap extents = volume_.geometry.ToExtents(runs, entry.size - entry.unwritten);
    // A volume with a boot sector may be an image in a file of another one. One without has lain there
    // before.
    const bool isInferred = volume_.origin >= eOrigin::Inferred;
    PutFile(entry, extents, isInferred && occupied_.HasAnyOf(extents));
    if (IsMadeByRepair(entry.name.Bytes(), entry.size)) // see GetSavedClusters
        return;
    used_.Mark(runs);
    if (!isInferred)
        occupied_.Mark(extents);
}

void cObjectWriter::PutGuessedFile(const sDirEntry &entry, const cClusterRuns &runs)
{
    const cExtentMap extents = volume_.geometry.ToExtents(runs, entry.size - entry.unwritten);
    PutFile(entry, extents, occupied_.HasAnyOf(extents));
}

void cObjectWriter::PutFile(const sDirEntry &entry, const cExtentMap &extents, bool isOverwritten)
{
    const sVRFSEntry said{FolderIdOf(entry.parent), entry.name, entry.GetTimes()};
    cExtentMap data = extents;
    const sVolumeGeometry &geometry = volume_.geometry;
    if (geometry.CountClusters(entry.size) <= geometry.clusterCount) // else the size is damaged
        data.InsertRun(entry.size - entry.unwritten, kSparse, entry.unwritten);
    const bool hasOwnCluster =
        entry.size != 0 && (entry.IsDeleted() || !IsMadeByRepair(entry.name.Bytes(), entry.size));
    const uint64_t id = hasOwnCluster ? MakeFileId(entry.cluster) : MakeSpareId();
    cVRFSObjPtr *file = entry.size == 0      ? store_.PutDataFile(id, said, {})
                        : data.GetEnd() == 0 ? store_.PutUndecodableFile(id, said, entry.size)
                                             : store_.PutFile(id, said, data);
    if (!file)
        return;
    if (file->GetSize() != entry.size)
        store_.SetSize(*file, entry.size);
    file->flags |= entry.GetShownFlags();
    if (isOverwritten)
        file->flags |= vrfs_flag::kOverwritten;
}

cVRFSObjPtr *cObjectWriter::FindFile(const sEntryFacts &entry) const
{
    for (const uint64_t step : kFileSteps) {
        cVRFSObjPtr *file = store_.FindObject(step * kIdStep + entry.cluster);
        if (file && file->IsFile() && file->GetSize() == entry.size &&
            file->GetModifyTime() == entry.GetTimes().modified)
            return file;
    }
    return nullptr;
}

void cObjectWriter::PutInBetterFolder(const sDirEntry &other)
{
    cVRFSObjPtr *file = FindFile(other);
    const uint64_t folder = FolderIdOf(other.parent);
    if (file && (file->flags & vrfs_flag::kDeleted) != 0 && RateFolder(folder) > RateFolder(file->parent)) {
        file->parent = folder;
        store_.SetName(*file, other.name);
    }
}

cObjectWriter::eFolder cObjectWriter::RateFolder(uint64_t id) const
{
    bool isInBin = false;
    for (size_t level = 0; id != store_.GetRootId(); ++level) {
        const cVRFSObjPtr *folder = store_.FindObject(id);
        if (!folder || folder->GetName().empty() || level == kMostFolderLevels)
            return isInBin ? eFolder::LostBin : level == 0 ? eFolder::Nameless : eFolder::Named;
        isInBin = isInBin || IsOfRecycleBin(folder->GetName());
        id = folder->parent;
    }
    return isInBin ? eFolder::Bin : eFolder::InRoot;
}

std::vector<sSavedClusters> cObjectWriter::GetSavedClusters() const
{
    std::vector<sSavedClusters> saved;
    for (const cVRFSObjPtr *object : store_.GetObjects()) {
        if (!object->IsFile() || !IsOfRepair(*object))
            continue;
        if (cClusterRuns runs = ToClusters(object->GetRunList()); !runs.empty())
            saved.push_back({object->GetId(), std::move(runs)});
    }
    return saved;
}

void cObjectWriter::SettleSavedClusters(const sSavedClusters &saved)
{
    const bool isNamed = std::ranges::all_of(saved.runs, [this](const sClusterRun &run) {
        return used_.CountSetRun(run.first, run.first + run.count) == run.count;
    });
    if (isNamed)
        store_.EraseObject(saved.id);
    else
        MarkUsed(store_.FindObject(saved.id)->GetRunList());
}

std::vector<uint64_t> cObjectWriter::GetFileEnds(size_t most) const
{
    std::vector<uint64_t> ends;
    for (const cVRFSObjPtr *object : store_.GetObjects()) {
        if (ends.size() == most)
            break;
        const cExtentMap runs = object->IsFile() ? object->GetRunList() : cExtentMap();
        const int64_t last = runs.GetEnd() == 0 ? kSparse : runs.MapOffset(runs.GetEnd() - 1);
        if (last != kSparse)
            ends.push_back(static_cast<uint64_t>(last) + 1);
    }
    return ends;
}

uint64_t cObjectWriter::MakeFileId(uint32_t cluster)
{
    for (const uint64_t step : kFileSteps) {
        if (cluster >= kFirstCluster && !store_.FindObject(step * kIdStep + cluster))
            return step * kIdStep + cluster;
    }
    return MakeSpareId();
}

uint64_t cObjectWriter::MakeSpareId()
{
    while (store_.FindObject(nextSpareId_))
        ++nextSpareId_;
    return nextSpareId_++;
}

// --- Folders

uint64_t cObjectWriter::FolderIdOf(uint32_t cluster) const
{
    if (cluster == kUnknownParent)
        return kNoObject;
    const cVRFSObjPtr *object = store_.FindObject(cluster);
    return object && !object->IsFolder() ? kFolderStep * kIdStep + cluster : cluster;
}

void cObjectWriter::PutFolder(const sDirEntry &entry)
{
    const uint64_t id =
        volume_.geometry.HasCluster(entry.cluster) ? FolderIdOf(entry.cluster) : MakeSpareId();
    const cVRFSObjPtr *known = store_.FindObject(id);
    if (id == store_.GetRootId() || (known && !known->GetName().empty()))
        return;
    if (cVRFSObjPtr *folder = store_.PutFolder(id, {FolderIdOf(entry.parent), entry.name, entry.GetTimes()}))
        folder->flags |= entry.GetShownFlags();
}

void cObjectWriter::PutNamelessFolder(uint32_t cluster, uint32_t parent)
{
    if (const uint64_t id = FolderIdOf(cluster); !store_.FindObject(id))
        store_.PutFolder(id, {.parent = FolderIdOf(parent)});
}

std::vector<uint32_t> cObjectWriter::GetFolders() const
{
    std::vector<uint32_t> folders;
    for (const cVRFSObjPtr *object : store_.GetObjects()) {
        if (object->IsFolder() && volume_.geometry.HasCluster(object->GetId()))
            folders.push_back(static_cast<uint32_t>(object->GetId()));
    }
    return folders;
}

void cObjectWriter::NoteLostEntries(uint32_t cluster)
{
    if (cVRFSObjPtr *folder = store_.FindObject(FolderIdOf(cluster)))
        folder->SetLostEntries();
}

void cObjectWriter::LinkTree(cProgressNotifyTarget *progress)
{
    store_.LinkObjectsIntoTree(progress);

    std::multimap<uint64_t, uint64_t> unlinked; // by their parents
    std::vector<uint64_t> parents;
    for (const cVRFSObjPtr *object : store_.GetObjects()) {
        if (object->IsFolder() && (object->flags & vrfs_flag::kLinked) != 0)
            parents.push_back(object->GetId());
        else if (object->IsFolder() && !object->GetName().empty())
            unlinked.emplace(object->parent, object->GetId());
    }
    for (size_t i = 0; i < parents.size(); ++i) {
        for (auto [child, end] = unlinked.equal_range(parents[i]); child != end; ++child) {
            store_.AddChild(*store_.FindObject(parents[i]), *store_.FindObject(child->second));
            parents.push_back(child->second);
        }
    }
}

void cObjectWriter::AddMetadataFile(uint32_t number, std::u16string_view name, const cExtentMap &runs)
{
    const uint64_t root = store_.GetRootId();
    if (cVRFSObjPtr *file = store_.PutFile(kFirstMetadataId + number, {root, name, {kNoTime}}, runs)) {
        file->flags |= vrfs_flag::kSystem;
        store_.AddChild(*store_.FindObject(root), *file);
    }
}

} // namespace tessaro::fat_scan
