#include "scan/workers/ext/inode_converter.h"

#include "base/rounding.h"
#include "base/zeros.h"
#include "fs/core/reading/tolerant_read.h"
#include "fs/ext/ext_inode.h"
#include "fs/unix/block_map.h"
#include "io/views/cached_io.h"
#include "scan/workers/ext/found_structures.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <unordered_set>
#include <utility>

namespace tessaro::ext_scan {
namespace {

constexpr uint64_t kLongestLink = 0x8000;
constexpr uint64_t kMostBlocksOfFile = uint64_t{1} << 32;
constexpr uint32_t kResizeInode = 7;
constexpr uint32_t kFirstOrdinaryInode = 11;

// In pieces that take a disk no longer than the seek.
constexpr uint32_t kCacheUnitBlocks = 128;
constexpr uint32_t kCacheMegabytes = 2;

void ForEachEntry(const sDirBlockRec &block, const std::function<void(const sDirEntry &)> &onEntry)
{
    for (cByteView rest = block.entries; !rest.IsEmpty(); rest = rest.Sub(5 + rest.U8(4)))
        onEntry({rest.U32(0), 0, rest.Sub(5, rest.U8(4)).Text(), {}});
}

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
    cExtentMap placed(start < 0 ? eGaps::Lost : runs.GetGaps());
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
        if (!read_(offset, buffer))
            return false;
        const sExtent run{0, static_cast<int64_t>(offset), buffer.size()};
        if (target_.space)
            target_.space->MarkUsed({&run, 1});
        liveMetadata_.push_back({0, target_.start + run.volumeOffset, run.length});
        return true;
    };
}

// --- Objects

// Where a copy of a failing disk has zeros for a sector of the map, all its inodes would be free. The group
// counts more that are in use: then the links of each inode have to tell, but for those that were never
// written.
void cInodeConverter::RestoreLostBits(std::vector<uint8_t> &bitmap, uint64_t offset, uint64_t freeInodes,
                                      uint64_t writtenInodes) const
{
    const auto count = [](uint64_t sum, uint8_t bits) {
        return sum + static_cast<uint64_t>(std::popcount(bits));
    };
    const uint64_t used = std::accumulate(bitmap.begin(), bitmap.end(), uint64_t{0}, count);
    if (used + freeInodes >= target_.inodesPerGroup)
        return;
    const std::span<uint8_t> written = std::span(bitmap).first(DivideUp(writtenInodes, 8));
    for (size_t first = 0, end = 0; first < written.size(); first = end) {
        end = std::min<size_t>(written.size(), first + kBlockSize - (offset + first) % kBlockSize);
        const std::span<uint8_t> sector = written.subspan(first, end - first);
        if (IsZeroFilled(sector))
            std::ranges::fill(sector, uint8_t{0xFF});
    }
    if (writtenInodes % 8 != 0)
        written.back() &= static_cast<uint8_t>((1 << writtenInodes % 8) - 1);
}

std::vector<uint8_t> cInodeConverter::ReadInodeBitmap(const sExtGroup &group) const
{
    std::vector<uint8_t> bitmap(DivideUp(target_.inodesPerGroup, 8));
    if (group.hasUnwrittenInodes)
        return bitmap;
    const uint64_t offset = group.inodeBitmap * target_.format.blockSize;
    if (group.inodeBitmap == 0 || !read_(offset, bitmap))
        return {};
    RestoreLostBits(bitmap, offset, group.freeInodes,
                    target_.inodesPerGroup - std::min(group.unwrittenInodes, target_.inodesPerGroup));
    return bitmap;
}

std::vector<uint8_t> cInodeConverter::ReadInodeBitmap(const sUfsGeometry &geometry, uint32_t group) const
{
    const uint64_t start = geometry.GetHeaderOffset(group);
    std::array<uint8_t, 1024> header;
    const auto map = read_(start, header) ? FindUfsInodeMap(header, geometry) : std::nullopt;
    std::vector<uint8_t> bitmap(DivideUp(geometry.inodesPerGroup, 8));
    if (!map || map->offset + bitmap.size() > geometry.blockSize || !read_(start + map->offset, bitmap))
        return {};
    RestoreLostBits(bitmap, start + map->offset, map->freeInodes, map->writtenInodes);
    return bitmap;
}

// A slot that is not known to be in use may hold an inode of a former volume, or anything else.
bool cInodeConverter::IsLeftoverInode(cByteView slot) const
{
    return target_.ufsInode || (IsPlausibleExtInode(slot) && CountsBlocksOf(slot, target_.format.blockSize));
}

