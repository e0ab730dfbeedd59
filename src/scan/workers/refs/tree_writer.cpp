/*
 * Puts the folders and files that a scan found into the store of one result, beside those that are
 * already there. The constructor indexes the files present: their clusters go to occupied_, and
 * keys of their place, name and size to live_. PutFile drops what matches these keys or an earlier
 * find, stores the rest, and marks clusters so that later files on them can count as overwritten.
 * Callers should therefore pass newer versions first, and put a name through NoteName before any
 * older one with the same path.
 */
#include "scan/workers/refs/tree_writer.h"

#include <algorithm>

namespace tessaro::refs_scan {
namespace {

using eForm = sReFsData::eForm;

enum class eKey : uint64_t { Place, Name, Size, Path };

// The kind is hashed too, so that a size and a place of equal value get different input. std::hash
// may change between runs of the program, so keys must not be saved.
uint64_t Key(eKey kind, uint64_t number, uint64_t created, std::string_view name = {})
{
    const std::hash<std::string_view> hash;
    const uint64_t numbers[] = {static_cast<uint64_t>(kind), number, created, hash(name)};
    return hash({reinterpret_cast<const char *>(numbers), sizeof(numbers)});
}

int64_t FirstPlaceOf(const cExtentMap &runs)
{
    // A hole at the start is passed over, so the first stored extent identifies the file.
    const auto run = std::ranges::find(runs.GetExtents(), false, &sExtent::IsSparse);
    return run == runs.GetExtents().end() ? kSparse : run->volumeOffset;
}

int64_t FirstPlaceOf(const sReFsData &data)
{
    return data.form == eForm::Runs ? FirstPlaceOf(data.runs) : kSparse;
}

uint64_t ChooseId(cVFSRSharedMemoryStorageV4 &store, int64_t firstByte, std::optional<uint64_t> rowPlace)
{
    // An id is used only while it is free: first that of the first data byte, then that of the
    // row, else a new one.
    if (firstByte != kSparse && !store.FindObject(IdOfReFsFile(static_cast<uint64_t>(firstByte))))
        return IdOfReFsFile(static_cast<uint64_t>(firstByte));
    return rowPlace && !store.FindObject(IdOfReFsFile(*rowPlace)) ? IdOfReFsFile(*rowPlace)
                                                                  : store.NewObjectId();
}

} // namespace

sVRFSEntry StoreEntryOf(const sReFsEntry &entry, uint64_t folder)
{
    return {
        IdOfReFsFolder(folder),
        entry.GetName(),
        {TimeFromWindows(entry.modified), TimeFromWindows(entry.accessed), TimeFromWindows(entry.created)}};
}

cVRFSObjPtr *PutFileData(cVFSRSharedMemoryStorageV4 &store, const sVRFSEntry &entry, const sReFsData &data,
                         std::optional<uint64_t> rowPlace, eVRFSTransform transform)
{
    const bool isPlain = data.form == eForm::Runs && transform == eVRFSTransform::None;
    const uint64_t id = ChooseId(store, isPlain ? data.runs.MapOffset(0) : kSparse, rowPlace);
    if (data.form == eForm::Inline || data.size == 0)
        return store.PutDataFile(id, entry, data.bytes);
    if (data.form == eForm::Deduplicated)
        return store.PutDataFile(id, entry, data.descriptor.bytes, {eVRFSTransform::WindowsDedup}, data.size);
    if (data.form != eForm::Runs)
        return store.PutUndecodableFile(id, entry, data.size);
    cVRFSObjPtr *file = store.PutFile(id, entry, data.runs, {transform});
    // Runs behind a transform do not tell the size of the file, so it is set here.
    if (file && !isPlain)
        store.SetSize(*file, data.size);
    return file;
}

cTreeWriter::cTreeWriter(cVFSRSharedMemoryStorageV4 &store, eReFs version, bool isImported,
                         uint64_t sectorCount)
    : store_(store), version_(version), isImported_(isImported), occupied_(sectorCount)
{
    for (const cVRFSObjPtr *file : store.GetObjects()) {
        if (!file->IsFile())
            continue;
        const cExtentMap runs = file->GetRunList();
        occupied_.Mark(runs);
        live_.insert({KeyOfPlace(FirstPlaceOf(runs), file->GetCreateTime()),
                      Key(eKey::Name, file->parent, file->GetCreateTime(), file->GetName()),
                      Key(eKey::Size, file->GetSize(), file->GetCreateTime())});
    }
}

// --- Folders

void cTreeWriter::PutFolder(uint64_t folder, const sVRFSEntry &entry)
{
    const uint64_t id = IdOfReFsFolder(folder);
    cVRFSObjPtr *known = store_.FindObject(id);
    // A folder that is absent from the imported tree is marked as deleted when it is added.
    if (!known && store_.PutFolder(id, entry)) {
        store_.AddFlags(id, FlagsOfEntriesIn(folder) | (isImported_ ? vrfs_flag::kDeleted : 0));
    } else if (known && id != store_.GetRootId() && known->GetName().empty()) {
        // It exists, and an old page has the entry that the volume has lost.
        store_.SetName(*known, entry.name);
        if (known->parent == kNoObject)
            known->parent = entry.parent;
    }
}

// --- Files

uint64_t cTreeWriter::KeyOfName(const sFoundFile &file)
{
    return Key(eKey::Name, file.entry.parent, file.created, file.entry.name.Bytes());
}

uint64_t cTreeWriter::KeyOfPlace(int64_t place, uint64_t created) const
{
    // In version 3 the creation time keeps apart files that share their first cluster.
    return Key(eKey::Place, static_cast<uint64_t>(place), version_ == eReFs::Version3 ? created : 0);
}

bool cTreeWriter::IsLive(const sFoundFile &file, const sReFsData &data) const
{
    const uint32_t created = file.entry.times.created;
    if (const int64_t place = FirstPlaceOf(data); place != kSparse)
        return live_.contains(KeyOfPlace(place, created));
    // The record of a live file stands in a live page, which the scan did not read.
    return live_.contains(Key(eKey::Name, file.entry.parent, created, file.entry.name.Bytes())) ||
           (file.isMoved && live_.contains(Key(eKey::Size, data.size, created)));
}

// False when the file is there already, and stays as it is.
bool cTreeWriter::MakeRoom(const sFoundFile &file, const sReFsData &data, uint64_t key)
{
    const auto known = found_.find(key);
    if (known == found_.end())
        return true;
    // Only a moved copy that is readable and newer replaces the known one, which is erased before
    // the new one is stored.
    if (!file.isMoved || data.form == eForm::Unreadable || known->second.version >= file.version)
        return false;
    store_.EraseObject(known->second.replaceable);
    return true;
}

bool cTreeWriter::NoteName(uint64_t folder, std::string_view name, uint64_t version)
{
    // A new path starts at 0. After version 7, a 5 returns true and another 7 returns false.
    uint64_t &newest = newestOfPath_[Key(eKey::Path, folder, 0, name)];
    newest = std::max(newest, version);
    return newest > version;
}

// In version 3 a file that exists may share its clusters with a clone, and a moved one meets its former row.
bool cTreeWriter::IsOverwritten(const sFoundFile &file, const cExtentMap &runs) const
{
    const bool isDeleted = (file.flags & vrfs_flag::kDeleted) != 0;
    return (isImported_ || version_ == eReFs::Version1 || (isDeleted && !file.isMoved)) &&
           occupied_.HasAnyOf(runs);
}

void cTreeWriter::PutFile(const sFoundFile &file, const sReFsData &data)
{
    const int64_t place = FirstPlaceOf(data);
    const uint64_t key = place == kSparse ? KeyOfName(file) : KeyOfPlace(place, file.created);
    // MakeRoom comes last because it can erase an object, which must not happen for a file that
    // another test refuses.
    if (data.form == eForm::Broken || data.size == 0 || IsLive(file, data) || !MakeRoom(file, data, key))
        return;
    cVRFSObjPtr *object = PutFileData(store_, file.entry, data, file.rowPlace);
    if (!object)
        return;
    object->flags |= file.flags;
    if (isImported_)
        object->flags |= vrfs_flag::kDeleted;
    // This is tested before the clusters are marked, or the file would overlap itself.
    if (place != kSparse && IsOverwritten(file, data.runs))
        object->flags |= vrfs_flag::kDeleted | vrfs_flag::kOverwritten;
    if (place != kSparse && (!isImported_ || version_ == eReFs::Version1))
        occupied_.Mark(data.runs);
    found_[key] = file.isMoved ? sKnown{kNoObject, 0} : sKnown{object->GetId(), file.version};
    // A later copy without a place is looked up by its name, so that is noted too. If the key was
    // the name already, the entry above stays.
    found_.try_emplace(KeyOfName(file), sKnown{kNoObject, kAnyReFsVersion});
}

} // namespace tessaro::refs_scan
