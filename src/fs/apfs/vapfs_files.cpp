#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "fs/apfs/vapfs.h"
#include "fs/core/reading/apple_streams.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>

namespace tessaro {

using namespace apfs;

namespace {

constexpr int64_t kMagicOffset = 32;

uint64_t VolumeFolderOf(uint64_t id) { return id >> 48; }

std::optional<sInode> ReadInode(cFileTree &tree, uint64_t number)
{
    std::optional<sInode> inode;
    tree.WalkObjectRecords(MakeKey(number, eRecord::Inode), [&inode](const sRecord &record, uint64_t) {
        inode = sInode::From(record);
        return false;
    });
    return inode;
}

} // namespace

cFileTree cVAPFS::EnsureVolumeIndex(uint64_t volumeFolder)
{
    const sVolEntry &entry = GetVolumes()[volumeFolder - 1];
    sVolumeIndex &index = volumes_->indexes[volumeFolder - 1];
    std::call_once(index.hasLeaves, [&] {
        sVolumeIndex &volume = entry.parent ? volumes_->indexes[*entry.parent] : index;
        std::call_once(volume.hasObjects,
                       [&] { volume.objects = cObjectMap::ReadObjectMap(Blocks(), entry.objectMapTree); });
        index.leaves = BuildLeafIndex(Blocks(), volume.objects, entry.rootTreeId, entry.xid);
    });
    return {index.leaves, Blocks(), lastLeaf_};
}

// --- Objects

cFSObject cVAPFS::MakeFolder(uint64_t id, uint64_t parentId, std::u16string_view name)
{
    return MakeFsObject(*this, eFsObject::Folder, id, parentId, name);
}

// The number names a volume that has no name.
cFSObject cVAPFS::MakeVolumeFolder(uint64_t id, uint64_t shownNumber)
{
    const sVolEntry &entry = GetVolumes()[id - 1];
    cFSObject folder = MakeFolder(id, entry.parent ? kSnapshotsFolderId : GetRootId(),
                                  entry.name.empty() ? FormatWideText(u"[vol%02d]", shownNumber)
                                                     : MultiByteToWideText(entry.name, codePage_));
    folder.attributes = entry.isLocked ? fs_attribute::kLockedVolume : 0;
    return folder;
}

std::optional<cFSObject> cVAPFS::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeFolder(id, id, u"$");
    if (id == kSnapshotsFolderId) {
        cFSObject folder = MakeFolder(id, GetRootId(), kSnapshotsFolderName);
        if (std::ranges::all_of(GetVolumes(), &sVolEntry::isLocked))
            folder.attributes = fs_attribute::kLockedVolume;
        return folder;
    }
    if (IsVolumeFolder(id))
        return MakeVolumeFolder(id, id - 1);
    const std::optional<cFSObject> object =
        IsVolumeFolder(VolumeFolderOf(id)) ? LoadObject(VolumeFolderOf(id), id & kNumberMask) : std::nullopt;
    return object && object->kind != eFsObject::Bad ? object : std::nullopt;
}

std::optional<cFSObject> cVAPFS::LoadObject(uint64_t volumeFolder, uint64_t number)
{
    cFileTree tree = EnsureVolumeIndex(volumeFolder);
    const std::optional<sInode> inode = ReadInode(tree, number);
    const std::optional<eFsObject> kind = inode ? KindOfUnixMode(inode->mode) : eFsObject::Bad;
    if (!kind)
        return std::nullopt;
    if (kind == eFsObject::Bad)
        return MakeFsObject(*this, eFsObject::Bad, volumeFolder << 48 | number, volumeFolder);

    cFSObject object =
        MakeFolder(MakeObjectId(volumeFolder, number), MakeObjectId(volumeFolder, inode->parent),
                   MultiByteToWideText(inode->name, codePage_));
    object.modified = inode->modified;
    object.created = inode->created;
    object.accessed = inode->accessed;
    object.attributes = AttributesOfUnixMode(inode->mode, inode->links);
    if (inode->IsLink()) {
        object.kind = eFsObject::Link;
        object.linkTarget = MultiByteToWideText(ReadLinkTarget(volumeFolder, number), codePage_);
    } else if (inode->IsFile()) {
        const std::optional<uint64_t> trueSize =
            inode->isCompressed ? ReadCompressedSize(OpenStream(object, kDecmpfsStream).get()) : std::nullopt;
        object.kind = eFsObject::File;
        object.size = trueSize.value_or(inode->size);
        object.attributes |= trueSize || inode->HasOnlyCompressedData() ? fs_attribute::kCompressed : 0;
    }
    return object;
}

