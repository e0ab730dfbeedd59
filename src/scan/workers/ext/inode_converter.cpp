#include "scan/workers/ext/inode_converter.h"

#include "fs/core/tolerant_read.h"
#include "fs/ext/ext_inode.h"
#include "fs/unix/block_map.h"
#include "io/cached_io.h"

#include <algorithm>

namespace tessaro::ext_scan {
namespace {

constexpr uint64_t kLongestLink = 0x8000;
constexpr uint32_t kResizeInode = 7;
constexpr uint32_t kFirstOrdinaryInode = 11;

// In pieces that take a disk no longer than the seek.
constexpr uint32_t kCacheUnitBlocks = 128;
constexpr uint32_t kCacheMegabytes = 2;

} // namespace

cSource::cSource(std::unique_ptr<cBaseIO> range)
    : size_(static_cast<uint64_t>(range->GetByteSize())),
      io_(std::make_unique<cCachedIO>(std::move(range), kCacheUnitBlocks, kCacheMegabytes))
{
}

bool cSource::Read(int64_t offset, std::span<uint8_t> buffer) const
{
    return offset >= 0 && ReadBytesTolerant(*io_, static_cast<uint64_t>(offset), buffer,
                                            eBadSectors::Short) == buffer.size();
}

cExtentMap PlaceRuns(const cExtentMap &runs, int64_t start)
{
    cExtentMap placed(start < 0 ? eGaps::Lost : eGaps::Holes);
    for (const sExtent &run : runs.GetExtents()) {
        const int64_t place = run.volumeOffset + start;
        const uint64_t lost = place < 0 ? std::min(static_cast<uint64_t>(-place), run.length) : 0;
        if (run.IsSparse())
            placed.InsertRun(run.fileOffset, kSparse, run.length);
        else if (!placed.InsertRun(run.fileOffset + lost, std::max<int64_t>(place, 0), run.length - lost))
            placed.SetGaps(eGaps::Lost);
    }
    return placed;
}

cInodeConverter::cInodeConverter(const cSource &source, cVFSRSharedMemoryStorageV4 &store,
                                 const sTarget &target)
    : source_(source), store_(store), target_(target)
{
    target_.format.deviceBytes =
        static_cast<uint64_t>(std::max<int64_t>(static_cast<int64_t>(source.GetSize()) - target.start, 0));
    read_ = [this](uint64_t offset, std::span<uint8_t> buffer) {
        return offset < target_.format.deviceBytes &&
               source_.Read(target_.start + static_cast<int64_t>(offset), buffer);
    };
    readAndMark_ = [this](uint64_t offset, std::span<uint8_t> buffer) {
        const sExtent run{0, static_cast<int64_t>(offset), buffer.size()};
        const bool wasRead = read_(offset, buffer);
        if (wasRead && target_.space)
            target_.space->MarkUsed({&run, 1});
        return wasRead;
    };
}

// --- Objects

void cInodeConverter::ConvertInode(cByteView bytes, uint64_t number, bool isDeleted)
{
    if (bytes.U16(0) == 0)
        return;
    Convert({target_.ufsInode ? ReadUfsInode(bytes, *target_.ufsInode, target_.format.IsBigEndian())
                              : ReadExtInode(bytes),
             bytes, number, IdOf(number), isDeleted});
}

void cInodeConverter::ConvertRecord(const sInodeInfo &info, uint64_t number)
{
    Convert({info, {}, number, IdOf(number)});
}

void cInodeConverter::Convert(sInode inode)
{
    inode.isDeleted |= target_.isFormer || inode.info.linkCount == 0;
    const bool isRoot = inode.number == kRootInode;
    if (isRoot ? inode.info.type != eInodeType::Folder : store_.FindObject(inode.id) != nullptr)
        return;
    const cReadVolume &read = inode.isDeleted ? read_ : readAndMark_;
    if (const std::optional<cExtentMap> runs = MapInode(inode, read))
        PutInodeObject(inode, *runs, read);
}

std::optional<cExtentMap> cInodeConverter::MapInode(const sInode &inode, const cReadVolume &read) const
{
    const sInodeInfo &info = inode.info;
    if (!info.IsObject() || (info.type == eInodeType::Link && info.size > kLongestLink))
        return std::nullopt;
    // A deletion leaves an inode without size or blocks; only one that has links is an empty file or a hole.
    const bool isLinkedFile = info.type == eInodeType::File && info.linkCount != 0 && info.changed != 0;
    if (info.size == 0)
        return isLinkedFile ? std::optional(cExtentMap()) : std::nullopt;

    std::optional<cExtentMap> runs;
    if (info.data == eInodeData::ExtentTree) {
        runs = MapExtentTree(info, target_.format, read);
    } else if (info.data != eInodeData::BlockMap) {
        return cExtentMap();
    } else if (std::optional<sBlockMap> map = MapBlockMap(info, target_.format, read)) {
        if (CheckBlockMap(*map, target_.format) && !(inode.isDeleted && map->hasEmptyIndirectBlock))
            runs = std::move(map->runs);
    }
    if (runs && !isLinkedFile && std::ranges::all_of(runs->GetExtents(), &sExtent::IsSparse))
        return std::nullopt;
    return runs;
}

cVRFSObjPtr *cInodeConverter::PutObject(const sInode &inode, const cExtentMap &runs)
{
    const sInodeInfo &info = inode.info;
    const sVRFSEntry entry{.times = {info.modified, info.accessed, info.changed}};
    if (info.type == eInodeType::Folder)
        return store_.PutFolder(inode.id, entry);
    if (info.data == eInodeData::LinkTarget)
        return store_.PutSymbolicLink(inode.id, entry, info.GetLinkTarget(), eFsTarget::Unknown);
    if (info.size == 0)
        return store_.PutDataFile(inode.id, entry, {});

    const sVRFSTransform link{eVRFSTransform::SymbolicLink, static_cast<uint64_t>(eFsTarget::Unknown)};
    const cExtentMap placed = PlaceRuns(runs, target_.start);
    cVRFSObjPtr *file =
        store_.PutFile(inode.id, entry, placed, info.type == eInodeType::Link ? link : sVRFSTransform());
    if (!file)
        return store_.PutUndecodableFile(inode.id, entry, info.size);
    if (placed.GetEnd() != info.size)
        store_.SetSize(*file, info.size);
    return file;
}

void cInodeConverter::PutInodeObject(const sInode &inode, const cExtentMap &runs, const cReadVolume &read)
{
    if (inode.info.type == eInodeType::Folder)
        folders_.push_back({inode.number, inode.id, inode.isDeleted, runs});
    if (target_.space && !inode.isDeleted)
        target_.space->MarkUsed(runs.GetExtents());
    // The root of the result stays what it is when a former one adds its entries.
    cVRFSObjPtr *object = inode.id == kRootInode && inode.isDeleted ? nullptr : PutObject(inode, runs);
    if (!object)
        return;

    object->flags |= static_cast<uint16_t>(inode.info.permissions * vrfs_flag::kOwnerExecutes);
    if (inode.isDeleted)
        object->flags |= vrfs_flag::kDeleted;
    if (target_.ufsInode)
        return;
    if (GetExtInodeFlags(inode.bytes) & ext_flag::kHoldsAttribute)
        object->flags |= vrfs_flag::kSystem;
    PutExtAttributes(inode, read);
}

void cInodeConverter::PutExtAttributes(const sInode &inode, const cReadVolume &read)
{
    ReadXattrs(inode.bytes, target_.format.blockSize, read, [&](const sExtAttribute &attribute) {
        if (attribute.valueInode != 0)
            store_.PutExtAttrObject(inode.id, attribute.name, IdOf(attribute.valueInode));
        else
            store_.PutExtAttrData(inode.id, attribute.name, attribute.value);
        return attribute.valueInode != 0 || !attribute.value.IsEmpty();
    });
}

// --- Names

void cInodeConverter::ReadFolders()
{
    while (foldersRead_ < folders_.size())
        ReadFolder(folders_[foldersRead_++]);
}

void cInodeConverter::ReadFolder(const sFolder &folder)
{
    const auto onSlack = [&](const sDirEntry &entry) { AddName(entry, folder.id, eDirEntry::Secondary); };
    // Only its "." shows that a deleted folder still has its blocks, and that it counts inodes as we do.
    bool isOwn = !folder.isDeleted;
    WalkDirEntries(folder.runs, target_.format, read_, [&](const sDirEntry &entry, uint64_t) {
        if (entry.name == ".") {
            isOwn = entry.inode == folder.number;
            if (folder.isDeleted)
                foreignFolders_ += isOwn ? -1 : 1;
        }
        if (!isOwn)
            return false;
        if (entry.name == "..")
            SuggestParent(folder.id, entry.inode);
        AddName(entry, folder.id, folder.isDeleted ? eDirEntry::Secondary : eDirEntry::Primary);
        CollectSlackEntries(entry.slack, onSlack);
        return true;
    });
}

void cInodeConverter::AddName(const sDirEntry &entry, uint64_t folder, eDirEntry kind)
{
    if (entry.inode > kRootInode && !entry.name.empty() && !entry.IsDots())
        store_.AddDirEntry(IdOf(entry.inode), folder, std::string(entry.name), kind);
}

void cInodeConverter::SuggestParent(uint64_t folder, uint32_t parentInode)
{
    const cVRFSObjPtr *known = store_.FindObject(folder);
    if (!known || known->IsFolder())
        store_.AddDirEntry(folder, IdOf(parentInode), {}, eDirEntry::Secondary);
}

void cInodeConverter::NameSystemFiles(uint32_t journalInode, const std::optional<sExtSuperblock> &superblock)
{
    const auto claim = [this](uint32_t number, std::string_view name) {
        cVRFSObjPtr *file = store_.FindObject(IdOf(number));
        if (!file || !file->IsFile() ||
            (!file->GetName().empty() && (file->flags & vrfs_flag::kWeakName) == 0))
            return;
        store_.SetName(*file, std::string(name));
        file->parent = kRootInode;
        file->flags |= vrfs_flag::kHidden | vrfs_flag::kSystem;
    };
    claim(journalInode, ".journal");
    claim(kResizeInode, ".resize");
    for (uint32_t number = 1; number < kFirstOrdinaryInode; ++number)
        claim(number, {});
    for (const uint32_t number : superblock.value_or(sExtSuperblock()).nameless)
        claim(number, {});
}

} // namespace tessaro::ext_scan
