/*
 * Shows the objects of a scan's store as a file system that can be listed and read. A listing goes
 * from EnumerateFolder to GetObjectById, which makes a cFSObject of a stored object and follows
 * further names to their file. Reading ends in OpenStoredObject, which chooses a handle by the
 * transform and by whether the data lies in memory or in runs on the volume. Deduplicated files of
 * which only a descriptor is kept go through chunkStores_, which browses the same result as a
 * cChunkStoreView.
 */
#include "scan/store/virtual_rfs.h"

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "fs/dedup/deduplication.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kLongestLinkTarget = 65536;
constexpr size_t kObjectsPerReport = 4096;

// Used in both directions, by AttributesOf and FlagsFromAttributes, so one new line serves both. A
// flag without a line, such as kDeleted, does not show in the attributes; GetObjectFlags tells it.
constexpr struct {
    uint16_t flag;
    uint32_t attribute;
} kAttributes[] = {
    {vrfs_flag::kHidden, fs_attribute::kHidden},
    {vrfs_flag::kSystem, fs_attribute::kSystem},
    {vrfs_flag::kEncrypted, fs_attribute::kEncrypted},
    {vrfs_flag::kOwnerReads, fs_attribute::kOwnerReads},
    {vrfs_flag::kOwnerWrites, fs_attribute::kOwnerWrites},
    {vrfs_flag::kOwnerExecutes, fs_attribute::kOwnerExecutes},
    {vrfs_flag::kPlaceholder, fs_attribute::kPlaceholder},
    {vrfs_flag::kPlaceholderWithData, fs_attribute::kPlaceholderWithData},
    {vrfs_flag::kHardLinked, fs_attribute::kHardLinked},
};

uint32_t AttributesOf(const cVRFSObjPtr &object)
{
    uint32_t attributes = object.GetKind().times == 0 ? fs_attribute::kRecovered : 0;
    for (const auto &[flag, attribute] : kAttributes) {
        if ((object.flags & flag) != 0)
            attributes |= attribute;
    }
    return attributes;
}

eFsTarget LinkTypeOf(const cVRFSObjPtr &link)
{
    // The higher bytes of the parameter do not count: 0x0302 gives 2, a file.
    const uint64_t type = link.GetTransform().parameter & 0xFF;
    return type == 1 ? eFsTarget::Folder : type == 2 ? eFsTarget::File : eFsTarget::Unknown;
}

// A result as the search for chunk stores is to see it. A scan also finds the former generations of a
// container, and the first of each number counts: so nothing deleted is listed, and the newest file comes
// first.
class cChunkStoreView : public cVirtualRFS {
public:
    explicit cChunkStoreView(const cVirtualRFS &result) : cVirtualRFS(result)
    {
        // Windows keeps its chunk store under System Volume Information, a hidden system folder
        // that the base listing would otherwise leave out.
        showsHidden = showsSystem = true;
    }

    // A copy has to stay a view. A plain cVirtualRFS would list deleted files again and could lead
    // back into the search.
    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override
    {
        std::vector<cFSObject> entries;
        // The order is known only when all entries are there, so the callback has to wait. This
        // inner one never stops the base, so `ended` says whether the folder was complete, damaged
        // or no folder at all.
        const eListing ended = cVirtualRFS::EnumerateFolder(folder, [&](const cFSObject &entry) {
            if ((GetObjectFlags(entry) & (vrfs_flag::kDeleted | vrfs_flag::kOverwritten)) == 0)
                entries.push_back(entry);
            return true;
        });
        // Times 300, 500 and 300 come out as 500, 300, 300, and the two equal ones keep the order
        // of the store. The dot entries are sorted along with the rest, so they need not come
        // first.
        std::ranges::stable_sort(entries, std::greater(), &cFSObject::modified);
        return std::ranges::all_of(entries, std::cref(callback)) ? ended : eListing::Stopped;
    }

    // A container that claims to be deduplicated itself must not lead back into the search.
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override
    {
        // Any transform is refused, not just deduplication, so OpenStoredObject cannot reach
        // OpenByDedupDescriptor from here.
        const cVRFSObjPtr *file = GetStore().FindObject(object.id);
        return file && file->GetTransform().id == eVRFSTransform::None ? OpenStoredObject(object.id)
                                                                       : nullptr;
    }
};

} // namespace

uint16_t FlagsFromAttributes(uint32_t attributes)
{
    // Attributes without a line in the table are dropped, kRecovered among them: AttributesOf
    // derives that one from the kind of the object.
    uint16_t flags = 0;
    for (const auto &[flag, attribute] : kAttributes) {
        if ((attributes & attribute) != 0)
            flags |= flag;
    }
    return flags;
}

