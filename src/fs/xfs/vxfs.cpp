#include "fs/xfs/vxfs.h"

#include "base/rounding.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/unix_mode.h"

#include <algorithm>

namespace tessaro {

// --- Mounting

bool cVXFS::Probe(cBaseIO &volume, const sPartRecord &)
{
    std::array<uint8_t, kBlockSize> bytes = {};
    const cByteView sector = bytes;
    if (volume.ReadBlocksAt(0, bytes.data(), 1) != 1 || !sector.StartsWith("XFSB"))
        return false;
    // Every group begins with a superblock; only the AGF tells that this one is the first.
    return volume.ReadBlocksAt(sector.U16Be(102) / kBlockSize, bytes.data(), 1) == 1 &&
           sector.StartsWith("XAGF") && sector.U32Be(8) == 0;
}

bool cVXFS::MountVolume()
{
    std::array<uint8_t, kBlockSize> sector;
    const auto superblock = ReadMetadata(0, sector) ? ReadXfsSuperblock(sector) : std::nullopt;
    if (!superblock)
        return false;
    superblock_ = *superblock;
    LabelPartition(GetRecord(), MultiByteToWideText(cByteView(sector).Sub(108, 12).Text(), kUtf8CodePage));
    return true;
}

bool cVXFS::MountFromHint(sPartRecord &record, const sHint &hint)
{
    superblock_ = hint;
    superblock_.geometry.start = 0;
    return superblock_.IsSound() && OpenVolume(record);
}

std::vector<uint8_t> cVXFS::GetIdentity() const
{
    std::vector<uint8_t> identity = cVFS::GetIdentity();
    identity.insert(identity.begin() + 1, superblock_.uuid.begin(), superblock_.uuid.end());
    return identity;
}

uint32_t cVXFS::GetCreationTime()
{
    const std::optional<cFSObject> root = GetObjectById(GetRootId());
    return root ? root->created : kNoTime;
}

// --- Inodes

cXfsRead cVXFS::GetReader() const
{
    return [this](int64_t position, std::span<uint8_t> buffer) {
        return ReadMetadata(static_cast<uint64_t>(position), buffer);
    };
}

std::optional<sXfsInode> cVXFS::ReadInode(uint64_t number, cInodeBytes &bytes) const
{
    const std::optional<int64_t> position = Geometry().PositionOfInode(number);
    const std::span<uint8_t> room = std::span(bytes).first(Geometry().inodeSize);
    const sXfsInode inode{room};
    if (!position || !ReadMetadata(static_cast<uint64_t>(*position), room) || !inode.IsValid() ||
        (inode.IsVersion3() && inode.GetOwnNumber() != number) ||
        KindOfUnixMode(inode.GetMode()) == eFsObject::Bad)
        return std::nullopt;
    return inode;
}

int64_t cVXFS::GetObjectRecordOffset(const cFSObject &object)
{
    return Geometry().PositionOfInode(object.id).value_or(-1);
}

std::optional<cFSObject> cVXFS::BuildObject(uint64_t number, const sXfsInode &inode)
{
    const std::optional<eFsObject> kind = KindOfUnixMode(inode.GetMode());
    if (!kind)
        return std::nullopt;
    cFSObject object = MakeFsObject(*this, *kind, number, GetRootId());
    if (kind == eFsObject::Link)
        object.linkTarget = MultiByteToWideText(ReadLinkTarget(number, inode), codePage_);
    object.attributes = AttributesOfUnixMode(inode.GetMode(), inode.GetLinkCount());
    object.size = inode.GetSize();
    object.modified = TimeFromUnix(inode.GetTime(sXfsInode::kModified));
    object.accessed = TimeFromUnix(inode.GetTime(sXfsInode::kAccessed));
    object.created = TimeFromUnix(inode.GetTime(sXfsInode::kChanged));
    return object;
}

std::optional<cFSObject> cVXFS::GetObjectById(uint64_t id)
{
    cInodeBytes bytes;
    const std::optional<sXfsInode> inode = ReadInode(id, bytes);
    std::optional<cFSObject> object = inode ? BuildObject(id, *inode) : std::nullopt;
    if (!object || IsRoot(*object))
        return object;
    if (object->IsFolder())
        PlaceFolder(*this, *object);
    else
        object->name = FormatWideText(u"file%lld", id);
    return object;
}

// --- Data

std::optional<std::vector<uint8_t>> cVXFS::ReadExtentRecords(uint64_t number, const sXfsInode &inode,
                                                             uint64_t fileEnd, const cXfsRead &read) const
{
    if (inode.IsRealTime())
        return std::nullopt;
    if (inode.GetDataFormat() == eXfsFork::Tree) {
        std::vector<uint8_t> block(Geometry().blockSize);
        return WalkBmapTree(
            ReadBmapRoot(inode, Geometry().inodeSize, Geometry().inodeSize), number, fileEnd, Geometry(),
            [&](int64_t position) { return read(position, block) ? ReadXfsBmapBlock(block) : std::nullopt; });
    }
    const std::optional<cByteView> records = TakeXfsExtents(inode.GetDataFork(), inode.GetDataExtentCount());
    if (inode.GetDataFormat() != eXfsFork::Extents || !records)
        return std::nullopt;
    return std::vector(records->begin(), records->end());
}

std::optional<cExtentMap> cVXFS::MapData(uint64_t number, const sXfsInode &inode,
                                         std::optional<uint64_t> size) const
{
    const auto records = ReadExtentRecords(number, inode, size.value_or(UINT64_MAX), GetReader());
    if (!records)
        return std::nullopt;
    const bool isTree = inode.GetDataFormat() == eXfsFork::Tree;
    return MapXfsExtents(*records, Geometry(), size, isTree ? eXfsOverlap::Replaces : eXfsOverlap::Fails);
}

std::string cVXFS::ReadLinkTarget(uint64_t number, const sXfsInode &inode) const
{
    const uint64_t size = inode.GetSize();
    std::string target;
    if (inode.GetDataFormat() == eXfsFork::Local)
        target = inode.GetDataFork().Has(0, size) ? inode.GetDataFork().Sub(0, size).Text() : "";
    else if (const std::optional<cExtentMap> runs = MapData(number, inode, std::nullopt))
        target = ReadXfsRemoteLink(*runs, size, inode.IsVersion3(), Geometry().blockSize, GetReader());
    return target.find('\0') == std::string::npos ? target : ""; // a sector of it is lost
}

std::unique_ptr<cObjectHandle> cVXFS::OpenObject(const cFSObject &object)
{
    cInodeBytes bytes;
    const std::optional<sXfsInode> inode = ReadInode(object.id, bytes);
    if (!inode)
        return nullptr;
    const uint64_t size = inode->GetSize();
    const auto openStored = [size](cByteView data) {
        return data.Size() == size ? std::make_unique<cStoredObjectHandle>(data) : nullptr;
    };
    if (inode->GetType() == eXfsType::Link)
        return openStored(ReadLinkTarget(object.id, *inode));
    if (inode->GetDataFormat() == eXfsFork::Local)
        return openStored(inode->GetDataFork().Sub(0, size));
    std::optional<cExtentMap> runs = MapData(object.id, *inode, size);
    return runs ? std::make_unique<cDirectlyMappedObjectHandle>(Volume(), std::move(*runs), size) : nullptr;
}

// --- Extended attributes

void cVXFS::ReadXattrs(uint64_t number, const std::function<bool(const sXfsAttribute &)> &take) const
{
    cInodeBytes bytes;
    const std::optional<sXfsInode> inode = ReadInode(number, bytes);
    if (const auto fork = inode ? FindXfsAttrFork(*inode) : std::nullopt)
        tessaro::ReadXattrs(*fork, Geometry(), GetReader(), take);
}

std::vector<sFsStream> cVXFS::GetStreams(const cFSObject &object)
{
    std::vector<sFsStream> streams;
    ReadXattrs(object.id, [&](const sXfsAttribute &attribute) {
        streams.push_back({Utf8ToWideText(attribute.name), attribute.GetSize()});
        return true;
    });
    return streams;
}

std::unique_ptr<cObjectHandle> cVXFS::OpenStream(const cFSObject &object, std::u16string_view name)
{
    std::unique_ptr<cObjectHandle> value;
    ReadXattrs(object.id, [&](const sXfsAttribute &attribute) {
        if (Utf8ToWideText(attribute.name) != name)
            return true;
        if (attribute.IsRemote())
            value =
                std::make_unique<cDirectlyMappedObjectHandle>(Volume(), attribute.runs, attribute.GetSize());
        else
            value = std::make_unique<cStoredObjectHandle>(attribute.value);
        return false;
    });
    return value;
}

// --- Folders

// One listing. A damaged block costs only its own entries. The functions answer false when the callback did.
class cVXFS::cListing {
public:
    cListing(cVXFS &volume, const cFSObject &folder, const cFolderCallback &callback)
        : volume_(volume), folder_(folder), callback_(callback)
    {
    }

