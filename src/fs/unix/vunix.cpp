#include "fs/unix/vunix.h"

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/unix_mode.h"
#include "fs/unix/block_map.h"

namespace tessaro {

void cVUnixFS::SetFormat(sUnixFormat format)
{
    format_ = format;
    format_.deviceBytes = static_cast<uint64_t>(Volume()->GetByteSize());
}

bool cVUnixFS::NamePartition(cByteView field)
{
    const std::string_view name = field.Text().substr(0, field.Text().find('\0'));
    LabelPartition(GetRecord(), Utf8ToWideText(name));
    return !name.empty();
}

cReadVolume cVUnixFS::MetadataReader() const
{
    return [this](uint64_t offset, std::span<uint8_t> buffer) { return ReadWholeMetadata(offset, buffer); };
}

// --- Data

std::optional<cExtentMap> cVUnixFS::MapData(const sInodeInfo &inode) const
{
    auto map =
        inode.data == eInodeData::BlockMap ? MapBlockMap(inode, format_, MetadataReader()) : std::nullopt;
    return map ? std::optional(std::move(map->runs)) : std::nullopt;
}

std::unique_ptr<cObjectHandle> cVUnixFS::OpenInodeHandle(uint64_t number) const
{
    const std::optional<sInodeInfo> inode = ReadInodeCore(number);
    if (!inode || (inode->type != eInodeType::File && inode->type != eInodeType::Folder))
        return nullptr;
    std::optional<cExtentMap> runs = inode->size == 0 ? cExtentMap() : MapData(*inode);
    if (!runs || (inode->size != 0 && runs->GetExtents().empty()))
        return nullptr;
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(*runs), inode->size);
}

std::string cVUnixFS::ReadLinkTarget(const sInodeInfo &link) const
{
    if (link.data == eInodeData::LinkTarget)
        return std::string(link.GetLinkTarget());
    const std::optional<cExtentMap> runs = link.size <= format_.unitSize ? MapData(link) : std::nullopt;
    if (!runs || runs->MapOffset(0) == kSparse)
        return {};
    std::vector<uint8_t> target(link.size);
    const bool wasRead = ReadWholeMetadata(static_cast<uint64_t>(runs->MapOffset(0)), target);
    return wasRead ? std::string(target.begin(), target.end()) : std::string();
}

// --- Objects

std::optional<cFSObject> cVUnixFS::MakeObject(uint64_t number)
{
    const sInodeInfo inode = ReadInodeCore(number).value_or(sInodeInfo());
    const uint32_t mode = static_cast<uint32_t>(inode.type) << 12 | uint32_t{inode.permissions} << 6;
    const std::optional<eFsObject> kind = KindOfUnixMode(mode);
    if (!kind)
        return std::nullopt;
    cFSObject object = MakeFsObject(*this, *kind, number, kRootInode);
    if (kind == eFsObject::Bad)
        return object;
    object.size = inode.size;
    object.modified = TimeFromUnix(inode.modified);
    object.created = TimeFromUnix(inode.changed);
    object.accessed = TimeFromUnix(inode.accessed);
    object.attributes = AttributesOfUnixMode(mode, inode.linkCount);
    if (kind == eFsObject::Link)
        object.linkTarget = MultiByteToWideText(ReadLinkTarget(inode), codePage_);
    return object;
}

std::optional<cFSObject> cVUnixFS::GetObjectById(uint64_t id)
{
    std::optional<cFSObject> object = MakeObject(id);
    if (!object || object->kind == eFsObject::Bad)
        return std::nullopt;
    if (object->kind == eFsObject::File)
        object->name = FormatWideText(u"file%lld", id);
    if (object->IsFolder() && id != kRootInode)
        PlaceFolder(*this, *object);
    return object;
}

bool cVUnixFS::DeliverEntry(const cFSObject &folder, const sDirEntry &entry, const cFolderCallback &callback)
{
    std::optional<cFSObject> object =
        entry.inode != 0 && !entry.name.empty() ? MakeObject(entry.inode) : std::nullopt;
    if (!object)
        return true;
    object->parentId = entry.name == "." ? folder.parentId : folder.id;
    object->name = MultiByteToWideText(entry.name, codePage_);
    return callback(*object);
}

std::optional<sFolderWalk> cVUnixFS::WalkFolder(const cFSObject &folder, const cOnDirEntry &onEntry) const
{
    const std::optional<sInodeInfo> inode = ReadInodeCore(folder.id);
    if (inode && inode->type != eInodeType::Folder)
        return std::nullopt;
    const std::optional<cExtentMap> runs = inode && inode->size > 0 ? MapData(*inode) : std::nullopt;
    return runs ? WalkDirEntries(*runs, format_, MetadataReader(), onEntry) : sFolderWalk{.damage = 0};
}

eListing cVUnixFS::ListingOf(const std::optional<sFolderWalk> &walk)
{
    if (!walk)
        return eListing::NotFolder;
    return walk->isStopped ? eListing::Stopped : walk->damage ? eListing::Damaged : eListing::Complete;
}

} // namespace tessaro
