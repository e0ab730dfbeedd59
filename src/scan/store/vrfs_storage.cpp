#include "scan/store/vrfs_storage.h"

#include "base/guards/exception.h"
#include "fs/core/vfs.h"
#include "scan/store/packed_runs.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

// What an object keeps when a better record of it comes.
constexpr uint16_t kFlagsOfName = vrfs_flag::kCodePageName | vrfs_flag::kWeakName;

// The kind that keeps at least that many times.
uint8_t FindKind(eVRFSObject object, eVRFSData data, int times, bool isTransformed)
{
    const auto found = std::ranges::find_if(kVRFSKinds, [&](const sVRFSKind &kind) {
        return kind.object == object && kind.data == data && kind.isTransformed == isTransformed &&
               kind.times >= times;
    });
    return static_cast<uint8_t>(found - kVRFSKinds.begin());
}

eVRFSData LayoutOf(const cExtentMap &runs, bool isTransformed)
{
    const bool hasHoles = runs.CountMapped() != runs.GetEnd();
    if (runs.GetExtents().size() <= 1 && !hasHoles)
        return eVRFSData::OneRun;
    return isTransformed || hasHoles ? eVRFSData::RunMap : eVRFSData::RunList;
}

template <class Numbers> cByteView BytesOf(const Numbers &numbers)
{
    return {reinterpret_cast<const uint8_t *>(numbers.data()), numbers.size() * sizeof(uint64_t)};
}

} // namespace

void cVFSRSharedMemoryStorageV4::ResetWithRoot(uint64_t rootId)
{
    if (rootId == kNoObject)
        throw cException("cVFSRSharedMemoryStorageV4::Root without an id");
    objects_.Clear();
    furtherNames_.clear();
    extAttrs_.Reset();
    pages_.Release();
    childPages_.Release();
    lostFilesId_ = kNoObject;
    nextId_ = kFirstMadeId;
    statistics_ = {};

    rootId_ = rootId;
    PutFolder(rootId, {.parent = rootId})->flags = 0;
}

void cVFSRSharedMemoryStorageV4::CopyFrom(const cVFSRSharedMemoryStorageV4 &source)
{
    ResetWithRoot(source.rootId_);
    for (uint32_t slot = 0; slot < source.objects_.GetCount(); ++slot) {
        const cVRFSObjPtr &object = source.objects_[slot];
        cVRFSObjPtr &copy = objects_[SlotOf(object.id_)];
        copy = object;
        copy.LeaveTree();
        copy.name_ = Keep(object.GetName());
        if (object.IsFile() && object.GetKind().data != eVRFSData::OneRun)
            copy.kept_ = Keep(cVRFSObjPtr::Kept(object.kept_));
    }
    for (const auto &[key, attribute] : *source.extAttrs_)
        PutExtAttr(key.first, key.second, attribute.kind, attribute.value);
    furtherNames_ = source.furtherNames_;
    lostFilesId_ = source.lostFilesId_;
}

// --- What a worker found

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::Put(uint64_t id, const sVRFSEntry &entry, eVRFSObject object,
                                             eVRFSData data, bool isTransformed)
{
    if (id == kNoObject)
        return nullptr;
    const uint8_t kind = FindKind(object, data, entry.times.count, isTransformed);
    cVRFSObjPtr &found = objects_[SlotOf(id)];
    if (found.kind_ == 0) {
        KeepOtherName(found, entry);
        found.Become(kind);
        found.flags &= static_cast<uint16_t>(~vrfs_flag::kWeakName);
        if (object != eVRFSObject::HardLink && kVRFSKinds[kind].times == 0)
            found.flags |= vrfs_flag::kIncomplete;
    } else if ((kVRFSKinds[kind].updates >> found.kind_ & 1) == 0) {
        return nullptr;
    } else if (object == eVRFSObject::Folder && found.GetKind().times == 0 && entry.times.count > 0) {
        found.SetKind(kind);
        found.flags &= kFlagsOfName | vrfs_flag::kLinked;
    }

    if (!entry.name.IsEmpty())
        SetName(found, entry.name);
    if (entry.parent != kNoObject)
        found.parent = entry.parent;
    if (entry.times.IsKnown())
        found.SetTimes(entry.times);
    return &found;
}

