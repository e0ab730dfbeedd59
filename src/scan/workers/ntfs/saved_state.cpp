// What the worker has seen, for a later session.
//
//   u8   1 when a mounted volume was imported; then its shape, its label, its objects, and a list of its
//        files that have clusters: id u64, version u64 with bit 63 set
//   u32  volumes of the last build, the weakest first: score u64, shape, label. A build finds them again.
//   u32  index blocks: sector u64, folder u64, u32 entries: record u64, flags u32, name space u8, name
//
// Then lists, each behind its length in 8 bytes and in the order of the disk:
//
//   first records of tables    sector u64, record size u32
//   records                    sector, folder, first cluster of the data, record that has the name u64;
//                              number, flags (bit 31: not in use), size u32; 1 when it was used u8, 3 spare
//   first blocks of indexes    sector u64, folder u64
//   boot sectors               sector, place of the table, sectors u64; record size, cluster size u32
//
//   u64  number of records. With bit 63 the notes of state_notes.h follow; without them the lists only tell
//        which sectors are to be read again.
//
// The shape of a volume is its first sector u64, its sectors u64, the place of its table u64, cluster size
// u32, record size u32 and origin u8.

#include "base/date_time.h"
#include "base/text/utf8.h"
#include "scan/store/scan_state.h"
#include "scan/workers/ntfs/ntfs_worker.h"
#include "scan/workers/ntfs/state_notes.h"

#include <algorithm>
#include <map>
#include <optional>

