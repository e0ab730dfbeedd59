#include "scan/workers/xfs/rebuild.h"

#include <algorithm>

namespace tessaro::xfs_scan {
namespace {

constexpr uint64_t kFallbackRoot = 256;
// In the order of sXfsSuperblock::ownInodes.
constexpr std::u16string_view kOwnFileNames[] = {u"$RealtimeBitmap", u"$RealtimeSummary", u"$UserQuota",
                                                 u"$GroupQuota", u"$ProjectQuota"};

void AddRanges(cTreeMap<uint64_t, uint64_t> &ends, const cExtentMap &runs)
{
    for (const sExtent &run : runs.GetExtents()) {
        const auto start = static_cast<uint64_t>(run.volumeOffset);
        if (!run.IsSparse())
            ends[start] = start + run.length;
    }
}

bool Covers(const cTreeMap<uint64_t, uint64_t> &ends, uint64_t position)
{
    const auto range = ends.FindFloor(position);
    return range != ends.end() && position < range->second;
}

uint64_t NotBelowZero(int64_t position) { return static_cast<uint64_t>(std::max<int64_t>(position, 0)); }

} // namespace

cVolumeRebuild::cVolumeRebuild(const sRebuildContext &context, sVolumeRec &volume, uint32_t stamp)
    : context_(context), found_(context.found), volume_(volume), geometry_(volume.Geometry()), stamp_(stamp)
{
}

// --- What belongs to the volume

// Version 5 says where it belongs. Before that, all is taken that does not lie in a disk image.
std::optional<cVolumeRebuild::sInode> cVolumeRebuild::Accept(uint64_t position, sInodeRec &record) const
{
    const std::optional<uint64_t> number = geometry_.InodeAt(position);
    if (!number || record.kind == eInode::None ||
        (record.ownNumber != 0 ? record.ownNumber != *number : Covers(imageEnds_, position)))
        return std::nullopt;
    return sInode{*number, position, record};
}

bool cVolumeRebuild::Accepts(uint64_t sector, const sDirBlockRec &block) const
{
    const uint64_t offset = sector * kBlockSize - static_cast<uint64_t>(geometry_.start);
    return block.owner != 0 ? block.ownSector == offset / kBlockSize
                            : offset % geometry_.blockSize == 0 && !Covers(imageEnds_, sector * kBlockSize);
}

std::optional<cVolumeRebuild::sInode> cVolumeRebuild::FindInode(uint64_t number) const
{
    const auto position = static_cast<uint64_t>(geometry_.PositionOfInode(number).value_or(-1));
    sInodeRec *record = found_.inodes->Find(position);
    return record ? Accept(position, *record) : std::nullopt;
}

void cVolumeRebuild::ForEachInode(const std::function<void(const sInode &)> &visit)
{
    const auto end = found_.inodes->FindCeil(NotBelowZero(geometry_.GetEnd()));
    for (auto slot = found_.inodes->FindCeil(NotBelowZero(geometry_.start)); slot != end && !isStopped_;
         ++slot) {
        if (const std::optional<sInode> inode = Accept(slot->first, slot->second))
            visit(*inode);
    }
}

std::optional<cExtentMap> cVolumeRebuild::MapData(const sInode &inode, std::optional<uint64_t> size) const
{
    const sInodeRec &record = inode.record;
    if (!record.IsTree())
        return MapXfsExtents(record.bytes, geometry_, size);

    std::vector<uint8_t> bytes(geometry_.blockSize);
    const auto source = [&](int64_t position) -> std::optional<sXfsBmapBlock> {
        const auto sector = static_cast<uint64_t>(position / kBlockSize);
        if (const sXfsBmapBlock *leaf = found_.bmapLeaves->Find(sector))
            return *leaf;
        const sBmapNodeRec *node = found_.bmapNodes->Find(sector);
        if (node && node->blockSize == geometry_.blockSize)
            return sXfsBmapBlock{.level = node->level, .firstChild = node->firstChild};
        // The scan left it out as being in use, or guessed its size wrong.
        return (node || !record.IsDeleted()) && context_.read(position, bytes) ? ReadXfsBmapBlock(bytes)
                                                                               : std::nullopt;
    };
    sXfsBmapRoot root{record.level, {}};
    for (uint64_t at = 0; at < record.bytes.Size(); at += 8)
        root.candidates.push_back(record.bytes.U64(at));
    const auto records = WalkBmapTree(root, inode.number, size.value_or(UINT64_MAX), geometry_, source);
    return records ? MapXfsExtents(*records, geometry_, size) : std::nullopt;
}

sDirBlockRec *cVolumeRebuild::FindFirstDirBlock(const cExtentMap &runs) const
{
    const int64_t position = runs.MapOffset(0);
    return position == kSparse ? nullptr
                               : found_.dirBlocks->Find(static_cast<uint64_t>(position / kBlockSize));
}

// The pieces of an image lie anywhere, so a volume that is read from its first byte on has other files' data.
// A stale inode may lead to the start of a real volume by chance; but its file is too short to hold that,
// and the copies of the superblock stand in their places.
std::vector<const sVolumeRec *> cVolumeRebuild::FindImages(const std::vector<sVolumeRec> &volumes)
{
    cTreeMap<int64_t, const sVolumeRec *> inside;
    for (const sVolumeRec &other : volumes) {
        if (other.Geometry().start > std::max<int64_t>(geometry_.start, 0) &&
            other.Geometry().start < geometry_.GetEnd())
            inside[other.Geometry().start] = &other;
    }
    std::vector<const sVolumeRec *> images;
    if (inside.empty())
        return images;
    ForEachInode([&](const sInode &inode) {
        const sInodeRec &record = inode.record;
        if (!record.IsFile() && !record.IsDeletedObject())
            return;
        const auto runs = MapData(inode, record.IsFile() ? std::optional(record.size) : std::nullopt);
        const sVolumeRec *const *other = runs ? inside.Find(runs->MapOffset(0)) : nullptr;
        if (!other || ((*other)->isConfirmed &&
                       runs->GetEnd() / (*other)->Geometry().blockSize < (*other)->Geometry().blockCount))
            return;
        images.push_back(*other);
        AddRanges(imageEnds_, *runs);
    });
    return images;
}

uint64_t cVolumeRebuild::FindRoot()
{
    const auto isOwnParent = [this](const sInode &inode) {
        if (inode.record.kind == eInode::LclFolder)
            return inode.record.size == inode.number;
        const auto runs = inode.record.IsLiveFolder() ? MapData(inode, kXfsFolderDataEnd) : std::nullopt;
        const sDirBlockRec *first = runs ? FindFirstDirBlock(*runs) : nullptr;
        return first && first->dot == inode.number && first->dotDot == inode.number;
    };
    const uint64_t said = volume_.superblock.rootInode;
    if (const std::optional<sInode> inode = FindInode(said); inode && isOwnParent(*inode))
        return said;
    // A root lies in the first group. One further on is that of a volume which nothing else tells of.
    std::optional<uint64_t> root;
    ForEachInode([&](const sInode &inode) {
        const uint64_t offset = inode.position - static_cast<uint64_t>(geometry_.start);
        if (!root && offset < geometry_.GetGroupBytes() && isOwnParent(inode))
            root = inode.number;
    });
    return root.value_or(said == kXfsNone ? kFallbackRoot : said);
}

bool cVolumeRebuild::CountsAsDeleted(const sInode &inode) const
{
    return inode.record.IsDeleted() || (hasWalkedTree_ && !Covers(chunkEnds_, inode.position));
}

// --- The steps

bool cVolumeRebuild::PutFolders()
{
    const bool isMounted = volume_.origin == eOrigin::Mounted;
    if (const cVRFSObjPtr *table = isMounted ? Store().FindObject(kInodesId) : nullptr)
        AddRanges(chunkEnds_, table->GetRunList());
    PutOwnFiles();

    const auto emitFolder = [this](const sInode &folder) {
        EmitInode(folder);
        EmitEntries();
    };
    const std::optional<sInode> root = FindInode(Store().GetRootId());
    if (root && root->record.IsLiveFolder())
        emitFolder(*root);
    // A root that has lost its entries does not tell what is alive.
    hasWalkedTree_ = isMounted || (root && root->record.IsLiveFolder() &&
                                   (root->record.IsLocalFolder() || !folderRuns_.empty()));

    ForEachInode([&](const sInode &inode) {
        if (inode.record.IsLiveFolder())
            emitFolder(inode);
    });
    ForEachInode([&](const sInode &inode) {
        const auto runs = inode.record.IsDeletedObject() ? MapData(inode, kXfsFolderDataEnd) : std::nullopt;
        if (inode.record.kind == eInode::LclDelFolder || (runs && FindFirstDirBlock(*runs)))
            emitFolder(inode);
    });
    EmitSalvaged();
    return !isStopped_;
}

bool cVolumeRebuild::PutOrphans()
{
    const auto end = found_.dirBlocks->FindCeil(NotBelowZero(geometry_.GetEnd()) / kBlockSize);
    for (auto at = found_.dirBlocks->FindCeil(NotBelowZero(geometry_.start) / kBlockSize); at != end; ++at) {
        const sDirBlockRec &block = at->second;
        if (block.consumedBy != 0 || !Accepts(at->first, block))
            continue;
        const uint64_t folder = block.owner != 0 ? block.owner : block.dot;
        AddDirEntry({block.dot, {}}, {block.dotDot, {}, eDirEntry::Secondary});
        ahead_.push_back({folder, block.live, eDirEntry::Secondary});
        salvaged_.push_back({folder, block.salvaged, eDirEntry::Secondary});
    }
    EmitSalvaged();
    ForEachInode([this](const sInode &inode) {
        if (!inode.record.isProcessed)
            EmitInode(inode);
    });
    EmitSalvaged();
    if (isStopped_)
        return false;
    FlagObjects();
    Store().LinkObjectsIntoTree(nullptr);
    return true;
}

// No folder lists them, so they would be lost files of every volume. Most are empty.
void cVolumeRebuild::PutOwnFiles()
{
    const uint64_t root = Store().GetRootId();
    for (size_t i = 0; i < std::size(kOwnFileNames); ++i) {
        // Copies of the superblock lack the first two, which the formatter puts behind the root.
        const uint64_t said = volume_.superblock.ownInodes[i];
        const std::optional<sInode> inode = FindInode(said == 0 && i < 2 ? root + 1 + i : said);
        if (!inode || !inode->record.IsFile() || inode->record.ownerBits != 0 ||
            Store().FindObject(inode->number))
            continue;
        if (inode->record.size != 0) {
            EmitInode(*inode, {root, kOwnFileNames[i]});
            Store().AddFlags(inode->number, vrfs_flag::kHidden | vrfs_flag::kSystem);
        }
        inode->record.isProcessed = true;
        inode->record.emittedBy = stamp_;
    }
}

void cVolumeRebuild::EmitEntries()
{
    for (; !ahead_.empty(); ahead_.pop_front()) {
        const sEntries from = ahead_.front();
        for (cByteView packed = from.packed; !packed.IsEmpty() && !isStopped_;) {
            const sXfsDirEntry entry = UnpackEntry(packed);
            const bool wasAdded = AddDirEntry(entry, from);
            const std::optional<sInode> inode =
                wasAdded || from.isOfLiveFolder ? FindInode(entry.inode) : std::nullopt;
            if (inode)
                EmitInode(*inode, {from.folder, _guardchar<char>(entry.name)});
        }
    }
}

void cVolumeRebuild::EmitSalvaged()
{
    for (EmitEntries(); !salvaged_.empty(); EmitEntries()) {
        ahead_.assign(salvaged_.begin(), salvaged_.end());
        salvaged_.clear();
    }
}

// False for an entry that has nothing to say: inode numbers are given out again, and a live object with a
// name gets further names from live folders only. Those of a mounted volume have all come with its import.
bool cVolumeRebuild::AddDirEntry(const sXfsDirEntry &entry, const sEntries &from)
{
    const cVRFSObjPtr *known = Store().FindObject(entry.inode);
    const bool isSettled = known && (known->flags & vrfs_flag::kDeleted) == 0 && !known->GetName().empty() &&
                           (volume_.origin == eOrigin::Mounted || !from.isOfLiveFolder);
    if (isSettled || entry.inode == Store().GetRootId() || !geometry_.PositionOfInode(entry.inode))
        return false;
    Store().AddDirEntry(entry.inode, from.folder, _guardchar<char>(entry.name), from.trust);
    return true;
}

void cVolumeRebuild::EmitInode(const sInode &inode, const sVRFSEntry &entry)
{
    sInodeRec &record = inode.record;
    if (std::exchange(record.emittedBy, stamp_) == stamp_)
        return;
    isStopped_ |= !context_.progress.Step();
    // Of an object that the import brought, only a folder has more to tell: its salvaged entries.
    const cVRFSObjPtr *known = Store().FindObject(inode.number);
    if ((known && !(known->IsFolder() && record.IsLiveFolder())) || !PutObject(inode, entry))
        return;
    record.isProcessed = true;
    if (known && volume_.origin == eOrigin::Mounted)
        return;
    Store().AddFlags(inode.number, FlagsFromAttributes(record.ownerBits) |
                                       (CountsAsDeleted(inode) ? vrfs_flag::kDeleted : 0));
    PutInodeAttrs(inode);
}

// --- Objects

bool cVolumeRebuild::PutObject(const sInode &inode, sVRFSEntry entry)
{
    const sInodeRec &record = inode.record;
    if (Store().FindObject(inode.number))
        entry = {.parent = Store().FindObject(inode.number)->parent};
    entry.times = {record.modified, record.accessed, record.changed};
    switch (record.kind) {
    case eInode::EMFile:
    case eInode::BTFile:
        return PutFile(inode, entry);
    case eInode::LclFolder:
    case eInode::LclDelFolder:
        return PutLocalFolder(inode, entry);
    case eInode::EMFolder:
    case eInode::BTFolder: {
        const std::optional<cExtentMap> runs = MapData(inode, kXfsFolderDataEnd);
        return runs && PutFolder(inode, entry, *runs);
    }
    case eInode::EMDelObj:
    case eInode::BTDelObj:
        return PutDeletedObject(inode, entry);
    case eInode::LclLink:
    case eInode::LclLinkDel:
        return PutLink(inode, entry, record.bytes.Text());
    case eInode::EMLink: {
        const cExtentMap runs = MapData(inode, std::nullopt).value_or(cExtentMap());
        return PutLink(
            inode, entry,
            ReadXfsRemoteLink(runs, record.size, record.ownNumber != 0, geometry_.blockSize, context_.read));
    }
    case eInode::None:
        break;
    }
    return false;
}

bool cVolumeRebuild::PutFile(const sInode &inode, const sVRFSEntry &entry)
{
    const uint64_t size = inode.record.size;
    if (size == 0)
        return Store().PutDataFile(inode.number, entry, {});
    const std::optional<cExtentMap> runs = MapData(inode, size);
    cVRFSObjPtr *file = runs ? Store().PutFile(inode.number, entry, *runs) : nullptr;
    if (!file)
        return Store().PutUndecodableFile(inode.number, entry, size);
    Store().SetSize(*file, size);
    return true;
}

bool cVolumeRebuild::PutLocalFolder(const sInode &inode, sVRFSEntry entry)
{
    const sInodeRec &record = inode.record;
    if (entry.parent == kNoObject && geometry_.PositionOfInode(record.size))
        entry.parent = record.size;
    Store().PutFolder(inode.number, entry);
    TakeEntries(inode, record.bytes.Sub(0, record.liveBytes), record.bytes.Sub(record.liveBytes));
    return true;
}

bool cVolumeRebuild::PutFolder(const sInode &inode, sVRFSEntry entry, const cExtentMap &runs)
{
    if (const sDirBlockRec *first = FindFirstDirBlock(runs)) {
        if (first->dot != inode.number)
            return false;
        if (entry.parent == kNoObject)
            entry.parent = first->dotDot;
    }
    Store().PutFolder(inode.number, entry);

    for (const sExtent &run : runs.GetExtents()) {
        if (run.IsSparse())
            continue;
        const auto start = static_cast<uint64_t>(run.volumeOffset);
        const auto end = found_.dirBlocks->FindCeil((start + run.length) / kBlockSize);
        for (auto at = found_.dirBlocks->FindCeil(start / kBlockSize); at != end; ++at) {
            sDirBlockRec &block = at->second;
            if (block.consumedBy == stamp_ || !Accepts(at->first, block) ||
                (block.owner != 0 && block.owner != inode.number))
                continue;
            block.consumedBy = stamp_;
            TakeEntries(inode, block.live, block.salvaged);
            if (!CountsAsDeleted(inode))
                folderRuns_.push_back({0, static_cast<int64_t>(at->first * kBlockSize), block.blockSize});
        }
    }
    return true;
}

// Its first block tells what it was. A file has lost its size, and ends with its last block.
bool cVolumeRebuild::PutDeletedObject(const sInode &inode, const sVRFSEntry &entry)
{
    const std::optional<cExtentMap> runs = MapData(inode, std::nullopt);
    if (!runs)
        return false;
    if (FindFirstDirBlock(*runs))
        return PutFolder(inode, entry, *runs);
    if (const uint32_t *length = found_.symlinkBlocks->Find(static_cast<uint64_t>(runs->MapOffset(0)))) {
        // The block tells the length of its own piece only.
        const bool isWhole = inode.record.bytes.Size() == kXfsExtentSize;
        return PutLink(inode, entry,
                       isWhole ? ReadXfsRemoteLink(*runs, *length, true, geometry_.blockSize, context_.read)
                               : "");
    }
    return runs->GetEnd() / kBlockSize <= context_.sourceSectors &&
           Store().PutFile(inode.number, entry, *runs);
}

bool cVolumeRebuild::PutLink(const sInode &inode, const sVRFSEntry &entry, std::string_view target)
{
    return Store().PutSymbolicLink(inode.number, entry, target, eFsTarget::Unknown);
}

void cVolumeRebuild::TakeEntries(const sInode &folder, cByteView live, cByteView salvaged)
{
    const eDirEntry trust = folder.record.IsDeleted() ? eDirEntry::Secondary : eDirEntry::Primary;
    ahead_.push_back({folder.number, live, trust, !CountsAsDeleted(folder)});
    if (!salvaged.IsEmpty())
        salvaged_.push_back({folder.number, salvaged, eDirEntry::Secondary});
}

void cVolumeRebuild::PutInodeAttrs(const sInode &inode)
{
    const sXfsAttrFork *fork = found_.attrForks->Find(inode.position);
    if (!fork)
        return;
    ReadXattrs(*fork, geometry_, context_.read, [&](const sXfsAttribute &attribute) {
        if (attribute.IsRemote())
            Store().PutExtAttrRuns(inode.number, attribute.name, attribute.runs);
        else
            Store().PutExtAttrData(inode.number, attribute.name, attribute.value);
        return true;
    });
}

// What is known only when all objects have their names and their places.
void cVolumeRebuild::FlagObjects()
{
    cOccupiedSpace occupied(context_.sourceSectors);
    occupied.Mark(folderRuns_);
    const std::vector<const cVRFSObjPtr *> objects = Store().GetObjects();
    for (const cVRFSObjPtr *object : objects) {
        if (object->GetName().starts_with('.'))
            Store().AddFlags(object->GetId(), vrfs_flag::kHidden);
        if ((object->flags & vrfs_flag::kDeleted) != 0)
            continue;
        occupied.Mark(object->GetRunList());
        if (const int64_t inode = geometry_.PositionOfInode(object->GetId()).value_or(-1); inode >= 0) {
            const sExtent block{0, inode - (inode - geometry_.start) % geometry_.blockSize,
                                geometry_.blockSize};
            occupied.Mark(std::span(&block, 1));
        }
    }
    for (const cVRFSObjPtr *object : objects) {
        if ((object->flags & vrfs_flag::kDeleted) != 0 && occupied.HasAnyOf(object->GetRunList()))
            Store().AddFlags(object->GetId(), vrfs_flag::kOverwritten);
    }
}

} // namespace tessaro::xfs_scan
