/*
 * Mounts a JFS or JFS2 volume and serves its folders and files from their inodes. Mounting parses
 * the superblock into superblock_ and then maps the aggregate's inodes into aggregateMap_, where
 * the search for a fileset starts. An id goes through FindInode to a byte of the volume, through
 * ReadInode to a checked inode, and from there to Trees() for a file's runs or a folder's entries.
 * filesetMap_ holds one fileset's map at a time, so a lookup in another fileset replaces it.
 */
#include "fs/jfs/vjfs.h"

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/unix_mode.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

using jfs::sInode;

// An inode map has a page for each group of this many inodes, behind one page of its own.
constexpr uint32_t kInodesPerGroup = 4096;

uint32_t FilesetOf(uint64_t id) { return static_cast<uint32_t>(id >> 32); }
uint32_t NumberOf(uint64_t id) { return static_cast<uint32_t>(id); }
uint32_t TimeOf(uint64_t seconds) { return TimeFromUnix(static_cast<int64_t>(seconds)); }

// Zeros when it cannot be read.
std::array<uint8_t, kBlockSize> ReadSuperblock(cBaseIO &volume)
{
    std::array<uint8_t, kBlockSize> sector;
    if (volume.ReadBlocksAt(jfs::kSuperblockSector, sector.data(), 1) != 1)
        sector = {};
    return sector;
}

} // namespace

// --- The volume

bool cVJFS::Probe(cBaseIO &volume, const sPartRecord &)
{
    return jfs::ParseLinuxSuperblock(ReadSuperblock(volume)).has_value();
}

bool cVJFS::MountVolume()
{
    const auto sector = ReadSuperblock(*Metadata());
    if (!MountAggregate(jfs::ParseLinuxSuperblock(sector)))
        return false;
    LabelPartition(GetRecord(), MultiByteToWideText(cByteView(sector).Sub(152, 16).Text(), kUtf8CodePage));
    return true;
}

// Inode 1 of the aggregate is the map of the aggregate's inodes.
bool cVJFS::MountAggregate(const std::optional<jfs::sSuperblock> &superblock)
{
    if (!superblock)
        return false;
    // The superblock must be in place before the next lines: ReadInodeAt takes the layout from it,
    // and Trees() the block size as well. When the map cannot be had, the mount fails and
    // aggregateMap_ is left empty.
    superblock_ = *superblock;
    const auto place = static_cast<int64_t>(superblock_.inodeTableSector * kBlockSize + jfs::kInodeSize);
    const std::optional<cExtentMap> map = AttachToInode(ReadInodeAt(place));
    aggregateMap_ = map.value_or(cExtentMap());
    return map.has_value();
}

std::vector<uint8_t> cVJFS::GetIdentity() const { return IdentityByPlace(*this); }

uint32_t cVJFS::GetCreationTime()
{
    const std::optional<sInode> fileset = ReadInodeAt(FindInode(aggregateMap_, jfs::kFirstFileset));
    return fileset ? TimeOf(fileset->changed) : kNoTime;
}

// --- Inodes

jfs::sTrees cVJFS::Trees() const { return {*Metadata(), 0, GetBlockSize(), *superblock_.layout, codePage_}; }

int64_t cVJFS::FindInode(const cExtentMap &inodeMap, uint32_t number) const
{
    std::array<uint8_t, 8> descriptor;
    // The map's first page is skipped, hence the + 1. In a group's page the extent descriptors
    // begin at byte 3072, eight bytes for each 32 inodes. Inode 5000 has index 904 in group 1, so
    // its descriptor is number 28, at 8192 + 3072 + 224 = 11488.
    const uint64_t at = uint64_t{4096} * (number / kInodesPerGroup + 1) + 3072 +
                        descriptor.size() * (number % kInodesPerGroup / jfs::kInodesPerExtent);
    // An offset at or past the end of the map counts as a hole, so a number too large for the map
    // gives -1.
    const int64_t place = at < inodeMap.GetEnd() ? inodeMap.MapOffset(at) : kSparse;
    if (place == kSparse || !ReadMetadata(static_cast<uint64_t>(place), descriptor))
        return -1;
    const uint64_t extent = superblock_.layout->GetBlocks(descriptor).address * GetBlockSize();
    // An extent address of 0 counts as none. Otherwise the inode's place among its 32 is added:
    // for inode 5000 that is 8 * 512 = 4096 bytes.
    return extent == 0 ? -1 : static_cast<int64_t>(extent + number % jfs::kInodesPerExtent * jfs::kInodeSize);
}

