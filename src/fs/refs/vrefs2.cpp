// The superblock       0  "SUPB"       12  u32  signature of the volume     32  u64  30
//                     80  16 bytes: identifier of the volume               192  2 x u64  the checkpoints
// A checkpoint         0  "CHKP"       16  u64  its version                 32  u64  its own cluster
//                    120  u32  flags
//                    148  for each table an u32: where the reference to its root stands. With the flag 0x200,
//                         where that list stands
// A row of the        16  u64  first cluster     34  u8  2: all are free; 1: a bitmap follows
// allocation table    24  u64  clusters          40  a bit for each, set where it is used

#include "fs/refs/vrefs2.h"

#include "base/text/letter_case.h"

#include <algorithm>

namespace tessaro {
namespace {

using eKind = sReFsEntry::eKind;

// Of the entries of one of the caches.
constexpr size_t kMostRemembered = size_t{1} << 20;

// In the list of a checkpoint.
enum eRoot { kObjectTable = 0, kAllocationTable = 1, kContainerTableCopy = 7, kContainerTable = 8 };

// The list holds offsets of four bytes each, and these count from the start of the checkpoint, not
// of the list. Without the flag, root 8 is found through the number at 148 + 4 * 8 = 180.
cReFsPageRef RootOf(cByteView checkpoint, eRoot root)
{
    const cByteView list = checkpoint.Sub((checkpoint.U32(120) & 0x200) != 0 ? checkpoint.U32(148) : 148);
    return ReadReFs3PageRef(checkpoint.Sub(list.U32(uint64_t{4} * root)));
}

// The first sector of the superblock; empty when this is no volume for us.
std::vector<uint8_t> ReadSuperblock(cBaseIO &volume, const std::optional<sReFsBootSector> &boot,
                                    uint64_t cluster)
{
    std::vector<uint8_t> bytes(kBlockSize);
    const cByteView head(bytes);
    const uint64_t size = boot && boot->majorVersion >= 3 ? boot->clusterSize : 0;
    if (!cReFs3Tables::IsClusterSize(size) ||
        !volume.ReadBytesExact(bytes.data(), cluster * size, kBlockSize) || !head.StartsWith("SUPB") ||
        head.U64(32) != cluster)
        bytes.clear();
    return bytes;
}

_guardchar<char16_t> LinkTargetOf(cByteView reparse)
{
    const bool isJunction = reparse.U32(12) == cReFs3Tables::kJunctionTag;
    const size_t start = isJunction ? 36 : 32;
    const size_t length = reparse.U16(isJunction ? 26 : 20);
    return reparse.Has(start, length) ? reparse.Sub(start, length).WideText() : std::u16string();
}

// "C:\a\b" becomes "/a/b".
void MakePathInVolume(_guardchar<char16_t> &path)
{
    if (path.size() >= 2 && path[1] == u':' && FoldCharLower(path[0]) >= u'a' &&
        FoldCharLower(path[0]) <= u'z')
        path.erase(0, 2);
    std::ranges::replace(path, u'\\', u'/');
}

} // namespace

// The names and the places of moved records start empty in a copy and are gathered again on
// demand. scatteredPages_ and knowsAllPages_ go together: with the flag alone, the copy would take
// an empty map for a full one and lose rows of scattered pages.
cVReFS2::cVReFS2(const cVReFS2 &other)
    : cVReFSFamily(other), cVFSwithMSDedup(other), tables_(other.tables_), signature_(other.signature_),
      scatteredPages_(other.scatteredPages_), knowsAllPages_(other.knowsAllPages_)
{
    // The copied tables still point at the disk of the other object; from here on they read
    // through this one's own.
    tables_.place.disk = Metadata();
}

// --- Mounting

bool cVReFS2::Probe(cBaseIO &volume, const sPartRecord & /*record*/)
{
    return !ReadSuperblock(volume, ReadReFsBootSector(volume), kSuperblock).empty();
}

// The order matters: the checkpoints cannot be found without the size of a cluster, GetPlace needs
// that size and blockCount_, and the roots come from a checkpoint. HasDedupChunkStore is given the
// whole reader, so it comes after all tables are set.
bool cVReFS2::MountVolume()
{
    const std::optional<sReFsBootSector> boot = ReadReFsBootSector(*Metadata());
    const std::vector<uint8_t> bytes = ReadSuperblock(*Metadata(), boot, kSuperblock);
    const cByteView superblock(bytes);
    if (superblock.IsEmpty())
        return false;
    tables_.clusterSize = static_cast<uint32_t>(boot->clusterSize);
    // Sectors of 512 bytes become whole clusters: with clusters of 4096 bytes, 8003 sectors make
    // 1000 clusters, and the last 3 are not counted.
    blockCount_ = boot->sectorCount / (tables_.clusterSize / kBlockSize);
    tables_.place = GetPlace();
    signature_ = superblock.U32(12);
    std::ranges::copy(superblock.Sub(80, identifier_.size()), identifier_.begin());

    // They are written in turn.
    const std::vector<uint8_t> first = ReadCheckpoint(superblock.U64(192));
    const std::vector<uint8_t> second = ReadCheckpoint(superblock.U64(200));
    // The higher version wins, and the first one on a tie. The view looks into one of the two
    // vectors, which therefore have to live as long as it does.
    const cByteView checkpoint =
        first.empty() || cByteView(second).U64(16) > cByteView(first).U64(16) ? second : first;
    if (checkpoint.IsEmpty())
        return false;
    // Collected apart from tables_. When the first table is incomplete, its good rows stay and the
    // copy adds its own; mounting fails here only if neither can be read in full.
    cContainerMap containers(tables_.clusterSize);
    if (!ReadContainerTable(RootOf(checkpoint, kContainerTable), containers) &&
        !ReadContainerTable(RootOf(checkpoint, kContainerTableCopy), containers))
        return false;
    tables_.containers = std::move(containers);
    tables_.objectTable = RootOf(checkpoint, kObjectTable);
    allocationTable_ = RootOf(checkpoint, kAllocationTable);
    hasChunkStore_ = HasDedupChunkStore(*this);
    return true;
}

// Empty unless it is one.
std::vector<uint8_t> cVReFS2::ReadCheckpoint(uint64_t cluster) const
{
    const uint32_t size = tables_.clusterSize;
    std::vector<uint8_t> bytes(cReFs3Tables::PageSizeFor(size));
    if (cluster >= cExtentMap::kLongest / size)
        return {};
    bytes.resize(ReadBytesTolerant(*Metadata(), cluster * size, bytes));
    if (bytes.size() < size || !cByteView(bytes).StartsWith("CHKP") || cByteView(bytes).U64(32) != cluster)
        return {};
    return bytes;
}

// Adds the rows that can be read. False when there are others.
bool cVReFS2::ReadContainerTable(const cReFsPageRef &root, cContainerMap &containers) const
{
    bool isSound = true;
    const eListing ended = tables_.WalkTree(root, {}, [&](const cReFsRow &row, const sReFsPage *) {
        const std::optional<sContainerRun> run = ReadContainerRow(row);
        if (run)
            containers.Add(*run);
        isSound = isSound && run;
        return true;
    });
    return isSound && ended == eListing::Complete;
}

std::optional<sFreeSpaceHolder> cVReFS2::CreateFreeSpaceInfo(cProgressNotifyTarget * /*progress*/,
                                                             const sFreeSpaceOptions & /*options*/)
{
    // All starts as used, so a cluster that no row describes is not offered as free.
    std::optional<sFreeSpaceHolder> space = CreateSpace(blockCount_, tables_.clusterSize, true);
    if (!space)
        return std::nullopt;
    const auto copyBits = [&](const cReFsRow &row, const sReFsPage *) {
        const cByteView bytes = row.Bytes();
        const uint64_t first = bytes.U64(16);
        const uint64_t count = bytes.U64(24);
        // first is known to be below blockCount_ when the subtraction is made, so it cannot wrap,
        // while first + count could. Multiples of 8 let the bitmap be copied by whole bytes: first
        // 64 and count 32 fill 4 bytes from byte 8.
        if (first >= blockCount_ || count == 0 || count > blockCount_ - first || (first | count) % 8 != 0)
            return false;
        // Free wins over the bitmap: a 3 at byte 34 clears the range and copies nothing, and a 0
        // leaves it used.
        const bool hasBitmap = (bytes.U8(34) & 3) == 1;
        if ((bytes.U8(34) & 2) != 0)
            space->used.SetRange(first, count, false);
        if (hasBitmap)
            std::ranges::copy(bytes.Sub(40, count / 8), space->used.Bytes().data() + first / 8);
        // False stops the walk, so a row too short for its bitmap costs the whole answer, not just
        // its own range.
        return !hasBitmap || bytes.Has(40, count / 8);
    };
    if (tables_.WalkTree(allocationTable_, {.tables = {33}, .endsAtDamage = true}, copyBits) !=
        eListing::Complete)
        return std::nullopt;
    return space;
}

// --- Folders

void cVReFS2::ReadParentLink(const sReFsEntry &ownRecord, cFSObject &folder)
{
    folder.parentId = IdOfReFsFolder(tables_.FindParent(ownRecord).value_or(kReFsRootFolder));
}

// Only its parent knows it.
void cVReFS2::FindName(cFSObject &folder)
{
    // Needs parentId, which ReadParentLink sets before. One walk through the parent keeps the
    // names of all folders met there, so its other children need no walk of their own.
    if (!folderNames_.contains(folder.id)) {
        if (folderNames_.size() > kMostRemembered)
            folderNames_.clear();
        tables_.WalkObjectRoot(folder.parentId / 2, {}, [&](const cReFsRow &row, const sReFsPage *) {
            if (const sReFsEntry entry = ReadReFsEntry(eReFs::Version3, row); entry.kind == eKind::Folder)
                folderNames_.try_emplace(IdOfReFsFolder(entry.folder), entry.GetName());
            return true;
        });
    }
    // A name that was not found is stored as an empty one here, which spares the next call the
    // same walk.
    folder.name = folderNames_[folder.id];
}

// --- Rows by their place

void cVReFS2::NotePage(const sReFsPage &page)
{
    // A page in one piece can be found from its head and is not noted. With parts of 4096 bytes at
    // 40960, 45056, 49152 and 81920, the last is not at 40960 + 12288 = 53248, so each of the four
    // places is noted with the page's reference.
    const std::vector<sExtent> parts = page.GetExtents();
    if (std::ranges::all_of(parts, [&](const sExtent &part) {
            return static_cast<uint64_t>(part.volumeOffset) == page.places[0] + part.fileOffset;
        }))
        return;
    for (const uint64_t place : page.places)
        scatteredPages_[place] = page.ref;
}

// The page of a folder that has the small cluster which begins at this byte. Mostly its head stands just
// before.
std::optional<sReFsPage> cVReFS2::FindPageWith(uint64_t cluster)
{
    const uint64_t size = tables_.clusterSize;
    // Takes the cluster for part 0 to 3 of a page in turn and looks for the head that many
    // clusters before it. The second condition keeps the subtraction from going below zero.
    for (uint64_t part = 0; part < 4 && part * size <= cluster && !scatteredPages_.contains(cluster);
         ++part) {
        std::array<uint8_t, 64> head = {};
        if (!ReadMetadata(cluster - part * size, head) || !cByteView(head).StartsWith("MSB+"))
            continue;
        std::optional<sReFsPage> page = tables_.ReadCheckedPage(ReadReFs3PageRef(cByteView(head).Sub(32)));
        // The head found may belong to a page that now lies elsewhere, so the page read through
        // its reference must have this very cluster as this part.
        if (page && page->places[part] == cluster && page->places[0] == cluster - part * size)
            return page;
    }
    // The costly way: the pages of the folders all pass through NotePage. The flag is set whatever
    // the walk returned, so a damaged volume is not walked again for each miss.
    if (!scatteredPages_.contains(cluster) && !knowsAllPages_) {
        tables_.WalkObjects(kReFsRootFolder, {}, [this](uint64_t id, const cReFsPageRef &root) {
            tables_.WalkTree(root,
                             {.tables = {id}, .onPage = [this](const sReFsPage &page) { NotePage(page); }},
                             [](const cReFsRow &, const sReFsPage *) { return true; });
            return true;
        });
        knowsAllPages_ = true;
    }
    const auto known = scatteredPages_.find(cluster);
    return known == scatteredPages_.end() ? std::nullopt : tables_.ReadCheckedPage(known->second);
}

// A row that goes on behind the end of a small cluster does so in the next cluster of its page, which need
// not be the next one of the volume.
std::vector<uint8_t> cVReFS2::ReadRowAt(uint64_t offset)
{
    const uint32_t size = tables_.clusterSize;
    const auto inCluster = static_cast<uint32_t>(offset % size);
    // With clusters of 4096 bytes, offset 24448 is 3968 bytes into its cluster. A row of more than
    // 128 bytes then comes back empty and is looked up through its page below.
    std::vector<uint8_t> row = ReadPlainRow(offset, size - inCluster);
    if (!row.empty() || size != cReFs3Tables::kSmallCluster)
        return row;
    const std::optional<sReFsPage> page = FindPageWith(offset - inCluster);
    for (uint32_t i = 0; page && i < page->node.GetCount(); ++i) {
        if (const cReFsRow one = page->node.GetRow(i); one.IsValid() && page->PlaceOf(one) == offset)
            row.assign(one.Bytes().begin(), one.Bytes().end());
    }
    return row;
}

// --- Files

std::vector<uint8_t> cVReFS2::ReadMovedRecord(const sReFsEntry &name)
{
    // The first request walks the folder and keeps only places, not bytes. A folder without moved
    // records gets an empty map, so it is not walked again either.
    if (!movedRecords_.contains(name.folder)) {
        std::unordered_map<uint64_t, uint64_t> places;
        tables_.WalkObjectRoot(name.folder, {}, [&](const cReFsRow &row, const sReFsPage *page) {
            if (const sReFsEntry entry = ReadReFsEntry(eReFs::Version3, row);
                entry.kind == eKind::MovedRecord) {
                places[entry.number] = page->PlaceOf(row);
                // Lets ReadRowAt find a scattered page later without a walk through all folders.
                NotePage(*page);
            }
            return true;
        });
        if (movedRecordCount_ > kMostRemembered) {
            movedRecords_.clear();
            movedRecordCount_ = 0;
        }
        movedRecordCount_ += 1 + places.size();
        movedRecords_[name.folder] = std::move(places);
    }
    const auto &places = movedRecords_[name.folder];
    const auto place = places.find(name.number);
    return place == places.end() ? std::vector<uint8_t>() : ReadRowAt(place->second);
}

// The data of a folder are found through its own record, those of a moved file through the moved
// record, and otherwise through the entry itself. A folder whose own record is not found leaves
// the value empty, which gives Lost.
cVReFS2::eReparse cVReFS2::ReadReparsePoint(const sReFsEntry &entry, cFSObject &object)
{
    if (!entry.HasReparsePoint())
        return eReparse::Known;
    std::optional<std::vector<uint8_t>> value;
    if (entry.kind == eKind::Folder)
        FindOwnRecord(entry.folder,
                      [&](const sReFsEntry &record, uint64_t) { value = tables_.FindReparseData(record); });
    else if (entry.kind == eKind::MovedName)
        value = tables_.FindReparseData(ReadReFsEntry(eReFs::Version3, cReFsRow(ReadMovedRecord(entry))));
    else
        value = tables_.FindReparseData(entry);
    if (!value)
        return eReparse::Lost;

    const uint32_t tag = cByteView(*value).U32(12);
    // Asked before the kind turns into Link, since the target and the path below depend on the
    // former kind.
    const bool isFolder = object.IsFolder();
    // A symbolic link may stand for a file or a folder, a junction only for a folder. A
    // deduplicated file stays as it is; an object with another tag is Foreign, and the family
    // leaves it out of its listings.
    if (tag != cReFs3Tables::kSymbolicLinkTag && !(isFolder && tag == cReFs3Tables::kJunctionTag))
        return !isFolder && tag == kDedupReparseTag ? eReparse::Known : eReparse::Foreign;
    object.kind = eFsObject::Link;
    object.target = isFolder ? eFsTarget::Folder : eFsTarget::File;
    object.linkTarget = LinkTargetOf(*value);
    if (isFolder)
        MakePathInVolume(object.linkTarget);
    return eReparse::Known;
}

sReFsData cVReFS2::MapFile(const sReFsEntry &entry)
{
    if (entry.kind != eKind::MovedName)
        return tables_.MapFile(entry, kAnyReFsVersion);
    const std::vector<uint8_t> row = ReadMovedRecord(entry);
    const sReFsEntry record = ReadReFsEntry(eReFs::Version3, cReFsRow(row));
    return record.kind == eKind::MovedRecord ? tables_.MapFile(record, kAnyReFsVersion)
                                             : sReFsData{.size = entry.size};
}

std::unique_ptr<cObjectHandle> cVReFS2::OpenData(sReFsData data)
{
    // Without a chunk store the data go on to the family, which opens only inline bytes and runs
    // and so answers null.
    if (data.form == sReFsData::eForm::Deduplicated && GetDedupStore())
        return GetDedupStore()->OpenDedupObject(*this, Volume(), data.descriptor);
    return cVReFSFamily::OpenData(std::move(data));
}

} // namespace tessaro