// Folder entries named the object before its record came, and the record has another name. When one of them
// has that name too, the object really has both; else the folder was only older than the record.
void cVFSRSharedMemoryStorageV4::KeepOtherName(const cVRFSObjPtr &object, const sVRFSEntry &entry)
{
    if (furtherNames_.empty() || entry.name.IsEmpty() || object.GetName().empty())
        return;
    const uint64_t folder = entry.parent == kNoObject ? object.parent : entry.parent;
    const auto own =
        furtherNames_.find({folder, object.GetId(), _guardchar<char>(entry.name.Bytes()), false});
    if (own == furtherNames_.end())
        return;
    furtherNames_.erase(own);
    furtherNames_.insert({object.parent, object.GetId(), _guardchar<char>(object.GetName()),
                          (object.flags & vrfs_flag::kCodePageName) != 0});
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::PutFolder(uint64_t id, const sVRFSEntry &entry)
{
    return Put(id, entry, eVRFSObject::Folder);
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::PutFile(uint64_t id, const sVRFSEntry &entry, const cExtentMap &runs,
                                                 sVRFSTransform transform)
{
    if (runs.GetExtents().empty())
        return nullptr;
    const bool isTransformed = transform.id != eVRFSTransform::None;
    cVRFSObjPtr *file = Put(id, entry, eVRFSObject::File, LayoutOf(runs, isTransformed), isTransformed);
    if (!file)
        return nullptr;
    SetRunList(*file, runs);
    if (isTransformed) {
        file->transform_ = transform.id;
        file->transformParameter_ = transform.parameter;
    }
    return file;
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::PutDataFile(uint64_t id, const sVRFSEntry &entry, cByteView data)
{
    return PutDataFile(id, entry, data, {}, data.Size());
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::PutDataFile(uint64_t id, const sVRFSEntry &entry, cByteView data,
                                                     sVRFSTransform transform, uint64_t size)
{
    const bool isTransformed = transform.id != eVRFSTransform::None;
    cVRFSObjPtr *file = Put(id, entry, eVRFSObject::File, eVRFSData::Memory, isTransformed);
    if (!file)
        return nullptr;
    file->transform_ = transform.id;
    file->transformParameter_ = transform.parameter;
    if (!data.IsEmpty() || !file->kept_) {
        file->kept_ = Keep(data);
        file->size_ = std::min(size, cExtentMap::kLongest);
    }
    return file;
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::PutUndecodableFile(uint64_t id, const sVRFSEntry &entry,
                                                            uint64_t size)
{
    return PutDataFile(id, entry, {}, {eVRFSTransform::Undecodable}, size);
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::PutSymbolicLink(uint64_t id, const sVRFSEntry &entry,
                                                         std::string_view target, eFsTarget leadsTo)
{
    const sVRFSTransform transform{eVRFSTransform::SymbolicLink, static_cast<uint64_t>(leadsTo)};
    return PutDataFile(id, entry, target, transform, target.size());
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::PutHardLink(uint64_t id, const sVRFSEntry &entry, uint64_t target)
{
    cVRFSObjPtr *link = Put(id, entry, eVRFSObject::HardLink);
    if (link && link->target_ == kNoObject)
        link->target_ = target;
    return link;
}

void cVFSRSharedMemoryStorageV4::AddDirEntry(uint64_t id, uint64_t folder, const cVRFSName &written,
                                             eDirEntry entry)
{
    if (id == kNoObject || id == lostFilesId_)
        return;
    cVRFSObjPtr &object = objects_[SlotOf(id)];
    const bool isPrimary = entry == eDirEntry::Primary;
    const bool isNamed = !object.GetName().empty();
    const bool hasStrongName = isNamed && (object.flags & vrfs_flag::kWeakName) == 0;

    const cVRFSName name = written.UpToControl();
    if (!name.IsEmpty() && isPrimary && hasStrongName) {
        if (object.parent == kNoObject)
            object.parent = folder;
        else if (folder != kNoObject && (object.parent != folder || object.GetName() != name.Bytes()))
            furtherNames_.insert({folder, id, _guardchar<char>(name.Bytes()), name.IsInCodePage()});
        return;
    }
    if (!name.IsEmpty() && (isPrimary || !isNamed)) {
        SetName(object, name);
        if (!isPrimary)
            object.flags |= vrfs_flag::kWeakName;
    }
    if (folder != kNoObject && (isPrimary || object.parent == kNoObject))
        object.parent = folder;
}

void cVFSRSharedMemoryStorageV4::AddFlags(uint64_t id, uint16_t flags)
{
    if (id != kNoObject)
        objects_[SlotOf(id)].flags |= flags;
}

void cVFSRSharedMemoryStorageV4::PutExtAttr(uint64_t id, std::string_view name, sVRFSExtAttr::eKind kind,
                                            cByteView value)
{
    if (id == kNoObject || value.IsEmpty())
        return;
    sVRFSExtAttr *attribute = extAttrs_->Find({id, name});
    if (!attribute)
        attribute = &extAttrs_->GetOrInsert({id, cVRFSObjPtr::Kept(Keep(name)).Text()});
    *attribute = {kind, cVRFSObjPtr::Kept(Keep(value))};
}

void cVFSRSharedMemoryStorageV4::PutExtAttrData(uint64_t id, std::string_view name, cByteView value)
{
    PutExtAttr(id, name, sVRFSExtAttr::eKind::Data, value);
}

void cVFSRSharedMemoryStorageV4::PutExtAttrRuns(uint64_t id, std::string_view name, const cExtentMap &runs)
{
    std::vector<uint64_t> value;
    for (const sExtent &run : runs.GetExtents())
        value.insert(value.end(), {static_cast<uint64_t>(run.volumeOffset), run.length});
    PutExtAttr(id, name, sVRFSExtAttr::eKind::Runs, BytesOf(value));
}

cExtentMap sVRFSExtAttr::GetRuns() const
{
    cExtentMap runs;
    for (uint64_t at = 0; at < value.Size(); at += 16)
        runs.AppendRun(static_cast<int64_t>(value.U64(at)), value.U64(at + 8));
    return runs;
}

void cVFSRSharedMemoryStorageV4::PutExtAttrObject(uint64_t id, std::string_view name, uint64_t holder)
{
    PutExtAttr(id, name, sVRFSExtAttr::eKind::Object, BytesOf(std::span(&holder, 1)));
}

// --- Objects that are known

uint32_t cVFSRSharedMemoryStorageV4::SlotOf(uint64_t id)
{
    if (id >= nextId_ && id < kEndOfDiskIds)
        nextId_ = id + 1;
    return objects_.FindOrAdd(id);
}

const cVRFSObjPtr *cVFSRSharedMemoryStorageV4::FindObject(uint64_t id) const
{
    const uint32_t slot = objects_.Find(id);
    return slot == cVRFSObjectTable::kNone || objects_[slot].kind_ == 0 ? nullptr : &objects_[slot];
}

cVRFSObjPtr *cVFSRSharedMemoryStorageV4::FindObject(uint64_t id)
{
    return const_cast<cVRFSObjPtr *>(std::as_const(*this).FindObject(id));
}

std::vector<const cVRFSObjPtr *> cVFSRSharedMemoryStorageV4::GetObjects() const
{
    std::vector<const cVRFSObjPtr *> known;
    known.reserve(objects_.GetCount());
    for (const uint32_t slot : objects_.GetSlotsById()) {
        if (objects_[slot].kind_ != 0)
            known.push_back(&objects_[slot]);
    }
    return known;
}

bool cVFSRSharedMemoryStorageV4::RootHasChildren() const
{
    const cVRFSObjPtr *root = FindObject(rootId_);
    return root && !root->GetChildren().empty();
}

bool cVFSRSharedMemoryStorageV4::HasUserFiles() const
{
    constexpr uint64_t kFirstUserId = 16; // below are the files of which some file systems are made
    for (uint32_t slot = 0; slot < objects_.GetCount(); ++slot) {
        const cVRFSObjPtr &object = objects_[slot];
        if (object.id_ >= kFirstUserId && object.IsFile() && object.GetSize() != 0 &&
            ((object.flags & vrfs_flag::kSystem) == 0 || !IsMetadata(object)))
            return true;
    }
    return false;
}

// Of a file that has the flag of the system's, which malware of USB disks gives to all that people have. What
// really is the system's is called so, lies in such a folder, or was made by the scan.
bool cVFSRSharedMemoryStorageV4::IsMetadata(const cVRFSObjPtr &file) const
{
    const auto isNamedSo = [](const cVRFSObjPtr &object) {
        return object.GetName().starts_with('$') || object.GetName() == "System Volume Information";
    };
    const cVRFSObjPtr *object = &file;
    const auto isOnDisk = [this](const cVRFSObjPtr *one) {
        return one && one->id_ != rootId_ && one->id_ < kFirstMadeId;
    };
    for (size_t level = 0; isOnDisk(object) && level < kMostFolderLevels; ++level) {
        if (isNamedSo(*object))
            return true;
        object = FindObject(object->parent);
    }
    return !isOnDisk(&file);
}

void cVFSRSharedMemoryStorageV4::SetName(cVRFSObjPtr &object, const cVRFSName &name)
{
    object.flags &= static_cast<uint16_t>(~kFlagsOfName);
    if (name.IsInCodePage())
        object.flags |= vrfs_flag::kCodePageName;
    if (object.GetName() != name.Bytes())
        object.name_ = Keep(name.Bytes());
}

void cVFSRSharedMemoryStorageV4::SetRunList(cVRFSObjPtr &file, const cExtentMap &runs)
{
    if (!file.IsFile())
        return;
    SetDataLayout(file, LayoutOf(runs, file.GetKind().isTransformed));
    if (file.GetKind().data == eVRFSData::OneRun)
        file.runStart_ = runs.MapOffset(0);
    else
        file.kept_ = Keep(PackRuns(runs));
    file.size_ = runs.GetEnd();
    file.isPartLost_ = runs.GetGaps() == eGaps::Lost;
}

void cVFSRSharedMemoryStorageV4::SetDataLayout(cVRFSObjPtr &file, eVRFSData data)
{
    const sVRFSKind &kind = file.GetKind();
    file.SetKind(FindKind(kind.object, data, kind.times, kind.isTransformed));
}

void cVFSRSharedMemoryStorageV4::SetSize(cVRFSObjPtr &file, uint64_t size)
{
    const sVRFSKind &kind = file.GetKind();
    const bool hasOwnSize = kind.data != eVRFSData::Memory || kind.isTransformed;
    if (!file.IsFile() || !hasOwnSize)
        return;
    // The one run of a file ends with the file, unless it was made of several: what a transform reads must
    // stay whole, and nothing behind the run belongs to the file.
    if (kind.data == eVRFSData::OneRun && (size > file.size_ || kind.isTransformed)) {
        const cExtentMap run = file.GetRunList();
        SetDataLayout(file, kind.isTransformed ? eVRFSData::RunMap : eVRFSData::RunList);
        file.kept_ = Keep(PackRuns(run));
    }
    file.size_ = std::min(size, cExtentMap::kLongest);
}

void cVFSRSharedMemoryStorageV4::EraseObject(uint64_t id)
{
    cVRFSObjPtr *object = FindObject(id);
    if (!object)
        return;
    *object = {};
    object->id_ = id;
}

std::vector<std::pair<std::string_view, sVRFSExtAttr>>
cVFSRSharedMemoryStorageV4::GetExtAttrs(uint64_t id) const
{
    std::vector<std::pair<std::string_view, sVRFSExtAttr>> attributes;
    for (auto at = extAttrs_->FindCeil({id, {}}); at != extAttrs_->end() && at->first.first == id; ++at)
        attributes.emplace_back(at->first.second, at->second);
    return attributes;
}

const sVRFSExtAttr *cVFSRSharedMemoryStorageV4::FindExtAttr(uint64_t id, std::string_view name) const
{
    return extAttrs_->Find({id, name});
}

const uint8_t *cVFSRSharedMemoryStorageV4::Keep(cByteView bytes)
{
    if (bytes.IsEmpty())
        return nullptr;
    const cByteView kept = bytes.Sub(0, UINT32_MAX);
    const auto length = static_cast<uint32_t>(kept.Size());
    auto *place = static_cast<uint8_t *>(pages_.allocate(sizeof(length) + length, 1));
    std::memcpy(place, &length, sizeof(length));
    std::memcpy(place + sizeof(length), kept.Data(), length);
    return place;
}

} // namespace tessaro
