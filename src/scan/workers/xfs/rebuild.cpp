#include "scan/workers/xfs/rebuild.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "fs/core/space/blanked_ends.h"
#include "rawdetect/name_check.h"
#include "scan/workers/common/empty_folders.h"

#include <algorithm>
#include <bit>

namespace tessaro::xfs_scan {
namespace {

constexpr uint64_t kFallbackRoot = 256;
// Inodes are written in clusters of at least this size, so one cluster belongs to one volume.
constexpr uint64_t kInodeCluster = 8192;
// Set in the date of all that this volume wrote, above its place in the log. So whatever a former volume left
// is older.
constexpr uint64_t kFormatted = uint64_t{1} << 63;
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

// The runs without these pieces of the file.
cExtentMap Without(const cExtentMap &runs, std::vector<sExtent> &pieces)
{
    if (pieces.empty())
        return runs;
    std::ranges::sort(pieces, {}, &sExtent::fileOffset);
    cExtentMap rest;
    auto piece = pieces.begin();
    for (const sExtent &run : runs.GetExtents()) {
        for (uint64_t at = run.fileOffset; at < run.End();) {
            while (piece != pieces.end() && piece->End() <= at)
                ++piece;
            const uint64_t end = piece == pieces.end() ? run.End() : std::min(run.End(), piece->fileOffset);
            if (at < end && !run.IsSparse())
                rest.InsertRun(at, run.volumeOffset + static_cast<int64_t>(at - run.fileOffset), end - at);
            at = std::max(end, piece == pieces.end() ? end : std::min(run.End(), piece->End()));
        }
    }
    return rest;
}

uint64_t NotBelowZero(int64_t position) { return static_cast<uint64_t>(std::max<int64_t>(position, 0)); }

bool StartsInside(const sXfsGeometry &inner, const sXfsGeometry &outer)
{
    return inner.start > std::max<int64_t>(outer.start, 0) && inner.start < outer.GetEnd();
}

// The copies of the superblock of a fragmented image disagree about its start. Those of a volume that was
// moved do as well, but then a whole set of them stands in place; one may have been wiped.
bool IsScattered(const sVolumeRec &volume, const std::vector<sVolumeRec> &volumes)
{
    const uint64_t groups = DivideUp(volume.Geometry().blockCount, volume.Geometry().agBlocks);
    return volume.copies + 1 < groups && std::ranges::any_of(volumes, [&](const sVolumeRec &other) {
               return &other != &volume && other.superblock.uuid == volume.superblock.uuid;
           });
}

} // namespace

cVolumeRebuild::cVolumeRebuild(const sRebuildContext &context, sVolumeRec &volume, uint32_t stamp)
    : context_(context), found_(context.found), volume_(volume), geometry_(volume.Geometry()), stamp_(stamp)
{
}

// --- What belongs to the volume

// Version 5 says where it belongs. Before that, all is taken that is not known to be foreign.
std::optional<cVolumeRebuild::sInode> cVolumeRebuild::Accept(uint64_t position, sInodeRec &record) const
{
    const std::optional<uint64_t> number = geometry_.InodeAt(position);
    if (!number || record.kind == eInode::None ||
        (record.ownNumber != 0 ? record.ownNumber != *number : IsForeign(position)))
        return std::nullopt;
    return sInode{*number, position, record};
}

// Whether what lies here belongs to another volume, such as one in an image file. What the folder tree leads
// to never does, even within an image: that was deleted, and its space used again.
bool cVolumeRebuild::IsForeign(uint64_t position) const
{
    if (isInTree_ || Covers(chunkEnds_, position))
        return false;
    if (const uint32_t *owner = context_.clusterOwners.Find(position / kInodeCluster))
        return *owner != stamp_;
    return Covers(imageEnds_, position) ||
           std::ranges::any_of(scattered_, [at = static_cast<int64_t>(position)](const sXfsGeometry *image) {
               return at >= image->start && at < image->GetEnd();
           });
}

bool cVolumeRebuild::Accepts(uint64_t sector, const sDirBlockRec &block) const
{
    const uint64_t offset = sector * kBlockSize - static_cast<uint64_t>(geometry_.start);
    return block.owner != 0 ? block.ownSector == offset / kBlockSize
                            : offset % geometry_.blockSize == 0 && !IsForeign(sector * kBlockSize);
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
    if (const sLoggedFileRec *logged = FindInLog(record))
        return MapXfsExtents(logged->extents, geometry_, size);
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

// A deleted inode has lost its size, and behind its extents there may be some of an earlier file. A log that
// has the deletion also has the last changes before it.
const sLoggedFileRec *cVolumeRebuild::FindInLog(const sInodeRec &deleted) const
{
    const sLoggedFileRec *file = found_.loggedFiles->Find({deleted.ownNumber, deleted.generation - 1});
    const bool isKnown = deleted.kind == eInode::EMDelObj && file && file->volume == deleted.volume &&
                         file->size != 0 && !file->extents.IsEmpty() &&
                         file->extents.Size() / kXfsExtentSize == file->extentCount &&
                         found_.loggedFiles->contains({deleted.ownNumber, deleted.generation});
    return isKnown ? file : nullptr;
}

sDirBlockRec *cVolumeRebuild::FindFirstDirBlock(const cExtentMap &runs) const
{
    const int64_t position = runs.MapOffset(0);
    return position == kSparse ? nullptr
                               : found_.dirBlocks->Find(static_cast<uint64_t>(position / kBlockSize));
}

// A later piece of an image may put its start anywhere, also before that of this volume.
std::vector<const sVolumeRec *> cVolumeRebuild::FindScatteredImages(const std::vector<sVolumeRec> &volumes)
{
    std::vector<const sVolumeRec *> images;
    for (const sVolumeRec &other : volumes) {
        const sXfsGeometry &place = other.Geometry();
        const bool overlaps = place.start < geometry_.GetEnd() && place.GetEnd() > geometry_.start;
        if ((other.isDisplaced ? overlaps : StartsInside(place, geometry_)) &&
            other.superblock.uuid != volume_.superblock.uuid && IsScattered(other, volumes)) {
            images.push_back(&other);
            scattered_.push_back(&place);
        }
    }
    return images;
}

// The pieces of an image lie anywhere, so a volume that is read from its first byte on has other files' data.
std::vector<const sVolumeRec *> cVolumeRebuild::FindImages(const std::vector<sVolumeRec> &volumes)
{
    std::vector<const sVolumeRec *> images = FindScatteredImages(volumes);
    cTreeMap<int64_t, const sVolumeRec *> inside;
    for (const sVolumeRec &other : volumes) {
        if (StartsInside(other.Geometry(), geometry_))
            inside[other.Geometry().start] = &other;
    }
    if (inside.empty())
        return images;
    ForEachInode([&](const sInode &inode) {
        const sInodeRec &record = inode.record;
        if (!record.IsFile() && !record.IsDeletedObject())
            return;
        const auto runs = MapData(inode, record.IsFile() ? std::optional(record.size) : std::nullopt);
        if (!runs)
            return;
        for (const sExtent &run : runs->GetExtents()) {
            const auto end = inside.FindCeil(run.volumeOffset + static_cast<int64_t>(run.length));
            for (auto at = inside.FindCeil(run.volumeOffset); !run.IsSparse() && at != end; ++at) {
                if (IsImageOf(*runs, *at->second)) {
                    images.push_back(at->second);
                    AddRanges(imageEnds_, *runs);
                }
            }
        }
    });
    return images;
}

// Of a file in which the volume starts: an image begins with that, or with a partition table. A stale inode
// may lead to a real volume by chance; but its file is too short to hold that, and the copies of the
// superblock stand in their places.
bool cVolumeRebuild::IsImageOf(const cExtentMap &file, const sVolumeRec &volume) const
{
    const sXfsGeometry &geometry = volume.Geometry();
    if (volume.IsConfirmed() && file.GetEnd() / geometry.blockSize < geometry.blockCount)
        return false;
    std::array<uint8_t, kBlockSize> first;
    return file.MapOffset(0) == geometry.start ||
           (context_.read(file.MapOffset(0), first) && cByteView(first).U16(510) == 0xAA55);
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

bool cVolumeRebuild::PutTree()
{
    const bool isMounted = volume_.origin == eOrigin::Mounted;
    if (const cVRFSObjPtr *table = isMounted ? Store().FindObject(kInodesId) : nullptr)
        AddRanges(chunkEnds_, table->GetRunList());
    isInTree_ = true;
    PutOwnFiles();

    const std::optional<sInode> root = FindInode(Store().GetRootId());
    if (root && root->record.IsLiveFolder())
        EmitFolder(*root);
    isInTree_ = false;
    // A root that has lost its entries does not tell what is alive.
    hasWalkedTree_ = isMounted || (root && root->record.IsLiveFolder() &&
                                   (root->record.IsLocalFolder() || !folderRuns_.empty()));
    return !isStopped_;
}

bool cVolumeRebuild::PutFolders()
{
    ForEachInode([&](const sInode &inode) {
        if (inode.record.IsLiveFolder())
            EmitFolder(inode);
    });
    ForEachInode([&](const sInode &inode) {
        const auto runs = inode.record.IsDeletedObject() ? MapData(inode, kXfsFolderDataEnd) : std::nullopt;
        if (inode.record.kind == eInode::LclDelFolder || (runs && FindFirstDirBlock(*runs)))
            EmitFolder(inode);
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
    FlagObjects(Store().GetObjects());
    Store().LinkObjectsIntoTree(nullptr);
    LinkLiveFolders(Store());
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

void cVolumeRebuild::EmitFolder(const sInode &folder)
{
    EmitInode(folder);
    EmitEntries();
}

void cVolumeRebuild::EmitEntries()
{
    for (; !ahead_.empty(); ahead_.pop_front()) {
        const sEntries from = ahead_.front();
        for (cByteView packed = from.packed; !packed.IsEmpty() && !isStopped_;)
            EmitEntry(UnpackEntry(packed), from);
    }
}

void cVolumeRebuild::EmitEntry(const sXfsDirEntry &entry, const sEntries &from)
{
    const std::optional<sInode> inode = FindInode(entry.inode);
    if (inode && !from.isOfLiveFolder) {
        // Deleting a file changes its folder too. The entry is that of an earlier file with this number.
        if (inode->record.IsDeleted() && inode->record.changed > uint64_t{from.changed} + 1)
            return;
        if (inode->record.IsDeletedObject() ||
            (inode->record.IsFile() && from.trust == eDirEntry::Secondary)) {
            claims_.push_back({entry.inode, from.folder, entry.name});
            return;
        }
    }
    if ((AddDirEntry(entry, from) || from.isOfLiveFolder) && inode)
        EmitInode(*inode, {from.folder, _guardchar<char>(entry.name)});
}

void cVolumeRebuild::EmitSalvaged()
{
    for (EmitEntries(); !salvaged_.empty() || !claims_.empty(); EmitEntries()) {
        if (salvaged_.empty())
            EmitClaims();
        std::ranges::move(std::exchange(salvaged_, {}), std::back_inserter(ahead_));
    }
}

// Of a deleted file, whose number another one had before: its content begins as no file of that name does.
bool cVolumeRebuild::IsNameOfAnother(const sClaim &claim) const
{
    const cFileByTypeInfoProvider *types = context_.fileTypes;
    const std::optional<sInode> inode = types ? FindInode(claim.inode) : std::nullopt;
    const auto runs = inode && inode->record.IsDeletedObject() ? MapData(*inode, std::nullopt) : std::nullopt;
    const int64_t place = runs ? runs->MapOffset(0) : kSparse;
    const uint32_t type = place == kSparse ? 0 : types->GetTypeAt(static_cast<uint64_t>(place) / kBlockSize);
    const _guardchar<char16_t> name = Utf8ToWideText(claim.name);
    return type != 0 && types->TypeIdByFileName(name) != 0 &&
           !IsCompatible(name, types->GetExtensionById(type));
}

// On a volume that was long in use, the entries of several files have the same inode number, and nothing
// tells which was the last: that file gets no name, rather than another's. A name that is part of all others
// is taken for the final one of a file that was renamed ("a.zip.part").
void cVolumeRebuild::EmitClaims()
{
    std::vector<sClaim> claims = std::exchange(claims_, {});
    std::erase_if(claims, [this](const sClaim &claim) { return IsNameOfAnother(claim); });
    std::ranges::stable_sort(claims, {},
                             [](const sClaim &claim) { return std::pair(claim.inode, claim.name.size()); });
    for (auto first = claims.begin(), end = first; first != claims.end() && !isStopped_; first = end) {
        end = std::find_if(first, claims.end(),
                           [&](const sClaim &claim) { return claim.inode != first->inode; });
        sClaim agreed = *first;
        if (std::any_of(first, end, [&](const sClaim &claim) {
                return claim.name.find(agreed.name) == claim.name.npos;
            })) {
            contested_.insert(agreed.inode);
            agreed.name = {};
            if (std::any_of(first, end, [&](const sClaim &claim) { return claim.folder != agreed.folder; }))
                agreed.folder = kNoObject;
        } else if (contested_.contains(agreed.inode)) {
            continue;
        }
        const std::optional<sInode> inode = FindInode(agreed.inode);
        if (inode && AddDirEntry({agreed.inode, agreed.name}, {agreed.folder, {}, eDirEntry::Secondary}))
            EmitInode(*inode, {agreed.folder, _guardchar<char>(agreed.name)});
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
    if (isInTree_ && record.ownNumber == 0)
        context_.clusterOwners[inode.position / kInodeCluster] = stamp_;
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

// Its first block tells what it was. A file that the log has forgotten ends with its last block.
bool cVolumeRebuild::PutDeletedObject(const sInode &inode, const sVRFSEntry &entry)
{
    std::optional<cExtentMap> runs = MapData(inode, std::nullopt);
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
    if (const sLoggedFileRec *logged = FindInLog(inode.record))
        runs = MapData(inode, logged->size);
    else if (runs->GetEnd() == 0 || runs->GetEnd() / kBlockSize > context_.sourceSectors)
        return false;
    return runs && Store().PutFile(inode.number, entry, *runs);
}

bool cVolumeRebuild::PutLink(const sInode &inode, const sVRFSEntry &entry, std::string_view target)
{
    return Store().PutSymbolicLink(inode.number, entry, target, eFsTarget::Unknown);
}

void cVolumeRebuild::TakeEntries(const sInode &folder, cByteView live, cByteView salvaged)
{
    const eDirEntry trust = folder.record.IsDeleted() ? eDirEntry::Secondary : eDirEntry::Primary;
    // An inode that only looks alive was not written again, and does not have its last time.
    const bool isLive = !CountsAsDeleted(folder);
    const uint32_t changed = isLive || folder.record.IsDeleted() ? folder.record.changed : UINT32_MAX;
    ahead_.push_back({folder.number, live, trust, isLive, changed});
    if (!salvaged.IsEmpty())
        salvaged_.push_back({folder.number, salvaged, eDirEntry::Secondary, false, changed});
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

// A copy can get the blocks of its original, and only what is written to one of the two later gets others. So
// where an existing file has the same blocks as a deleted one, at the same places, they still hold the data
// of both, if it was not changed since the deletion. When that was is not always known; then it must not have
// been changed since it was made.
void cVolumeRebuild::FindSharedBlocks(std::span<const cVRFSObjPtr *const> objects)
{
    const auto shiftOf = [](const sExtent &run) {
        return run.IsSparse() ? kSparse : run.volumeOffset - static_cast<int64_t>(run.fileOffset);
    };
    struct sOriginal {
        sInode inode;
        std::vector<sExtent> runs = {}; // those with one shift, in the order of the file
    };
    std::map<int64_t, std::map<uint64_t, sOriginal>> deleted; // by shift, then by inode
    for (const cVRFSObjPtr *object : objects) {
        const std::optional<sInode> inode =
            (object->flags & vrfs_flag::kDeleted) != 0 ? FindInode(object->GetId()) : std::nullopt;
        if (!inode || inode->record.ownNumber == 0)
            continue;
        const cExtentMap runs = object->GetRunList();
        for (const sExtent &run : runs.GetExtents()) {
            if (!run.IsSparse())
                deleted[shiftOf(run)].try_emplace(inode->number, *inode).first->second.runs.push_back(run);
        }
    }
    if (deleted.empty())
        return;
    for (const cVRFSObjPtr *object : objects) {
        const cExtentMap runs = object->GetRunList();
        const auto position = geometry_.PositionOfInode(object->GetId());
        std::array<uint8_t, kBlockSize> bytes;
        const sXfsInode copy{bytes};
        if ((object->flags & vrfs_flag::kDeleted) != 0 || !position ||
            std::ranges::none_of(runs.GetExtents(),
                                 [&](const sExtent &run) { return deleted.contains(shiftOf(run)); }) ||
            !context_.read(*position, bytes) || !copy.IsValid() || !copy.HasSharedBlocks())
            continue;
        for (const sExtent &run : runs.GetExtents()) {
            const auto originals = deleted.find(shiftOf(run));
            if (originals == deleted.end())
                continue;
            for (const auto &[number, original] : originals->second) {
                const sInodeRec &record = original.inode.record;
                const int64_t deletion =
                    record.IsDeleted() ? int64_t{record.changed} : copy.GetTime(sXfsInode::kCreated) + 1;
                if (copy.GetTime(sXfsInode::kChanged) > deletion)
                    continue;
                auto old = std::ranges::upper_bound(original.runs, run.fileOffset, {}, &sExtent::End);
                for (; old != original.runs.end() && old->fileOffset < run.End(); ++old) {
                    const uint64_t first = std::max(run.fileOffset, old->fileOffset);
                    const uint64_t last = std::min(run.End(), old->End());
                    sharedBlocks_[number].push_back({.fileOffset = first, .length = last - first});
                }
            }
        }
    }
}

// What is known only when all objects have their names and their places.
void cVolumeRebuild::FlagObjects(std::span<const cVRFSObjPtr *const> objects)
{
    cOccupiedSpace occupied(context_.sourceSectors, geometry_.start, geometry_.blockSize);
    occupied.Mark(folderRuns_);
    // On version 5 a folder block knows its place. Where one still stands, no file was written later.
    for (const auto &[sector, block] : *found_.dirBlocks) {
        const sExtent run{0, static_cast<int64_t>(sector * kBlockSize), block.blockSize};
        if (block.owner != 0 && Accepts(sector, block))
            occupied.Mark(std::span(&run, 1));
    }
    FindSharedBlocks(objects);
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
    FlagOverwritten(objects, occupied);
}

// The files that had an inode one after the other have different generations. Version 5 gives the blocks of a
// deleted file away when the deletion is in the log. So files of one volume that were deleted with one write,
// and share blocks, are copies of each other, and count as one.
uint64_t cVolumeRebuild::OwnerOf(uint64_t number, uint32_t generation) const
{
    const std::optional<sInode> inode = FindInode(number);
    if (!inode || inode->record.ownNumber == 0 || !inode->record.IsDeleted() ||
        inode->record.generation - 1 != generation)
        return std::rotl(number, 32) ^ generation;
    return ~(inode->record.lastWrite ^ std::rotl(uint64_t{inode->record.volume}, 32));
}

void cVolumeRebuild::FlagOverwritten(std::span<const cVRFSObjPtr *const> objects, cOccupiedSpace &occupied)
{
    const std::optional<sInode> root = FindInode(Store().GetRootId());
    const uint32_t own = root ? root->record.volume : cByteView(volume_.superblock.uuid).U32(0);
    cLastOwners owners(occupied);
    for (const cVRFSObjPtr *object : objects) {
        const std::optional<sInode> inode =
            (object->flags & vrfs_flag::kDeleted) != 0 ? FindInode(object->GetId()) : std::nullopt;
        if (!inode)
            continue;
        const sInodeRec &record = inode->record;
        owners.Add({.file = inode->number,
                    .owner = OwnerOf(inode->number, record.generation - record.IsDeleted()),
                    .lastChange = record.lastWrite | (record.volume == own ? kFormatted : 0)},
                   Without(object->GetRunList(), sharedBlocks_[inode->number]));
    }
    AddLoggedFiles(own, owners);
    AddFormatting(owners);
    owners.Flag(Store());
}

// Also those that no object tells of.
void cVolumeRebuild::AddLoggedFiles(uint32_t uuid, cLastOwners &owners) const
{
    for (const auto &[key, file] : *found_.loggedFiles) {
        const auto runs =
            file.volume == uuid ? MapXfsExtents(file.extents, geometry_, file.size) : std::nullopt;
        if (runs)
            owners.Add(
                {.owner = OwnerOf(key.first, key.second), .lastChange = kFormatted | file.extentsWrite},
                *runs);
    }
}

void cVolumeRebuild::AddFormatting(cLastOwners &owners) const
{
    const sXfsSuperblock &superblock = volume_.superblock;
    const auto log = geometry_.PositionOfBlocks(superblock.logStart, superblock.logBlocks);
    cExtentMap formatted;
    for (const sExtent &end : GetBlankedEnds(eFsType::Xfs, geometry_.blockCount * geometry_.blockSize))
        formatted.AppendRun(geometry_.start + end.volumeOffset, end.length);
    if (superblock.logStart != 0 && log)
        formatted.AppendRun(*log, uint64_t{superblock.logBlocks} * geometry_.blockSize);
    owners.Add({.lastChange = kFormatted}, formatted);
}

} // namespace tessaro::xfs_scan