namespace tessaro {

using namespace ntfs_scan;

namespace {

constexpr uint64_t kIsSureVersion = uint64_t{1} << 63;
constexpr uint64_t kNotesFollow = uint64_t{1} << 63;
constexpr uint32_t kIsFolder = 0x1000'0000;
constexpr uint32_t kIsDeleted = 0x8000'0000;

// Keys are written in ascending order, so one that came before is out of it.
class cKeyOrder {
public:
    bool Take(uint64_t key)
    {
        const bool isNext = !last_ || key > *last_;
        last_ = key;
        return isNext;
    }

private:
    std::optional<uint64_t> last_;
};

// --- Volumes

void WriteShape(const sVolumeCandidate &volume, cScanStateWriter &out)
{
    const std::span<const sExtent> pieces = volume.table.GetExtents();
    const uint64_t known = volume.tablePositions.empty() ? 0 : *volume.tablePositions.begin();
    out.Fields(volume.start, volume.sectorCount);
    out.Number(pieces.empty() ? known
                              : static_cast<uint64_t>(pieces.back().volumeOffset) - pieces.back().fileOffset,
               8);
    out.Fields(volume.clusterSize, volume.recordSize, static_cast<uint8_t>(volume.origin));
    out.ShortText(WideToUtf8Text(volume.label));
}

void ReadShape(sVolumeCandidate &volume, cScanStateReader &in)
{
    in.Fields(volume.start, volume.sectorCount);
    volume.tablePositions.insert(in.Number(8));
    in.Fields(volume.clusterSize, volume.recordSize);
    volume.origin = static_cast<eOrigin>(in.Number(1));
    volume.label = Utf8ToWideText(in.ShortText());
}

bool WriteImported(const sVolumeCandidate &volume, cVFSRSharedMemoryStorageV4 &store, cScanStateWriter &out)
{
    WriteShape(volume, out);
    store.LinkObjectsIntoTree(nullptr);
    if (VRFSSaveState(store, out) != eScanState::Done)
        return false;
    std::vector<sVersion> versions = volume.tableVersions;
    std::erase_if(versions, [&store](const sVersion &version) {
        const cVRFSObjPtr *file = store.FindObject(version.id);
        return !file || (file->GetRunList().GetExtents().empty() &&
                         file->GetTransform().id != eVRFSTransform::WindowsDedup);
    });
    out.Records(versions,
                [&out](const sVersion &file) { out.Fields(file.id, file.version | kIsSureVersion); });
    return true;
}

bool ReadImported(sVolumeCandidate &volume, cVFSRSharedMemoryStorageV4 &store, cScanStateReader &in)
{
    ReadShape(volume, in);
    if (volume.origin != eOrigin::Mounted || !AreNtfsSizes(volume.clusterSize, volume.recordSize) ||
        VRFSLoadState(store, in) != eScanState::Done)
        return false;
    cKeyOrder order;
    return in.Records(16, [&](cByteView file) {
        volume.tableVersions.push_back({file.U64(0), file.U64(8) & ~kIsSureVersion});
        return order.Take(file.U64(0));
    });
}

// In place of the notes: the objects of a volume tell nearly as much.
void InferNotes(sVolumeCandidate &volume, const cVFSRSharedMemoryStorageV4 &store)
{
    if (const cVRFSObjPtr *mirror = store.FindObject(1); mirror && mirror->GetCreateTime() != kNoTime)
        volume.formatted = FileTimeFromSeconds(mirror->GetCreateTime());
    const cVRFSObjPtr *table = store.FindObject(0);
    const cExtentMap pieces = table ? table->GetRunList() : cExtentMap();
    for (const sExtent &piece : pieces.GetExtents()) {
        if (!piece.IsSparse())
            volume.table.InsertRun(piece.fileOffset, piece.volumeOffset, piece.length);
    }
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        if (object->IsFolder() && object->GetId() < kNextVersion)
            volume.folders[object->GetId()] = object->GetId();
    }
}

void RestoreDerived(sVolumeCandidate &volume, const cVFSRSharedMemoryStorageV4 &store)
{
    volume.AddTablePositions();
    for (const auto &[reference, id] : std::map(volume.folders.begin(), volume.folders.end())) {
        if (const cVRFSObjPtr *folder = store.FindObject(id);
            folder && folder->IsFolder() && folder->GetName().empty())
            volume.lostFolders.push_back({reference, id});
    }
}

// --- What was seen in the sectors

struct sIndexChild {
    uint32_t flags;
    uint8_t nameSpace;
    _guardchar<char> name;
};
using cIndexChildren = std::map<uint64_t, sIndexChild>; // by the number of their record

// Only the folders of an index are kept in memory, for all its entries would take as much again as the
// records. Nothing when the block does not read any more.
cIndexChildren ReadChildren(cBaseIO &disk, uint64_t sector)
{
    constexpr uint32_t kLargestBlock = 128 << 10;
    std::vector<uint8_t> bytes(kBlockSize);
    ReadBytesTolerant(disk, sector * kBlockSize, bytes);
    bytes.resize(std::min(cByteView(bytes).U32(32), kLargestBlock) + 24);
    bytes.resize(ReadBytesTolerant(disk, sector * kBlockSize, bytes));

    std::vector<uint8_t> block;
    cIndexChildren children;
    for (const cNtfsIndexEntry &entry : CopyIndexBlock(bytes, block).value_or(cNtfsIndexEntries({}))) {
        const cNtfsFileName name = entry.GetFileName();
        const auto known = children.find(entry.GetRecord());
        if (known == children.end() || name.GetNameSpace() < known->second.nameSpace)
            children[entry.GetRecord()] = {name.GetBytes().U32(56), name.GetNameSpace(),
                                           WideToUtf8Text(name.GetName())};
    }
    return children;
}

void WriteIndexes(const cFoundStructures &found, cBaseIO &disk, cScanStateWriter &out)
{
    std::multimap<uint64_t, const sFoundFolder *> folders; // by the sector of their index
    for (const sFoundFolder &folder : found.folders)
        folders.emplace(folder.sector, &folder);
    out.Number(found.indexes.size(), 4);
    for (const sFoundIndex &index : found.indexes) {
        cIndexChildren children = ReadChildren(disk, index.sector);
        for (auto [folder, end] = folders.equal_range(index.sector); folder != end; ++folder)
            children.try_emplace(
                RecordNumberOf(folder->second->folder),
                sIndexChild{kIsFolder, cNtfsFileName::Win32, _guardchar<char>(folder->second->name)});
        out.Fields(index.sector, RecordNumberOf(index.folder));
        const auto write = [&out](const auto &child) {
            out.Fields(child.first, child.second.flags, child.second.nameSpace);
            out.ShortText(child.second.name);
        };
        out.Records(children, write, 4);
    }
}

// All ones when the record tells of a later piece of the data.
uint64_t SavedClusterOf(const cFoundRecords &records, const sFoundRecord &record)
{
    const auto data =
        records.FindPart(record, record.Is(sFoundRecord::kIsFolder) ? sFoundPart::Index : sFoundPart::Data);
    return data && data->firstVcn != 0 ? UINT64_MAX : records.FirstClusterOf(record);
}

void WriteRecords(const cFoundRecords &records, cScanStateWriter &out)
{
    std::map<uint64_t, uint32_t> holders; // records with names, by those that they extend
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        if (records[i].Is(sFoundRecord::kIsExtension) && records.FindPart(records[i], sFoundPart::Name))
            holders.emplace(records[i].owner, records[i].number);
    }
    out.Number(records.GetCount(), 8);
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        const sFoundRecord &record = records[i];
        const std::optional<sFoundPart> name = records.FindPart(record, sFoundPart::Name);
        const auto holder = record.owner == 0 ? holders.find(record.Reference()) : holders.end();
        out.Number(record.sector, 8);
        out.Number(name ? RecordNumberOf(name->folder) : kRootNumber, 8);
        out.Number(name ? SavedClusterOf(records, record) : 0, 8);
        out.Number(holder == holders.end() ? 0 : holder->second, 8);
        out.Number(record.number, 4);
        out.Number(name ? name->flags | (record.Is(sFoundRecord::kInUse) ? 0 : kIsDeleted) : 0, 4);
        out.Number(record.Size(), 4);
        out.Number(record.volume != sFoundRecord::kNoVolume, 4);
    }
}