// A target of some thousand characters has a data stream, as any long attribute.
std::string cVAPFS::ReadLinkTarget(uint64_t volumeFolder, uint64_t number)
{
    constexpr uint64_t kLongestTarget = 4096;
    std::vector<sAttribute> attributes = EnsureVolumeIndex(volumeFolder).ReadAttributes(number);
    for (sAttribute &attribute : attributes) {
        const auto stream = attribute.dataStream && attribute.size <= kLongestTarget
                                ? OpenDataStream(volumeFolder, *attribute.dataStream, attribute.size)
                                : nullptr;
        if (stream)
            attribute.data = stream->ReadAll(kLongestTarget).value_or(std::vector<uint8_t>());
    }
    return std::string(FindLinkTarget(attributes));
}

int64_t cVAPFS::GetObjectRecordOffset(const cFSObject &object)
{
    if (object.id == GetRootId())
        return kMagicOffset;
    if (IsVolumeFolder(object.id))
        return static_cast<int64_t>(GetVolumes()[object.id - 1].position) + kMagicOffset;
    if (!IsVolumeFolder(VolumeFolderOf(object.id)))
        return -1;

    int64_t offset = -1;
    EnsureVolumeIndex(VolumeFolderOf(object.id))
        .WalkObjectRecords(MakeKey(object.id & kNumberMask, eRecord::Inode),
                           [&](const sRecord &record, uint64_t block) {
                               offset = static_cast<int64_t>(*layout_.PositionOf(block) + record.valueOffset);
                               return false;
                           });
    return offset;
}

// --- Folders

eListing cVAPFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    if (folder.id == GetRootId() || folder.id == kSnapshotsFolderId)
        return EnumerateVolumes(folder.id, callback);
    if (IsVolumeFolder(folder.id))
        return EnumerateEntries(folder, folder.id, kRootFolder, callback);
    if (IsVolumeFolder(VolumeFolderOf(folder.id)))
        return EnumerateEntries(folder, VolumeFolderOf(folder.id), folder.id & kNumberMask, callback);
    return eListing::NotFolder;
}

eListing cVAPFS::EnumerateVolumes(uint64_t folder, const cFolderCallback &callback)
{
    std::vector<cFSObject> entries{MakeFolder(folder, folder, u"."), MakeFolder(GetRootId(), folder, u"..")};
    for (uint64_t id = 1; IsVolumeFolder(id); ++id) {
        if (cFSObject volume = MakeVolumeFolder(id, id); volume.parentId == folder)
            entries.push_back(std::move(volume));
    }
    if (folder == GetRootId() &&
        std::ranges::any_of(GetVolumes(), [](const sVolEntry &entry) { return entry.parent.has_value(); }))
        entries.push_back(*GetObjectById(kSnapshotsFolderId));
    if (!std::ranges::all_of(entries, std::ref(callback)))
        return eListing::Stopped;
    if (folder != GetRootId() || !HasLostVolumes())
        return eListing::Complete;
    ReportDamagedFolder(*GetObjectById(folder), -1);
    return eListing::Damaged;
}

