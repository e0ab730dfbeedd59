#include "scan/workers/hfs/result_builder.h"

#include "base/text/letter_case.h"
#include "base/text/utf8.h"
#include "fs/core/reading/apple_streams.h"
#include "fs/core/reading/names.h"
#include "scan/store/last_owners.h"
#include "scan/workers/common/open_range.h"

#include <algorithm>

namespace tessaro::hfs_scan {
namespace {

const _guardchar<char> kResourceForkName = WideToUtf8Text(kResourceForkStream);
const _guardchar<char> kFinderInfoName = WideToUtf8Text(kFinderInfoStream);

bool IsTrashesName(std::u16string_view name) { return CompareWideTextNoCase(name, u".trashes") == 0; }

// What was thrown away is what people look for, so the trash is not hidden.
sVRFSEntry EntryOf(const sCatalogRecord &record)
{
    _guardchar<char16_t> name = DecodeHfsName(record.name);
    if (record.kind == eCatalogKind::Folder && IsTrashesName(name))
        name = u"Trash";
    return {record.parent, name, {record.modified, record.accessed, record.created}};
}

eOwner OwnerOf(uint64_t id, const sCatalogRecord &record)
{
    return id == record.id ? eOwner::Present : eOwner::Former;
}

// False for a folder that is known only by its children or its thread.
bool HasRecord(const cVRFSObjPtr *object) { return object && (object->flags & vrfs_flag::kIncomplete) == 0; }

// Whether a record is one more of a file that the store has. A file is known by where its data begins.
// Without data it is known by its name, and one that has nothing at all is no loss.
bool IsCopyOf(const cVRFSObjPtr &known, const sCatalogRecord &file, const cExtentMap &runs)
{
    if (file.kind == eCatalogKind::File && runs.MapOffset(0) != kSparse)
        return known.IsFile() && known.GetFirstRunStart() == runs.MapOffset(0);
    if (file.data.size == 0 && file.resource.size == 0 && !file.isCompressed)
        return true;
    return known.parent == file.parent && known.GetName() == EntryOf(file).name.Bytes();
}

} // namespace

cResultBuilder::cResultBuilder(cVFSRSharedMemoryStorageV4 &store, const sPartRecord &source,
                               const sHfsBlocks &blocks, cMapFork mapFork, sFreeSpaceHolder *space)
    : store_(store), source_(OpenRange(source)), sourceSectors_(source.GetBlockCount()), blocks_(blocks),
      mapFork_(std::move(mapFork)), space_(space)
{
}

// --- Folders and files

void cResultBuilder::PutLive(const sCatalogRecord &record)
{
    if (record.IsHardLink())
        links_.push_back({record.id, record.kind, record.linkNumber, EntryOf(record)});
    else
        Put(record, 0, eTakenId::MoveOn);
}

void cResultBuilder::PutDeleted(std::vector<const sCatalogRecord *> records, eTakenId takenId,
                                std::span<const cExtentMap> trees)
{
    if (records.empty())
        return;
    space_ = nullptr;
    MarkOccupied(trees);
    // A file leaves records behind while it grows, and the first one that is put holds.
    std::ranges::stable_sort(records, std::greater(), [](const sCatalogRecord *record) {
        return std::tuple(record->data.size, record->resource.size, record->isCompressed);
    });
    for (const sCatalogRecord *record : records) {
        if (!record->IsHardLink())
            Put(*record, vrfs_flag::kDeleted, takenId);
    }
    FlagOverwritten();
}

void cResultBuilder::MarkOccupied(std::span<const cExtentMap> trees)
{
    occupied_.emplace(sourceSectors_, blocks_.origin, blocks_.size);
    for (const cExtentMap &tree : trees)
        occupied_->Mark(tree);
    for (const cVRFSObjPtr *object : store_.GetObjects()) {
        if (!object->IsFile() || (object->flags & vrfs_flag::kDeleted) != 0)
            continue;
        occupied_->Mark(object->GetRunList());
        for (const auto &[name, stream] : store_.GetExtAttrs(object->GetId())) {
            if (stream.kind == sVRFSExtAttr::eKind::Runs)
                occupied_->Mark(stream.GetRuns());
        }
    }
}

// A file that comes from another volume keeps its dates. But catalog ids are given out in order, so each file
// came after those with lower ones, and was there until its last change.
void cResultBuilder::FlagOverwritten()
{
    const auto catalogIdOf = [](const cVRFSObjPtr *object) { return static_cast<uint32_t>(object->GetId()); };
    const auto known = [](uint32_t time) { return time == kNoTime ? 0 : time; };
    std::vector<const cVRFSObjPtr *> files = store_.GetObjects();
    std::erase_if(files, [](const cVRFSObjPtr *object) { return !object->IsFile(); });
    std::ranges::stable_sort(files, {}, catalogIdOf);

    cLastOwners owners(*occupied_);
    uint32_t came = 0;
    for (const cVRFSObjPtr *file : files) {
        came = std::max(came, known(file->GetCreateTime()));
        const uint64_t changed = std::max(came, known(file->GetModifyTime()));
        if ((file->flags & vrfs_flag::kDeleted) != 0)
            owners.Add({.file = file->GetId(), .lastChange = changed << 32 | catalogIdOf(file)},
                       file->GetRunList());
    }
    owners.Flag(store_);
}

void cResultBuilder::Put(const sCatalogRecord &record, uint16_t flags, eTakenId takenId)
{
    if (record.id == hfs_id::kRoot && record.parent == hfs_id::kParentOfRoot) {
        if (label_.empty())
            label_ = DecodeUtf16BeName(record.name);
        if (record.kind == eCatalogKind::Folder && flags == 0)
            PutStreams(record.id, record, flags);
        return;
    }
    if (record.id <= hfs_id::kRoot)
        return;
    if (record.kind == eCatalogKind::Thread) {
        store_.AddDirEntry(record.id, record.parent, DecodeHfsName(record.name), eDirEntry::Secondary);
        return;
    }

    cVRFSObjPtr *object =
        record.kind == eCatalogKind::Folder ? PutFolder(record, flags) : PutFile(record, flags, takenId);
    if (!object)
        return;
    object->flags |= flags;
    if (object->GetName().starts_with('.'))
        object->flags |= vrfs_flag::kHidden;
    PutStreams(object->GetId(), record, flags);
    if (LinksServedBy(record))
        linkFolders_.insert(record.id);
    if (const std::optional<uint32_t> number = LinkNumberOf(record))
        linkTargets_.emplace(
            std::pair(object->IsFolder() ? eCatalogKind::FolderLink : eCatalogKind::FileLink, *number),
            object->GetId());
}

// These two answer the object when it is new.
cVRFSObjPtr *cResultBuilder::PutFolder(const sCatalogRecord &record, uint16_t flags)
{
    const cVRFSObjPtr *known = store_.FindObject(record.id);
    if (!HasRecord(known))
        return store_.PutFolder(record.id, EntryOf(record));
    // Of two live records of a folder the older one holds.
    if (flags == 0 && known->IsFolder() && known->GetModifyTime() > record.modified)
        store_.PutFolder(record.id, EntryOf(record));
    return nullptr;
}

cVRFSObjPtr *cResultBuilder::PutFile(const sCatalogRecord &record, uint16_t flags, eTakenId takenId)
{
    const uint64_t id = FindIdFor(record, takenId);
    if (id == kNoObject)
        return nullptr;
    const cExtentMap runs = mapFork_(record.id, eFork::Data, record.data, OwnerOf(id, record));
    if (space_)
        space_->MarkUsed(runs.GetExtents());
    const bool isOverwritten = flags != 0 && occupied_->HasAnyOf(runs);
    cVRFSObjPtr *file = PutContent(id, record, runs, isOverwritten);
    if (file && isOverwritten)
        file->flags |= vrfs_flag::kOverwritten;
    return file;
}

// kNoObject for a file that is not to be put.
uint64_t cResultBuilder::FindIdFor(const sCatalogRecord &file, eTakenId takenId)
{
    constexpr uint64_t kMostVersions = 256;
    for (uint64_t id = file.id; id < kMostVersions * kNextVersion; id += kNextVersion) {
        const cVRFSObjPtr *known = store_.FindObject(id);
        if (!known)
            return id;
        if (takenId == eTakenId::Drop || IsCopyOf(*known, file, blocks_.Map(file.data)))
            return kNoObject;
    }
    return store_.NewObjectId();
}

cVRFSObjPtr *cResultBuilder::PutContent(uint64_t id, const sCatalogRecord &file, const cExtentMap &runs,
                                        bool isOverwritten)
{
    const sVRFSEntry entry = EntryOf(file);
    const uint64_t size = file.data.size;
    if (file.kind == eCatalogKind::SymbolicLink) {
        const auto target = source_ && !isOverwritten ? ReadLinkTarget(source_, runs, size) : std::nullopt;
        return target ? store_.PutSymbolicLink(id, entry, *target, eFsTarget::Unknown)
                      : store_.PutUndecodableFile(id, entry, size);
    }
    if (size == 0 && !file.isCompressed)
        return store_.PutDataFile(id, entry, {});
    // A compressed file learns its size from its attribute.
    if (runs.GetExtents().empty())
        return store_.PutUndecodableFile(id, entry, size);
    cVRFSObjPtr *object = store_.PutFile(id, entry, runs);
    if (object)
        store_.SetSize(*object, size);
    return object;
}

// --- Streams

void cResultBuilder::OfferAttribute(const sAttributeRecord &attribute, eStanding standing)
{
    attributes_.emplace(attribute.file, sOffered{&attribute, standing});
}

void cResultBuilder::CompleteDeletedObjects()
{
    for (const auto &[file, offered] : attributes_) {
        const cVRFSObjPtr *object = store_.FindObject(file);
        if (object && (object->flags & vrfs_flag::kDeleted) != 0)
            PutAttribute(file, *offered.attribute);
    }
}

void cResultBuilder::PutStreams(uint64_t id, const sCatalogRecord &record, uint16_t flags)
{
    const eOwner owner = OwnerOf(id, record);
    const auto belongs = [&](eStanding standing) {
        return standing == eStanding::InTree ? owner == eOwner::Present
                                             : standing == eStanding::Unknown || flags != 0;
    };
    std::vector<const sAttributeRecord *> attributes;
    for (auto [offered, end] = attributes_.equal_range(record.id); offered != end; ++offered) {
        if (belongs(offered->second.standing))
            attributes.push_back(offered->second.attribute);
    }

    // The flags alone are not worth a "._" file.
    if (record.finderInfo.Size() > 2 || record.resource.size != 0 || !attributes.empty())
        store_.PutExtAttrData(id, kFinderInfoName, record.finderInfo);
    if (record.resource.size != 0)
        PutForkAsStream(id, kResourceForkName, mapFork_(record.id, eFork::Resource, record.resource, owner),
                        record.resource.size);
    for (const sAttributeRecord *attribute : attributes)
        PutAttribute(id, *attribute);
}

void cResultBuilder::PutAttribute(uint64_t id, const sAttributeRecord &attribute)
{
    const _guardchar<char16_t> wideName = DecodeUtf16BeName(attribute.name);
    const _guardchar<char> name = WideToUtf8Text(wideName);
    cVRFSObjPtr *object = store_.FindObject(id);
    if (!object || store_.FindExtAttr(id, name))
        return;
    if (attribute.isInFork) {
        PutForkAsStream(id, name, blocks_.Map(sHfsFork::Read(attribute.value)), attribute.GetSize());
        return;
    }
    store_.PutExtAttrData(id, name, attribute.value);
    if (wideName == kDecmpfsStream && object->GetTransform().id == eVRFSTransform::Undecodable &&
        object->GetSize() == 0)
        store_.SetSize(*object, DecmpfsFileSize(attribute.value).value_or(0));
}

// Runs alone cannot say that some of them are lost; an object that holds the stream can.
void cResultBuilder::PutForkAsStream(uint64_t id, std::string_view name, const cExtentMap &runs,
                                     uint64_t size)
{
    if (space_)
        space_->MarkUsed(runs.GetExtents());
    if (runs.CountMapped() == size) {
        store_.PutExtAttrRuns(id, name, runs);
        return;
    }
    const uint64_t holder = store_.NewObjectId();
    if (cVRFSObjPtr *file = store_.PutFile(holder, {}, runs))
        store_.SetSize(*file, size);
    else
        store_.PutUndecodableFile(holder, {}, size);
    store_.PutExtAttrObject(id, name, holder);
}

// --- Hard links

void cResultBuilder::PutHardLinks()
{
    for (const sLink &link : std::exchange(links_, {})) {
        uint64_t target = FindLinkTarget(link.kind, link.number);
        // A saved scan does not tell the two kinds apart.
        if (target == kNoObject)
            target = FindLinkTarget(eCatalogKind::FolderLink, link.number);
        const cVRFSObjPtr *known = store_.FindObject(link.id);
        if (known && known->parent == link.entry.parent && known->GetName() == link.entry.name.Bytes())
            continue;
        const uint64_t id = known ? store_.NewObjectId() : link.id;
        if (target == kNoObject)
            store_.PutUndecodableFile(id, link.entry, 0);
        else if (store_.PutHardLink(id, {link.entry.parent, link.entry.name}, target))
            store_.AddFlags(target, vrfs_flag::kHardLinked);
    }
}

// Anybody may call a file "iNode1": it counts in a hidden folder, and in one whose record is lost.
uint64_t cResultBuilder::FindLinkTarget(eCatalogKind kind, uint32_t number) const
{
    const auto [first, end] = linkTargets_.equal_range({kind, number});
    for (auto target = first; target != end; ++target) {
        const uint64_t folder = store_.FindObject(target->second)->parent;
        if (linkFolders_.contains(folder) || !HasRecord(store_.FindObject(folder)))
            return target->second;
    }
    return kNoObject;
}

} // namespace tessaro::hfs_scan