void cInodeConverter::ConvertInode(cByteView bytes, const sIGrpInfo::sTable &table, uint64_t index,
                                   cByteView bitmap)
{
    const bool isInUse = (bitmap.U8(index / 8) >> index % 8 & 1) != 0;
    if (bytes.U16(0) == 0 || !(isInUse || IsLeftoverInode(bytes)))
        return;
    const uint64_t number = table.firstInode + index;
    Convert({target_.ufsInode ? ReadUfsInode(bytes, *target_.ufsInode, target_.format.IsBigEndian())
                              : ReadExtInode(bytes),
             bytes, number, IdOf(number), !isInUse && !bitmap.IsEmpty()});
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
    if (!info.IsObject() || (info.type == eInodeType::Link && info.size > kLongestLink) ||
        info.size / target_.format.blockSize > kMostBlocksOfFile)
        return std::nullopt;
    // A deletion leaves an inode without size or blocks; only one that has links is an empty file or a hole.
    // On UFS, where an inode has no other marks, a free slot with such a one holds anything.
    const bool isLinkedFile = info.type == eInodeType::File && info.linkCount != 0 && info.changed != 0 &&
                              !(target_.ufsInode && inode.isDeleted);
    if (info.size == 0)
        return isLinkedFile ? std::optional(cExtentMap()) : std::nullopt;

    bool isBroken = false;
    std::optional<cExtentMap> runs;
    if (info.data == eInodeData::ExtentTree) {
        runs = MapExtentTree(info, target_.format, read);
        isBroken = runs && runs->GetGaps() == eGaps::Lost;
    } else if (info.data != eInodeData::BlockMap) {
        return cExtentMap();
    } else if (std::optional<sBlockMap> map = MapBlockMap(info, target_.format, read)) {
        isBroken = map->hasEmptyIndirectBlock || map->hasLostIndirectBlock;
        if (CheckBlockMap(*map, target_.format))
            runs = std::move(map->runs);
    }
    // What a deleted file has lost was mostly overwritten, and the rest may be, too.
    if (inode.isDeleted && isBroken)
        return std::nullopt;
    if (runs && !isLinkedFile && std::ranges::all_of(runs->GetExtents(), &sExtent::IsSparse))
        return std::nullopt;
    // Its blocks are reserved for group descriptors, and still hold what lay there before.
    if (runs && !target_.ufsInode && inode.number == kResizeInode) {
        runs->Clear();
        runs->AppendRun(kSparse, info.size);
    }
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
    if (inode.isDeleted) {
        object->flags |= vrfs_flag::kDeleted;
        lastChanges_[inode.id] = uint64_t{inode.info.changed} << 30 | inode.info.changedNanoseconds;
    }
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
        return attribute.valueInode != 0 || !attribute.value.IsEmpty() || attribute.size == 0;
    });
}

// --- Names

void cInodeConverter::ReadFolders(const sIGrpInfo &geometry)
{
    const std::span<const sFolder> unread =
        std::span(folders_).subspan(std::exchange(foldersRead_, folders_.size()));
    for (const sFolder &folder : unread) {
        if (!IsLeftover(folder.id))
            continue;
        // Two votes, for this is surer than what VoteOnNumbering can tell of the same folder. None when a
        // live folder may have taken the block.
        WalkDirEntries(folder.runs, target_.format, read_, [&](const sDirEntry &first, uint64_t) {
            if (first.name == "." && !IsLive(IdOf(first.inode)))
                numbering.Vote(GroupOf(folder.number), first.inode == folder.number ? 2 : -2);
            return false;
        });
    }
    for (const sFolder &folder : unread)
        ReadFolder(folder, geometry);
    if (!target_.isFormer && IsInodeLost(kRootInode, geometry))
        store_.FindObject(kRootInode)->SetLostEntries();
}

// Whether it stands in a sector of its table that cannot be read.
bool cInodeConverter::IsInodeLost(uint64_t number, const sIGrpInfo &geometry) const
{
    const auto behind = std::ranges::upper_bound(geometry.tables, number, {}, &sIGrpInfo::sTable::firstInode);
    if (number == 0 || behind == geometry.tables.begin())
        return false;
    const sIGrpInfo::sTable &table = *std::prev(behind);
    const uint64_t index = number - table.firstInode;
    std::vector<uint8_t> slot(geometry.inodeSize);
    return index < table.inodeCount && !read_(table.offset + index * slot.size(), slot);
}

void cInodeConverter::ReadFolder(const sFolder &folder, const sIGrpInfo &geometry)
{
    const bool isLeftover = IsLeftover(folder.id);
    const auto addName = [&](const sDirEntry &entry, bool isSure) {
        if (isLeftover)
            AddStrayName(entry, folder.id);
        else
            AddName(entry, folder.id, isSure ? eDirEntry::Primary : eDirEntry::Secondary);
    };
    // Only its "." shows that a deleted folder still has its blocks, and that it counts inodes as we do.
    bool isOwn = !folder.isDeleted;
    const bool isLive = !folder.isDeleted && !isLeftover;
    bool hasLostInode = false;
    const auto isNowhere = [this](uint64_t number) {
        const cVRFSObjPtr *object = store_.FindObject(IdOf(number));
        return !object || object->GetKindNumber() == 0; // or only a name of it is known
    };
    const sFolderWalk walk =
        WalkDirEntries(folder.runs, target_.format, read_, [&](const sDirEntry &entry, uint64_t) {
            if (entry.name == ".")
                isOwn = entry.inode == folder.number;
            if (!isOwn)
                return false;
            if (entry.name == "..")
                SuggestParent(folder.id, isLeftover ? FormerIdOf(entry.inode) : IdOf(entry.inode));
            else if (isLive && !hasLostInode && isNowhere(entry.inode))
                hasLostInode = IsInodeLost(entry.inode, geometry);
            addName(entry, !folder.isDeleted);
            if (!entry.slack.IsEmpty())
                CollectSlackEntries(entry.slack, [&](const sDirEntry &removed) { addName(removed, false); });
            return true;
        });
    cVRFSObjPtr *listed = isLive && (walk.damage || hasLostInode) ? store_.FindObject(folder.id) : nullptr;
    if (listed)
        listed->SetLostEntries();
}