int64_t cVJFS::FindInode(uint64_t id)
{
    // Filesets below 16 are refused, and with them the root's id, whose upper half is 1.
    // LoadObject therefore answers for the root before it reads any inode.
    if (FilesetOf(id) < jfs::kFirstFileset)
        return -1;
    // The held map is reused while the fileset stays the same. An empty one is tried again at each
    // call, so a failed read is not remembered.
    if (FilesetOf(id) != heldFileset_ || filesetMap_.GetEnd() == 0) {
        const auto inode = ReadInodeAt(FindInode(aggregateMap_, FilesetOf(id)));
        filesetMap_ = AttachToInode(inode).value_or(cExtentMap());
        heldFileset_ = FilesetOf(id);
    }
    return FindInode(filesetMap_, NumberOf(id));
}

std::optional<sInode> cVJFS::ReadInodeAt(int64_t place) const
{
    std::array<uint8_t, jfs::kInodeSize> bytes;
    if (place < 0 || !ReadMetadata(static_cast<uint64_t>(place), bytes))
        return std::nullopt;
    return superblock_.layout->GetInode(bytes);
}

std::optional<sInode> cVJFS::ReadInode(uint64_t id)
{
    const std::optional<sInode> inode = ReadInodeAt(FindInode(id));
    // A damaged map can lead to the bytes of another inode; comparing both halves of the id keeps
    // these from passing for the one asked for.
    return inode && inode->fileset == FilesetOf(id) && inode->number == NumberOf(id) ? inode : std::nullopt;
}

std::optional<cExtentMap> cVJFS::AttachToInode(const std::optional<sInode> &inode) const
{
    if (!inode || KindOfUnixMode(inode->mode) != eFsObject::File)
        return std::nullopt;
    return Trees().MapFile(inode->root, inode->size);
}

std::vector<uint32_t> cVJFS::ListFilesets() const
{
    std::vector<uint32_t> filesets;
    // Filesets are taken to be numbered without gaps from 16 on: the first inode that is
    // unreadable, empty or no regular file ends the list.
    for (uint32_t fileset = jfs::kFirstFileset; fileset < kInodesPerGroup; ++fileset) {
        const std::optional<sInode> inode = ReadInodeAt(FindInode(aggregateMap_, fileset));
        if (!inode || inode->size == 0 || KindOfUnixMode(inode->mode) != eFsObject::File)
            break;
        filesets.push_back(fileset);
    }
    return filesets;
}

std::vector<cExtentMap> cVJFS::GetInodeMaps()
{
    std::vector<cExtentMap> maps{aggregateMap_};
    for (const uint32_t fileset : ListFilesets()) {
        if (auto map = AttachToInode(ReadInodeAt(FindInode(aggregateMap_, fileset))))
            maps.push_back(std::move(*map));
    }
    return maps;
}

// --- Objects

cFSObject cVJFS::MakeObject(eFsObject kind, uint64_t id, std::u16string_view name)
{
    return MakeFsObject(*this, kind, id, GetRootId(), name);
}

// A short target stands in the place of the tree's entries.
std::optional<std::vector<uint8_t>> cVJFS::ReadLinkTarget(const sInode &link) const
{
    constexpr uint64_t kLongestTarget = 65536;
    const cByteView inInode = cByteView(link.root).Sub(32);
    // The root has 288 bytes, 32 of them before the entries, which leaves 256. A target of 255
    // bytes is copied from the inode; one of 256 is already read through the tree.
    if (link.size < inInode.Size())
        return std::vector(inInode.begin(), inInode.begin() + link.size);
    std::optional<cExtentMap> runs = Trees().MapFile(link.root, link.size);
    if (!runs)
        return std::nullopt;
    return cDirectlyMappedObjectHandle(Metadata(), std::move(*runs), link.size, eBadSectors::Short)
        .ReadAll(kLongestTarget);
}

std::optional<cFSObject> cVJFS::LoadObject(uint64_t id)
{
    if (id == GetRootId())
        return MakeObject(eFsObject::Folder, id);
    const std::optional<sInode> inode = ReadInode(id);
    if (!inode)
        return MakeObject(eFsObject::Bad, id);
    const std::optional<eFsObject> kind = KindOfUnixMode(inode->mode);
    if (!kind)
        return std::nullopt;

    cFSObject object = MakeObject(*kind, id);
    if (kind == eFsObject::Link) {
        const auto target = ReadLinkTarget(*inode);
        if (!target)
            return MakeObject(eFsObject::Bad, id);
        object.linkTarget = MultiByteToWideText(cByteView(*target).Text(), codePage_);
    }
    // The fileset's root folder keeps the parent that MakeObject gave it, the volume's root.
    // FindName knows it by that.
    if (object.IsFolder() && NumberOf(id) != jfs::kRootInode && inode->parent != 0)
        object.parentId = jfs::MakeId(FilesetOf(id), inode->parent);
    object.size = inode->size;
    object.modified = TimeOf(inode->modified);
    object.created = TimeOf(inode->changed);
    object.accessed = TimeOf(inode->accessed);
    object.attributes = AttributesOfUnixMode(inode->mode, inode->links);
    return object;
}