cVirtualRFS::cVirtualRFS(eFsType scannedType, uint64_t rootId)
    : store_(std::make_shared<cVFSRSharedMemoryStorageV4>()),
      chunkStores_(std::make_shared<cMSDeduplication>()), scannedType_(scannedType)
{
    store_->ResetWithRoot(rootId);
}

std::vector<uint8_t> cVirtualRFS::GetIdentity() const
{
    // Two results over the same store count as the same one. The address says so only while the
    // store lives, as a later one may get it again.
    return MakeIdentity({reinterpret_cast<uintptr_t>(store_.get())});
}

// --- Objects

std::optional<cFSObject> cVirtualRFS::GetObjectById(uint64_t id)
{
    // A further name is listed as the file itself, under that name.
    const cVRFSObjPtr *entry = store_->FindObject(id);
    // From here `entry` is the name that was asked for and `object` the file behind it. If 70 is a
    // further name of 50, the result has the id, size and times of 50 but the parent and name of
    // 70. Only one step is followed: a link to a link gives nothing, so a ring of links cannot
    // trap the call.
    const bool isHardLink = entry && entry->IsHardLink();
    const cVRFSObjPtr *object = isHardLink ? store_->FindObject(entry->GetHardLinkTarget()) : entry;
    if (!object || object->IsHardLink() || object->GetId() == kVolumeKeysId)
        return std::nullopt;

    cFSObject listed;
    listed.kind = object->IsFolder() ? eFsObject::Folder : eFsObject::File;
    listed.id = object->GetId();
    listed.parentId = entry->parent;
    listed.size = object->GetSize();
    // A further name without text borrows the file's. If that is empty too, the number in the
    // invented name is the id asked for, so two nameless entries of one file stay distinct.
    listed.name = GetName(entry->GetName().empty() ? *object : *entry, id);
    listed.modified = ToUtc(object->GetModifyTime());
    listed.accessed = ToUtc(object->GetAccessTime());
    listed.created = ToUtc(object->GetCreateTime());
    listed.attributes = AttributesOf(*object) | (isHardLink ? fs_attribute::kHardLinked : 0);
    listed.fileSystem = this;
    // The copy does not open a file of size 0, so an undecodable one would pass for empty.
    if (object->GetTransform().id == eVRFSTransform::Undecodable && listed.size == 0)
        listed.kind = eFsObject::Bad;
    if (object->GetTransform().id == eVRFSTransform::SymbolicLink) {
        listed.kind = eFsObject::Link;
        listed.target = LinkTypeOf(*object);
        // A target that does not open or cannot be read leaves linkTarget empty, and the object is
        // still listed as a link.
        if (const auto handle = OpenStoredObject(listed.id)) {
            const auto target = handle->ReadAll(kLongestLinkTarget);
            listed.linkTarget =
                MultiByteToWideText(cByteView(target.value_or(std::vector<uint8_t>())).Text(), codePage_);
        }
    }
    return listed;
}

_guardchar<char16_t> cVirtualRFS::GetName(const cVRFSObjPtr &object, uint64_t id) const
{
    const std::string_view name = object.GetName();
    // An object without a name needs one to be listed: file 26 becomes file#0000001A.
    if (name.empty())
        return FormatWideText(object.IsFolder() ? u"$Folder%08llX" : u"file#%08llX", id);
    return (object.flags & vrfs_flag::kCodePageName) != 0 ? MultiByteToWideText(name, codePage_)
                                                          : Utf8ToWideText(name);
}

uint32_t cVirtualRFS::ToUtc(uint32_t time) const { return keepsTimes ? UnixTimeLocalToUtc(time) : time; }