// Where numbers are kept, a folder's number is that of a folder, and the numbers that have names end where
// the leftovers do. Where only some leftovers are missing that have names, a sector may be bad.
void cInodeConverter::VoteOnNumbering(std::span<const sDirBlockRec *const> blocks, const sIGrpInfo &geometry)
{
    std::unordered_set<uint64_t> named;
    for (const sDirBlockRec *block : blocks) {
        if (const uint64_t id = IdOf(block->self); IsLeftover(id))
            numbering.Vote(GroupOf(block->self), store_.FindObject(id)->IsFolder() ? 1 : -1);
        ForEachEntry(*block, [&](const sDirEntry &entry) { named.insert(entry.inode); });
    }
    const auto isLastOfGroup = [this](uint64_t number) {
        const uint64_t group = GroupOf(number);
        while (GroupOf(++number) == group) {
            if (store_.FindObject(IdOf(number)))
                return false;
        }
        return true;
    };
    for (const uint64_t number : named) {
        if (!IsLeftover(IdOf(number)) || store_.FindObject(IdOf(number + 1)) ||
            GroupOf(number + 1) != GroupOf(number))
            continue;
        if (!named.contains(number + 1))
            numbering.Vote(GroupOf(number), 1);
        else if (isLastOfGroup(number) && !IsInodeLost(number + 1, geometry))
            numbering.Vote(GroupOf(number), -1);
    }
}

void cInodeConverter::LinkDirBlocks(std::span<const sDirBlockRec *const> blocks, const sIGrpInfo &geometry)
{
    VoteOnNumbering(blocks, geometry);
    for (const sDirBlockRec *block : blocks) {
        const uint64_t folder = FormerIdOf(block->self);
        const bool isFormer = folder != IdOf(block->self) || numbering.IsKept(GroupOf(block->self));
        SuggestParent(folder, isFormer ? FormerIdOf(block->parent) : IdOf(block->parent));
        ForEachEntry(*block, [&](const sDirEntry &entry) { AddStrayName(entry, folder); });
    }
}

bool cInodeConverter::IsLive(uint64_t id) const
{
    const cVRFSObjPtr *object = store_.FindObject(id);
    return object && (object->flags & vrfs_flag::kDeleted) == 0;
}

bool cInodeConverter::IsLeftover(uint64_t id) const
{
    return store_.FindObject(id) && !IsLive(id) && !target_.isFormer && !versions_.contains(id);
}

uint64_t cInodeConverter::GroupOf(uint64_t number) const
{
    return (target_.ufsInode ? number : number - 1) / target_.inodesPerGroup;
}

// Of the folder that had this number in a former volume. Its files do not belong to what has had the number
// since.
uint64_t cInodeConverter::FormerIdOf(uint64_t number) const
{
    const uint64_t id = IdOf(number);
    const auto version = versions_.find(id);
    const bool isOther = version != versions_.end() ? version->second
                         : store_.FindObject(id)    ? IsLive(id)
                                                    : numbering.IsKept(GroupOf(number));
    return id + (isOther && number > kRootInode ? (kMostVersions + 1) * kVersionStep : 0);
}

// From a folder that may be one of a former volume. The driver removes the entry of a file that it deletes,
// so an entry that is still there means another file.
void cInodeConverter::AddStrayName(const sDirEntry &entry, uint64_t folder)
{
    const uint64_t id = IdOf(entry.inode);
    const auto version = versions_.find(id);
    const bool meansAnother = version != versions_.end()
                                  ? version->second
                                  : IsLeftover(id) && !numbering.IsKept(GroupOf(entry.inode));
    if (!meansAnother)
        AddName(entry, folder, eDirEntry::Secondary);
    if (const uint64_t former = FormerIdOf(entry.inode); former != id && !entry.IsDots())
        store_.AddDirEntry(former, folder, entry.name, eDirEntry::Secondary);
}

void cInodeConverter::AddName(const sDirEntry &entry, uint64_t folder, eDirEntry kind)
{
    if (entry.inode > kRootInode && !entry.name.empty() && !entry.IsDots())
        store_.AddDirEntry(IdOf(entry.inode), folder, entry.name, kind);
}

void cInodeConverter::SuggestParent(uint64_t folder, uint64_t parent)
{
    const cVRFSObjPtr *known = store_.FindObject(folder);
    if (!known || known->IsFolder())
        store_.AddDirEntry(folder, parent, {}, eDirEntry::Secondary);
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