eListing cVAPFS::EnumerateEntries(const cFSObject &folder, uint64_t volumeFolder, uint64_t number,
                                  const cFolderCallback &callback)
{
    cFileTree tree = EnsureVolumeIndex(volumeFolder);
    const std::optional<sInode> inode = ReadInode(tree, number);
    if (inode) {
        const uint64_t parent = MakeObjectId(volumeFolder, inode->parent);
        if (!callback(MakeFolder(folder.id, parent, u".")) ||
            !callback(MakeFolder(parent, number == kRootFolder ? GetRootId() : volumeFolder, u"..")))
            return eListing::Stopped;
    }

    bool isStopped = false;
    int64_t damageAt = -1;
    const bool isWhole = tree.WalkObjectRecords(
        MakeKey(number, eRecord::DirEntry), [&](const sRecord &record, uint64_t block) {
            const std::optional<sDirEntry> entry = sDirEntry::From(record);
            if (!entry) {
                damageAt = static_cast<int64_t>(*layout_.PositionOf(block) + record.valueOffset);
                return true;
            }
            std::optional<cFSObject> child = LoadObject(volumeFolder, entry->number);
            if (!child)
                return true;
            child->parentId = folder.id;
            child->name = MultiByteToWideText(entry->name, codePage_);
            isStopped = !callback(*child);
            return !isStopped;
        });
    if (isStopped)
        return eListing::Stopped;
    if (inode && isWhole && damageAt < 0)
        return eListing::Complete;
    ReportDamagedFolder(folder, damageAt);
    return eListing::Damaged;
}

// --- Data

std::unique_ptr<cObjectHandle> cVAPFS::OpenDataStream(uint64_t volumeFolder, uint64_t number, uint64_t size)
{
    if (size == 0)
        return std::make_unique<cStoredObjectHandle>();
    sDataStream stream = EnsureVolumeIndex(volumeFolder).ReadDataStream(number, size, layout_);
    if (stream.IsEncrypted() || stream.runs.GetExtents().empty())
        return nullptr;
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(stream.runs), size);
}

std::unique_ptr<cObjectHandle> cVAPFS::OpenObject(const cFSObject &object)
{
    const uint64_t volumeFolder = VolumeFolderOf(object.id);
    if (object.kind != eFsObject::File || (object.attributes & fs_attribute::kCompressed) != 0 ||
        !IsVolumeFolder(volumeFolder))
        return nullptr;
    cFileTree tree = EnsureVolumeIndex(volumeFolder);
    const std::optional<sInode> inode = ReadInode(tree, object.id & kNumberMask);
    return inode ? OpenDataStream(volumeFolder, inode->dataStream, inode->size) : nullptr;
}

std::vector<sAttribute> cVAPFS::ReadStreams(uint64_t id)
{
    if (!IsVolumeFolder(VolumeFolderOf(id)))
        return {};
    std::vector<sAttribute> attributes =
        EnsureVolumeIndex(VolumeFolderOf(id)).ReadAttributes(id & kNumberMask);
    std::erase_if(attributes, [](const sAttribute &attribute) { return attribute.isInternal; });
    return attributes;
}

std::vector<sFsStream> cVAPFS::GetStreams(const cFSObject &object)
{
    std::vector<sFsStream> streams;
    for (const sAttribute &attribute : ReadStreams(object.id))
        streams.push_back({MultiByteToWideText(attribute.name, codePage_), attribute.size});
    return streams;
}

std::unique_ptr<cObjectHandle> cVAPFS::OpenStream(const cFSObject &object, std::u16string_view name)
{
    for (sAttribute &attribute : ReadStreams(object.id)) {
        if (MultiByteToWideText(attribute.name, codePage_) != name)
            continue;
        if (attribute.dataStream)
            return OpenDataStream(VolumeFolderOf(object.id), *attribute.dataStream, attribute.size);
        return std::make_unique<cStoredObjectHandle>(std::move(attribute.data));
    }
    return nullptr;
}

} // namespace tessaro