eListing cVirtualRFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    const cVRFSObjPtr *stored = store_->FindObject(folder.id);
    if (!stored || !stored->IsFolder())
        return eListing::NotFolder;

    // The dot entries are filled by hand and carry no times or attributes. They also skip the test
    // against leftOut, so a hidden folder still lists itself.
    cFSObject dots;
    dots.kind = eFsObject::Folder;
    dots.fileSystem = this;
    dots.name = u".";
    dots.id = folder.id;
    dots.parentId = stored->parent;
    if (!callback(dots))
        return eListing::Stopped;
    const cVRFSObjPtr *parent = store_->FindObject(stored->parent);
    dots.name = u"..";
    dots.id = stored->parent;
    // Where the parent is not in the store, as can happen above the root, there is no grandparent
    // to name.
    dots.parentId = parent ? parent->parent : kNoObject;
    if (!callback(dots))
        return eListing::Stopped;

    const uint32_t leftOut =
        (showsHidden ? 0 : fs_attribute::kHidden) | (showsSystem ? 0 : fs_attribute::kSystem);
    // Ids that GetObjectById cannot resolve are passed over in silence. The attributes tested are
    // those of the file, so a further name is hidden when its file is.
    for (const uint64_t id : stored->GetChildren()) {
        const std::optional<cFSObject> child = GetObjectById(id);
        if (child && (child->attributes & leftOut) == 0 && !callback(*child))
            return eListing::Stopped;
    }
    // A volume whose key is not known must not pass for an empty one.
    const bool isLocked = scannedType_ == eFsType::Apfs && (stored->flags & vrfs_flag::kEncrypted) != 0;
    // Decided only after the children were handed out: the caller has everything that was found
    // and learns that it may not be all.
    return isLocked || stored->HasLostEntries() ? eListing::Damaged : eListing::Complete;
}

uint16_t cVirtualRFS::GetObjectFlags(const cFSObject &object) const
{
    // Listed entries carry the id of the file, so for a further name these are the flags of the
    // file and not those of the link.
    const cVRFSObjPtr *stored = store_->FindObject(object.id);
    return stored ? stored->flags : uint16_t{0};
}

int64_t cVirtualRFS::GetObjectDataStart(const cFSObject &object) const
{
    const cVRFSObjPtr *stored = store_->FindObject(object.id);
    if (!stored)
        return kSparse;
    if (static_cast<uint8_t>(stored->GetTransform().id) < cVTransformer::kFirstWithOwnStart)
        return stored->GetFirstRunStart();
    const cVTransformer *transformer = FindTransformer(*stored);
    return transformer ? transformer->GetDataStart(GetStoredData(*stored)) : kSparse;
}

// --- Data

const cVTransformer *cVirtualRFS::FindTransformer(const cVRFSObjPtr &file) const
{
    // The pointer returned belongs to the registry and is good only while the entry stays in it.
    // transformers_ has to point to a map, even if an empty one.
    for (const cVTransformers *registry : {transformers_.get(), &GetCommonTransformers()}) {
        if (const auto found = registry->find(file.GetTransform().id); found != registry->end())
            return found->second.get();
    }
    return nullptr;
}

sVRFSStoredData cVirtualRFS::GetStoredData(const cVRFSObjPtr &file) const
{
    const cVRFSObjPtr *keys = store_->FindObject(kVolumeKeysId);
    // The data and the keys are views, not copies, so the result must not outlive the bytes in the
    // store.
    return {.volume = Volume(),
            .runs = file.GetRunList(),
            .data = file.GetData(),
            .size = file.GetSize(),
            .parameter = file.GetTransform().parameter,
            .volumeKeys = keys ? keys->GetData() : cByteView()};
}

bool cVirtualRFS::CheckObject(uint64_t id)
{
    const cVRFSObjPtr *file = store_->FindObject(id);
    const cVTransformer *transformer = file ? FindTransformer(*file) : nullptr;
    // True means only that no transformer objected. An id that the store does not hold passes, and
    // so does a transform without a registered transformer.
    return !transformer || transformer->CheckData(GetStoredData(*file));
}

std::unique_ptr<cObjectHandle> cVirtualRFS::OpenObject(const cFSObject &object)
{
    return OpenStoredObject(object.id);
}

std::unique_ptr<cObjectHandle> cVirtualRFS::OpenStoredObject(uint64_t id) const
{
    constexpr uint16_t kPresence = vrfs_flag::kPlaceholder | vrfs_flag::kPlaceholderWithData;
    const cVRFSObjPtr *file = store_->FindObject(id);
    // The keys of the volume are no file for a user to open. A file marked kPlaceholder alone has
    // its content elsewhere, and its runs must not be read as if they were that content; with
    // kPlaceholderWithData set it goes on.
    if (!file || !file->IsFile() || id == kVolumeKeysId ||
        (file->flags & kPresence) == vrfs_flag::kPlaceholder)
        return nullptr;

    const sVRFSTransform transform = file->GetTransform();
    // The target of a symbolic link is stored as it is, so it is read below like plain data.
    if (transform.id != eVRFSTransform::None && transform.id != eVRFSTransform::SymbolicLink) {
        const cVTransformer *transformer = FindTransformer(*file);
        // A registered transformer comes before this even for deduplicated files. Only a
        // descriptor in memory needs the chunk search; a deduplicated file with runs goes on to
        // OpenTransformed.
        if (!transformer && transform.id == eVRFSTransform::WindowsDedup &&
            file->GetKind().data == eVRFSData::Memory)
            return OpenByDedupDescriptor(file->GetData());
        const sVRFSStoredData stored = GetStoredData(*file);
        return transformer ? transformer->Open(stored) : OpenTransformed(transform.id, stored);
    }
    if (file->GetKind().data == eVRFSData::Memory)
        return std::make_unique<cStoredObjectHandle>(file->GetData());
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), file->GetRunList(), file->GetSize());
}