    eListing Run(const sXfsInode &inode)
    {
        if (!(inode.GetDataFormat() == eXfsFork::Local ? ListShortform(inode) : ListBlocks(inode)))
            return eListing::Stopped;
        if (!damage_)
            return eListing::Complete;
        volume_.ReportDamagedFolder(folder_, *damage_);
        return eListing::Damaged;
    }

private:
    // More are not a folder's blocks with some damage, but something else that a damaged extent leads to.
    static constexpr int kMostDamagedBlocks = 1024;

    bool ListShortform(const sXfsInode &inode)
    {
        const cByteView fork = inode.GetDataFork().Sub(0, inode.GetSize());
        const eXfsShortform layout = inode.IsVersion3() || volume_.superblock_.hasFileTypes
                                         ? eXfsShortform::Typed
                                         : CheckXfsShortformLayout(fork).value_or(eXfsShortform::Plain);
        if (!callback_(Renamed(folder_, u".")))
            return false;
        cFSObject dots = Renamed(folder_, u"..");
        dots.id = ReadXfsShortformParent(fork, layout);
        // Before version 3 the layout may be a guess, which the root's parent puts to the test.
        if (!inode.IsVersion3() && volume_.IsRoot(folder_) && dots.id != folder_.id) {
            NoteDamage(0);
            return true;
        }
        return callback_(dots) && List(ReadXfsShortform(fork, layout), 0);
    }

