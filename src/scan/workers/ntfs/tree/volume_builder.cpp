#include "scan/workers/ntfs/tree/volume_builder.h"

#include "fs/core/vfs.h"
#include "scan/store/last_owners.h"
#include "scan/workers/common/empty_folders.h"

#include <algorithm>
#include <numeric>

namespace tessaro::ntfs_scan {
namespace {

constexpr uint64_t kMostNumbers = 1000; // for each record of a table

// Without the keys of an encrypted file, which come first and may lie in the MFT. A single byte stands
// between them and the data; see JoinEncrypted.
cExtentMap GetDataRuns(const cVRFSObjPtr &file)
{
    cExtentMap runs = file.GetRunList();
    if ((file.flags & vrfs_flag::kEncrypted) == 0)
        return runs;
    const std::span<const sExtent> all = runs.GetExtents();
    const auto between = std::ranges::find_if(
        all, [](const sExtent &run) { return run.volumeOffset == 0 && run.length == 1; });
    if (between == all.end())
        return runs;
    cExtentMap data;
    for (const sExtent &run : std::span(between + 1, all.end()))
        data.AppendRun(run.volumeOffset, run.length);
    return data;
}

} // namespace

cVolumeBuilder::cVolumeBuilder(cFoundRecords &records, cFileParts &files, sVolumeCandidate &volume,
                               const sBuildContext &context)
    : records_(records), files_(files), volume_(volume), store_(context.store), context_(context)
{
}

bool cVolumeBuilder::Build(std::vector<uint32_t> members)
{
    std::array<size_t, kSteps> counts = {};
    uint32_t lastNumber = 0;
    for (const uint32_t i : members) {
        if (const auto step = StepOf(records_[i]))
            ++counts[*step];
        lastNumber = std::max(lastNumber, records_[i].number);
    }
    // A damaged number is not worth the memory.
    numbers_.Create(std::min(uint64_t{lastNumber} + 1, kMostNumbers * (members.size() + 1)), false);
    for (int step = 0; step < kSteps; ++step)
        steps_[step].reserve(counts[step]);
    for (const uint32_t i : members) {
        if (const auto step = StepOf(records_[i]))
            steps_[*step].push_back(i);
        numbers_.SetBit(records_[i].number, true);
    }
    members = {};

    ReserveFolders(steps_[kFolders]);
    ReserveFolders(steps_[kDeletedFolders]);
    const auto all = static_cast<double>(std::accumulate(counts.begin(), counts.end(), size_t{1}));
    double done = 0;
    for (const cIndexes &step : steps_) {
        for (const uint32_t i : step) {
            if (!context_.progress.ReportPercent(100 * done++ / all))
                return false;
            if (records_[i].Is(sFoundRecord::kIsFolder))
                PutFolder(records_[i]);
            else
                PutFile(records_[i]);
            if (!context_.keepsRecords)
                records_.Forget(records_[i]);
        }
    }
    return true;
}

std::optional<cVolumeBuilder::eStep> cVolumeBuilder::StepOf(const sFoundRecord &record) const
{
    const bool isInTable = record.Is(sFoundRecord::kIsInTable);
    const bool isFolder = record.Is(sFoundRecord::kIsFolder);
    if (record.Is(sFoundRecord::kIsExtension) || record.number == kVolumeRecord ||
        record.number == kBadClustersRecord || (!isInTable && record.number < kFirstUserNumber))
        return std::nullopt;
    if (!isInTable)
        return isFolder ? kCopiedFolders : kCopiedFiles;
    return !isFolder ? kFiles : IsLive(record) ? kFolders : kDeletedFolders;
}

void cVolumeBuilder::KeepPlaces(const cExtentMap &runs)
{
    const std::span<const sExtent> all = runs.GetExtents();
    placesInUse_.insert(placesInUse_.end(), all.begin(), all.end());
}

// Who was changed last has the clusters. Dates would not tell: a log that is older may have grown into the
// place, and a file that is moved to the volume keeps its own.
void cVolumeBuilder::FindOverwritten()
{
    std::vector<sFileInClusters> files = std::exchange(filesInClusters_, {});
    // A newer version of a file may have taken its id.
    std::ranges::sort(files, std::greater(),
                      [](const sFileInClusters &file) { return std::pair(file.id, file.lastChange); });
    const auto replaced = std::ranges::unique(files, {}, &sFileInClusters::id);
    files.erase(replaced.begin(), replaced.end());
    std::ranges::stable_sort(files, std::greater(), &sFileInClusters::lastChange);
    MarkLiveFiles(files);
    context_.occupied.Mark(std::exchange(placesInUse_, {}));

    cLastOwners owners(context_.occupied);
    for (const auto &[id, lastChange] : files) {
        const cVRFSObjPtr *file = store_.FindObject(id);
        if (!file || (file->flags & vrfs_flag::kDeleted) == 0)
            continue;
        // Versions of a file have the same number and creation date.
        const uint32_t created = file->GetCreateTime();
        const uint64_t owner = created == kNoTime ? id : id % kNextVersion + created * kNextVersion;
        owners.Add({.file = id, .owner = owner, .lastChange = lastChange}, GetDataRuns(*file));
    }
    owners.Flag(store_);
}

// Of those that exist, the clusters may have been taken by a volume that was formatted later. Within a volume
// two such files have the same clusters only where one stands in an older copy of the table, as shadow copies
// and defragmentations leave them.
void cVolumeBuilder::MarkLiveFiles(std::span<const sFileInClusters> latestFirst)
{
    for (const auto &[id, lastChange] : latestFirst) {
        cVRFSObjPtr *file = store_.FindObject(id);
        if (!file || (file->flags & vrfs_flag::kDeleted) != 0)
            continue;
        const cExtentMap runs = GetDataRuns(*file);
        if (context_.occupied.HasAnyOf(runs))
            file->flags |= vrfs_flag::kOverwritten;
        context_.occupied.Mark(runs);
    }
}

// Notes the versions of the files that stand in the MFT, as a sorted list, which is smaller than a map.
void cVolumeBuilder::KeepVersions()
{
    if (!volume_.tableVersions.empty())
        return;
    for (const uint32_t i : steps_[kFiles])
        volume_.tableVersions.push_back({records_[i].number, records_[i].version});
    std::ranges::stable_sort(volume_.tableVersions, {}, &sVersion::id);
}

bool cVolumeBuilder::IsLive(const sFoundRecord &record) const
{
    return record.Is(sFoundRecord::kInUse) && record.Is(sFoundRecord::kIsInTable);
}

// --- Folders

// Gives each folder its id before any object in it asks for its parent.
void cVolumeBuilder::ReserveFolders(const cIndexes &folders)
{
    for (const uint32_t i : folders) {
        const sFoundRecord &record = records_[i];
        if (record.number == kRootNumber || volume_.folders.contains(record.Reference()))
            continue;
        const uint64_t id = FreeIdOf(record.number);
        if (!store_.PutFolder(id, {}))
            continue;
        volume_.folders[record.Reference()] = id;
        // Some drivers do not raise the sequence number when they delete a folder, so its files may name the
        // next one. No other folder can have that.
        if (!IsLive(record))
            volume_.folders.try_emplace(MakeReference(record.number, record.sequence + 1), id);
    }
}

void cVolumeBuilder::PutFolder(const sFoundRecord &record)
{
    const std::span<const sFoundPart> parts = files_.Collect(record);
    const auto names = PartsOfKind(parts, sFoundPart::Name);
    if (names.empty())
        return;
    const sVRFSEntry entry = EntryOf(record, names.front());
    const uint16_t flags = FlagsOf(record, entry);
    const uint64_t id = FolderIdOf(record.Reference());
    const cVRFSObjPtr *known = store_.FindObject(id);
    if (known && known->GetKind().times != 0) // from another copy of the record
        return;
    if (auto link = ContentOfReparsePoint(ReparsePointOf(parts), parts, true)) {
        link->flags |= flags;
        store_.EraseObject(id);
        PutContent(id, entry, *link);
        return;
    }
    if (cVRFSObjPtr *folder = store_.PutFolder(id, entry))
        folder->flags |= flags;
    PutStreams(id, record, PartsOfKind(parts, sFoundPart::Data));
    if (IsLive(record))
        KeepPlaces(Assemble(PartsOfKind(parts, sFoundPart::Index)).runs);
}

uint64_t cVolumeBuilder::FolderIdOf(uint64_t reference)
{
    const uint64_t number = RecordNumberOf(reference);
    if (number == kRootNumber || number == 0)
        return number == 0 ? kNoObject : kRootNumber;
    for (const uint64_t key : {reference, number}) {
        if (const auto folder = volume_.folders.find(key); folder != volume_.folders.end())
            return folder->second;
    }
    const uint64_t id = FreeIdOf(number, numbers_.TestBit(number) ? 1 : 0);
    store_.PutFolder(id, {});
    volume_.folders[reference] = id;
    volume_.lostFolders.push_back({reference, id});
    return id;
}

void cVolumeBuilder::NameLostFolders(const cFolderNames &names, uint16_t flags)
{
    // The list grows on the way: the parent of a lost folder may be lost too.
    for (size_t i = 0; i < volume_.lostFolders.size(); ++i) {
        const sLostFolder lost = volume_.lostFolders[i];
        cVRFSObjPtr *folder = store_.FindObject(lost.id);
        const sFoundFolder *known = names.Find(lost.reference, volume_);
        if (!known || !folder || !folder->GetName().empty())
            continue;
        store_.SetName(*folder, cVRFSName(_guardchar<char>(known->name), false));
        folder->parent = FolderIdOf(known->parent);
        folder->flags |= flags;
    }
}

void cVolumeBuilder::LinkTree(cProgressNotifyTarget &progress)
{
    FindOverwritten();
    store_.LinkObjectsIntoTree(&progress);

    std::vector<uint64_t> folders;
    for (const auto &[reference, id] : volume_.folders)
        folders.push_back(id);
    std::ranges::sort(folders);
    LinkLiveFolders(store_, folders);
}

uint64_t cVolumeBuilder::FreeIdOf(uint64_t number, int firstVersion) const
{
    for (int version = firstVersion; version < kMostVersions; ++version) {
        const uint64_t id = number + static_cast<uint64_t>(version) * kNextVersion;
        if (!store_.FindObject(id))
            return id;
    }
    return kNoObject;
}

// --- What folders and files have in common

sVRFSEntry cVolumeBuilder::EntryOf(const sFoundRecord &record, const sFoundPart &name)
{
    return {.parent = FolderIdOf(name.folder),
            .name = cVRFSName(_guardchar<char>(name.name), false),
            .times = {record.modified, record.accessed, record.created}};
}

uint16_t cVolumeBuilder::FlagsOf(const sFoundRecord &record, const sVRFSEntry &entry) const
{
    uint16_t flags = IsLive(record) ? 0 : vrfs_flag::kDeleted;
    if (record.Is(sFoundRecord::kHidden))
        flags |= vrfs_flag::kHidden;
    const bool isOfFileSystem = record.number < kFirstUserNumber && entry.name.Bytes().starts_with('$');
    if (record.Is(sFoundRecord::kSystem) || isOfFileSystem)
        flags |= vrfs_flag::kSystem;
    return flags;
}

} // namespace tessaro::ntfs_scan