// The chunks are looked for only now: that takes a read for each, and most files are never opened.
std::unique_ptr<cObjectHandle> cVirtualRFS::OpenByDedupDescriptor(cByteView descriptor) const
{
    // The view lasts only for this call; whatever needs it longer has to take a Clone.
    return chunkStores_->OpenDedupObject(cChunkStoreView(*this), Volume(),
                                         {{descriptor.begin(), descriptor.end()}});
}

std::unique_ptr<cObjectHandle> cVirtualRFS::OpenStream(const sVRFSExtAttr &stream) const
{
    switch (stream.kind) {
    case sVRFSExtAttr::eKind::Data:
        return std::make_unique<cStoredObjectHandle>(stream.value);
    case sVRFSExtAttr::eKind::Runs: {
        const cExtentMap runs = stream.GetRuns();
        // Such a stream has no size of its own, so the end of its runs serves as its length.
        return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), runs, runs.GetEnd());
    }
    case sVRFSExtAttr::eKind::Object:
        // The value begins with the id of the object that holds the content. Opening that object
        // does not look at its own streams, so this goes one step deep.
        return OpenStoredObject(stream.value.U64(0));
    }
    return nullptr;
}

std::unique_ptr<cObjectHandle> cVirtualRFS::OpenStream(const cFSObject &object, std::u16string_view name)
{
    for (const auto &[written, stream] : store_->GetExtAttrs(object.id)) {
        // Names are compared exactly, upper and lower case apart. The first match decides: if it
        // does not open, the answer is null.
        if (Utf8ToWideText(written) == name)
            return OpenStream(stream);
    }
    return nullptr;
}

std::vector<sFsStream> cVirtualRFS::GetStreams(const cFSObject &object)
{
    std::vector<sFsStream> streams;
    for (const auto &[name, stream] : store_->GetExtAttrs(object.id)) {
        // One whose holder does not open is listed all the same, so that its loss is noticed.
        const bool hasHolder =
            stream.kind == sVRFSExtAttr::eKind::Object && stream.value.U64(0) != kVolumeKeysId;
        // A holder tells its size without being opened. Other streams are opened for theirs and
        // left out when that fails, as is one whose holder is missing from the store.
        if (const cVRFSObjPtr *holder = hasHolder ? store_->FindObject(stream.value.U64(0)) : nullptr)
            streams.push_back({Utf8ToWideText(name), holder->GetSize()});
        else if (const auto handle = OpenStream(stream))
            streams.push_back({Utf8ToWideText(name), handle->GetSize()});
    }
    return streams;
}

std::optional<sFreeSpaceHolder> cVirtualRFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                                 const sFreeSpaceOptions & /*options*/)
{
    sFreeSpaceHolder space;
    if (!space.used.Create(GetPartitionSectors(), false))
        return std::nullopt;
    const std::vector<const cVRFSObjPtr *> objects = store_->GetObjects();
    for (size_t i = 0; i < objects.size(); ++i) {
        const double percent = static_cast<double>(i) * 100 / static_cast<double>(objects.size());
        // For 8192 objects this reports 0 and then 50 percent. A caller that stops gets nothing,
        // since in a half-filled map used space would pass for free.
        if (progress && i % kObjectsPerReport == 0 && !progress->ReportPercent(percent))
            return std::nullopt;
        const cVRFSObjPtr &object = *objects[i];
        // No flag is looked at, so the space of deleted objects counts as used too. Free is only
        // what no object of the store claims.
        space.MarkUsed(object.GetRunList().GetExtents());
        // What was deduplicated lies elsewhere on the volume, and only its handle knows where.
        if (object.GetKind().data == eVRFSData::Memory && object.GetKind().isTransformed) {
            // When the handle does not open, the place of that data is unknown and stays unmarked.
            if (const auto handle = OpenStoredObject(object.GetId()))
                space.MarkUsed(handle->GetExtents());
        }
    }
    return space;
}

} // namespace tessaro