    bool ListBlocks(const sXfsInode &inode)
    {
        const uint64_t size = std::min(inode.GetSize(), kXfsFolderDataEnd);
        const cExtentMap runs = volume_.MapData(folder_.id, inode, size).value_or(cExtentMap());
        if (runs.MapOffset(0) == kSparse || size % volume_.GetBlockSize() != 0)
            NoteDamage(0);

        cDirectlyMappedObjectHandle data(volume_.Metadata(), runs, size, eBadSectors::Zeros);
        std::vector<uint8_t> block(volume_.Geometry().dirBlockSize);
        int damagedBlocks = 0;
        for (const sExtent &run : runs.GetExtents()) {
            const uint64_t first = RoundUp(run.fileOffset, block.size());
            for (uint64_t at = first; !run.IsSparse() && at < run.End(); at += block.size()) {
                sXfsDirEntries entries;
                if (data.ReadAt(at, block) == block.size())
                    entries = sXfsDirBlock{block}.ReadEntries(volume_.superblock_.hasFileTypes);
                if (!List(entries, at))
                    return false;
                if (!entries.isWhole && ++damagedBlocks == kMostDamagedBlocks)
                    return true;
            }
        }
        return true;
    }

    bool List(const sXfsDirEntries &entries, uint64_t offset)
    {
        if (!entries.isWhole)
            NoteDamage(offset + entries.end);
        return std::ranges::all_of(entries.list,
                                   [&](const sXfsDirEntry &entry) { return List(entry, offset); });
    }

    bool List(const sXfsDirEntry &entry, uint64_t offset)
    {
        cInodeBytes bytes;
        std::optional<cFSObject> object;
        if (const std::optional<sXfsInode> inode = volume_.ReadInode(entry.inode, bytes)) {
            object = volume_.BuildObject(entry.inode, *inode);
            if (!object)
                return true;
        } else {
            NoteDamage(offset + entry.at);
            const bool isDots = entry.name == "." || entry.name == "..";
            object =
                MakeFsObject(volume_, isDots ? eFsObject::Folder : eFsObject::Bad, entry.inode, folder_.id);
        }
        object->parentId = folder_.id;
        object->name = MultiByteToWideText(entry.name, volume_.codePage_);
        return callback_(*object);
    }

    void NoteDamage(uint64_t offset) { damage_ = damage_.value_or(static_cast<int64_t>(offset)); }

    cVXFS &volume_;
    const cFSObject &folder_;
    const cFolderCallback &callback_;
    std::optional<int64_t> damage_; // the first, in the folder's data
};

eListing cVXFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    cInodeBytes bytes;
    const std::optional<sXfsInode> inode = ReadInode(folder.id, bytes);
    if (!inode || inode->GetType() != eXfsType::Folder)
        return eListing::NotFolder;
    return cListing(*this, folder, callback).Run(*inode);
}

} // namespace tessaro