void WriteLists(const cFoundStructures &found, cBaseIO &disk, cScanStateWriter &out)
{
    WriteIndexes(found, disk, out);
    out.Records(found.tables,
                [&out](const sFoundTable &table) { out.Fields(table.sector, table.recordSize); });
    WriteRecords(found.records, out);

    std::vector<sFoundIndex> first = found.indexes;
    std::erase_if(first, [](const sFoundIndex &index) { return !index.isFirst; });
    out.Records(first,
                [&out](const sFoundIndex &index) { out.Fields(index.sector, RecordNumberOf(index.folder)); });
    std::vector<sFoundBootSector> starts = found.bootSectors;
    std::erase_if(starts, [](const sFoundBootSector &boot) { return !boot.hasLoader; });
    out.Records(starts, [&out](const sFoundBootSector &boot) {
        out.Fields(boot.sector, boot.sector * kBlockSize + boot.geometry.mftOffset, boot.sectorCount,
                   boot.geometry.recordSize, boot.geometry.clusterSize);
    });
}

// Of things whose first eight bytes are their sector, each of `width` bytes.
bool ReadSectors(cScanStateReader &in, size_t width, std::vector<uint64_t> &sectors)
{
    cKeyOrder order;
    return in.Records(width, [&](cByteView record) {
        sectors.push_back(record.U64(0));
        return order.Take(record.U64(0));
    });
}

bool ReadIndexes(cScanStateReader &in, std::vector<uint64_t> &sectors)
{
    cKeyOrder order;
    const auto readIndex = [&] {
        sectors.push_back(in.Number(8));
        in.Number(8);
        cKeyOrder folders;
        const auto skipChild = [&] {
            const bool isNext = folders.Take(in.Number(8));
            in.Number(5);
            in.ShortText();
            return isNext;
        };
        return order.Take(sectors.back()) && in.Records(skipChild, 4);
    };
    return in.Records(readIndex, 4);
}

// The sectors where structures stand, in ascending order.
bool ReadLists(cScanStateReader &in, std::vector<uint64_t> &sectors)
{
    std::vector<uint64_t> known; // are among the others
    if (!ReadIndexes(in, sectors) || !ReadSectors(in, 12, known) || !ReadSectors(in, 48, sectors) ||
        !ReadSectors(in, 16, known) || !ReadSectors(in, 32, sectors))
        return false;
    std::ranges::sort(sectors);
    return std::ranges::adjacent_find(sectors) == sectors.end();
}

} // namespace

bool cVRFSUniScanWorkerNTFS::SaveState(cFileIOTarget &stream) const
{
    if (!source_ || stage_ == eStage::UsedUp)
        return false;
    cScanStateWriter out(stream);
    out.Number(imported_.has_value(), 1);
    if (imported_ && !WriteImported(imported_->candidate, imported_->result->GetStore(), out))
        return false;

    std::multimap<uint64_t, const sVolumeCandidate *> byScore;
    for (const sVolume &volume : volumes_)
        byScore.emplace(volume.candidate.score, &volume.candidate);
    out.Number(byScore.size(), 4);
    for (const auto &[score, candidate] : byScore) {
        out.Number(score, 8);
        WriteShape(*candidate, out);
    }
    WriteLists(found_, *disk_, out);
    out.Number(found_.records.GetCount() | kNotesFollow, 8);
    WriteNotes(found_, out);
    if (imported_)
        WriteNotes(imported_->candidate, out);
    return out.Finish();
}

bool cVRFSUniScanWorkerNTFS::LoadState(cFileIOTarget &stream)
{
    if (!source_)
        return false;
    cScanStateReader in(stream);
    stage_ = eStage::Scanning;
    imported_.reset();
    volumes_.clear();
    found_.Clear();
    if (in.Number(1) != 0 &&
        (!BeginImport() || !ReadImported(imported_->candidate, imported_->result->GetStore(), in))) {
        imported_.reset();
        return false;
    }
    for (uint64_t left = in.Number(4); left > 0 && !in.HasFailed(); --left) {
        sVolumeCandidate &candidate = volumes_.emplace_back().candidate;
        candidate.score = in.Number(8);
        ReadShape(candidate, in);
    }
    std::vector<uint64_t> sectors;
    if (!ReadLists(in, sectors))
        return false;

    if ((in.Number(8) & kNotesFollow) != 0) {
        if (!ReadNotes(found_, in) || (imported_ && !ReadNotes(imported_->candidate, in))) {
            found_.Clear();
            return false;
        }
    } else if (!in.HasFailed()) {
        ReadAgain(sectors);
        if (imported_)
            InferNotes(imported_->candidate, imported_->result->GetStore());
    }
    if (imported_)
        RestoreDerived(imported_->candidate, imported_->result->GetStore());
    ResetOccupiedSpace();
    return !in.HasFailed();
}

} // namespace tessaro