_guardchar<char16_t> cVJFS::FindName(const cFSObject &object)
{
    if (!object.IsFolder())
        return FormatWideText(GetFileNamePattern(), object.id);
    if (IsRoot(object))
        return u"$";
    if (object.parentId == GetRootId())
        return jfs::NameOfFileset(FilesetOf(object.id));

    // An inode does not hold its name, so the parent's entries are searched for the number, and
    // the callback ends the listing at the first match. Without one the id makes the name: inode 5
    // of fileset 16 becomes Folder1000000005.
    _guardchar<char16_t> found;
    const std::optional<sInode> parent = ReadInode(object.parentId);
    if (parent && KindOfUnixMode(parent->mode) == eFsObject::Folder) {
        Trees().ListFolder(parent->root, [&](uint32_t number, _guardchar<char16_t> name) {
            if (number == NumberOf(object.id))
                found = std::move(name);
            return found.empty();
        });
    }
    return found.empty() ? FormatWideText(u"Folder%llX", object.id) : found;
}

std::optional<cFSObject> cVJFS::GetObjectById(uint64_t id)
{
    std::optional<cFSObject> object = LoadObject(id);
    // LoadObject answers a lost inode with a bad object, which a listing can still show under its
    // name; a lookup by id turns it into nothing.
    if (!object || object->kind == eFsObject::Bad)
        return std::nullopt;
    object->name = FindName(*object);
    return object;
}

eListing cVJFS::EnumerateRoot(const cFolderCallback &callback)
{
    const cFSObject root = MakeObject(eFsObject::Folder, GetRootId());
    if (!DeliverDots(root, root, callback))
        return eListing::Stopped;
    const std::vector<uint32_t> filesets = ListFilesets();
    for (const uint32_t fileset : filesets) {
        const uint64_t id = jfs::MakeId(fileset, jfs::kRootInode);
        if (!callback(MakeObject(eFsObject::Folder, id, jfs::NameOfFileset(fileset))))
            return eListing::Stopped;
    }
    return filesets.empty() ? eListing::Damaged : eListing::Complete;
}

eListing cVJFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (IsRoot(folder))
        return EnumerateRoot(callback);
    const std::optional<sInode> inode = ReadInode(folder.id);
    if (!inode || KindOfUnixMode(inode->mode) != eFsObject::Folder)
        return eListing::NotFolder;

    cFSObject self = folder;
    self.parentId = GetParentId(folder, *inode);
    // A parent that is lost is no reason to withhold the entries.
    if (!DeliverDots(self, LoadObject(self.parentId), callback))
        return eListing::Stopped;

    const eListing ended = Trees().ListFolder(inode->root, [&](uint32_t number, _guardchar<char16_t> name) {
        std::optional<cFSObject> child = LoadObject(jfs::MakeId(FilesetOf(folder.id), number));
        if (!child)
            return true;
        child->parentId = folder.id;
        child->name = std::move(name);
        return callback(*child);
    });
    if (ended == eListing::Damaged)
        ReportDamagedFolder(folder, -1);
    return ended;
}

std::unique_ptr<cObjectHandle> cVJFS::OpenObject(const cFSObject &object)
{
    std::optional<cExtentMap> runs = AttachToInode(ReadInode(object.id));
    if (!runs)
        return nullptr;
    // The handle ends where the map ends. Links and folders do not get here, since AttachToInode
    // refuses what is no regular file.
    const uint64_t size = runs->GetEnd();
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(*runs), size);
}

// --- JFS2

bool cVJ2FS::Probe(cBaseIO &volume, const sPartRecord &)
{
    const auto sector = ReadSuperblock(volume);
    // The magic is tested here alone; MountVolume goes by what ParseAixSuperblock accepts.
    return cByteView(sector).StartsWith("J2FS") && jfs::ParseAixSuperblock(sector);
}

bool cVJ2FS::MountVolume()
{
    const auto sector = ReadSuperblock(*Metadata());
    creationTime_ = TimeFromUnix(cByteView(sector).U32Be(12));
    return MountAggregate(jfs::ParseAixSuperblock(sector));
}

uint64_t cVJ2FS::GetParentId(const cFSObject &folder, const sInode &inode) const
{
    // A parent below 2 is raised to the fileset's root inode, so ".." stays within the fileset:
    // parent 0 gives inode 2, parent 40 gives 40.
    return jfs::MakeId(FilesetOf(folder.id), std::max(jfs::kRootInode, inode.parent));
}

} // namespace tessaro
