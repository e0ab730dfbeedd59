// What the worker has seen, for a later session. The state tells where structures stand. What they say is
// read from the disk again, which has to be there when somebody wants files from it.
//
//   u8   1 when a mounted volume was taken over; then its shape, its label, its objects and, for each id, how
//        new the file is, with bit 63 set, or which of those that had its number a folder is
//   u32  other volumes, which are found again: score u64, shape, label
//   u32  index blocks: sector u64, folder u64, u32 folders in it: number u64, flags u32, name space u8, name
//
// Then lists, each behind its length in 8 bytes and in the order of the disk:
//
//   first records of tables    sector u64, record size u32
//   records                    sector u64, folder u64, first cluster of the data u64, record that has the
//   name
//                              u64, number u32, flags u32, size u32, u32 that says nothing
//   first blocks of indexes    sector u64, folder u64
//   boot sectors               sector u64, place of the table u64, sectors u64, record size u32, cluster size
//   u32
//
//   u64  number of records
//
// The shape of a volume is its first sector u64, its sectors u64, the place of its table u64, cluster size
// u32, record size u32 and origin u8.

#include "base/text/utf8.h"
#include "scan/store/scan_state.h"
#include "scan/workers/ntfs/ntfs_worker.h"

#include <algorithm>
#include <bit>
#include <map>
#include <optional>

namespace tessaro {

using namespace ntfs_scan;

namespace {

constexpr uint64_t kIsFile = uint64_t{1} << 63;
constexpr uint32_t kIsFolder = 0x1000'0000;
constexpr uint32_t kIsDeleted = 0x8000'0000;
constexpr uint64_t kShapeSize = 33;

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

// --- The mounted volume

void WriteVolume(const sVolumeCandidate &volume, cScanStateWriter &out)
{
    out.Number(volume.start, 8);
    out.Number(volume.sectorCount, 8);
    out.Number(volume.tablePositions.empty() ? 0 : *volume.tablePositions.begin(), 8);
    out.Number(volume.clusterSize, 4);
    out.Number(volume.recordSize, 4);
    out.Number(static_cast<uint64_t>(volume.origin), 1);
    out.ShortText(WideToUtf8Text(volume.label));

    volume.result->GetStore().LinkObjectsIntoTree(nullptr);
    VRFSSaveState(volume.result->GetStore(), out);
    std::map<uint64_t, uint64_t> versions;
    for (const sVersion &file : volume.tableVersions)
        versions[file.id] = file.version | kIsFile;
    for (const auto &[reference, id] :
         volume.folders) { // a deleted one may have two, of which the first is sure
        uint64_t &sequence = versions.try_emplace(id, reference >> 48).first->second;
        sequence = std::min(sequence, reference >> 48);
    }
    out.Records(versions, [&out](const auto &version) {
        out.Number(version.first, 8);
        out.Number(version.second, 8);
    });
}

bool ReadVolume(sVolumeCandidate &volume, cScanStateReader &in)
{
    volume.start = in.Number(8);
    volume.sectorCount = in.Number(8);
    volume.tablePositions.insert(in.Number(8));
    volume.clusterSize = static_cast<uint32_t>(in.Number(4));
    volume.recordSize = static_cast<uint32_t>(in.Number(4));
    in.Number(1);
    volume.label = Utf8ToWideText(in.ShortText());
    const auto isSize = [](uint32_t size) { return std::has_single_bit(size) && size >= kBlockSize; };
    if (!isSize(volume.clusterSize) || !isSize(volume.recordSize) ||
        VRFSLoadState(volume.result->GetStore(), in) != eScanState::Done)
        return false;

    cKeyOrder order;
    return in.Records(16, [&](cByteView entry) {
        const uint64_t id = entry.U64(0);
        const uint64_t version = entry.U64(8);
        if ((version & kIsFile) != 0)
            volume.tableVersions.push_back({id, version & ~kIsFile});
        else
            volume.folders[MakeReference(id % kNextVersion, static_cast<uint16_t>(version))] = id;
        return order.Take(id);
    });
}

// --- What was seen in the sectors

void WriteIndexes(const cFoundStructures &found, cScanStateWriter &out)
{
    std::map<uint64_t, std::map<uint64_t, std::string_view>> names; // by the sector of the index and number
    for (const sFoundFolder &folder : found.folders)
        names[folder.sector].emplace(RecordNumberOf(folder.folder), folder.name);
    out.Number(found.indexes.size(), 4);
    for (const sFoundIndex &index : found.indexes) {
        const auto &folders = names[index.sector];
        out.Number(index.sector, 8);
        out.Number(RecordNumberOf(index.folder), 8);
        out.Number(folders.size(), 4);
        for (const auto &[number, name] : folders) {
            out.Number(number, 8);
            out.Number(kIsFolder, 4);
            out.Number(cNtfsFileName::Win32, 1);
            out.ShortText(name);
        }
    }
}

void WriteRecords(const cFoundRecords &records, cScanStateWriter &out)
{
    std::map<uint64_t, uint32_t> names; // records with names, by those that they extend
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        if (records[i].Is(sFoundRecord::kIsExtension) && records.FindPart(records[i], sFoundPart::Name))
            names.emplace(records[i].owner, records[i].number);
    }
    out.Number(records.GetCount(), 8);
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        const sFoundRecord &record = records[i];
        const bool hasName = record.owner != 0 && !record.Is(sFoundRecord::kIsExtension);
        const auto name = record.owner == 0 ? names.find(record.Reference()) : names.end();
        out.Number(record.sector, 8);
        out.Number(hasName ? RecordNumberOf(record.owner) : kRootNumber, 8);
        out.Number(records.FirstClusterOf(record), 8);
        out.Number(name == names.end() ? 0 : name->second, 8);
        out.Number(record.number, 4);
        out.Number((record.Is(sFoundRecord::kIsFolder) ? kIsFolder : 0) |
                       (record.Is(sFoundRecord::kInUse) ? 0 : kIsDeleted),
                   4);
        out.Number(record.Size(), 4);
        out.Number(0, 4);
    }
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
    for (uint64_t left = in.Number(4); left > 0 && !in.HasFailed(); --left) {
        sectors.push_back(in.Number(8));
        if (!order.Take(sectors.back()))
            return false;
        in.Number(8);
        cKeyOrder folders;
        for (uint64_t inIndex = in.Number(4); inIndex > 0 && !in.HasFailed(); --inIndex) {
            if (!folders.Take(in.Number(8)))
                return false;
            in.Number(5);
            in.ShortText();
        }
    }
    return !in.HasFailed();
}

} // namespace

bool cVRFSUniScanWorkerNTFS::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    const bool hasMounted =
        !volumes_.empty() && volumes_.front().origin == eOrigin::Mounted && volumes_.front().result;
    out.Number(hasMounted ? 1 : 0, 1);
    if (hasMounted)
        WriteVolume(volumes_.front(), out);
    out.Number(0, 4);
    WriteIndexes(found_, out);
    out.Records(found_.tables, [&out](const sFoundTable &table) {
        out.Number(table.sector, 8);
        out.Number(table.recordSize, 4);
    });
    WriteRecords(found_.records, out);

    std::vector<sFoundIndex> first = found_.indexes;
    std::erase_if(first, [](const sFoundIndex &index) { return !index.isFirst; });
    out.Records(first, [&out](const sFoundIndex &index) {
        out.Number(index.sector, 8);
        out.Number(RecordNumberOf(index.folder), 8);
    });
    out.Records(found_.bootSectors, [&out](const sFoundBootSector &boot) {
        out.Number(boot.sector, 8);
        out.Number(boot.sector * kBlockSize + boot.geometry.mftOffset, 8);
        out.Number(boot.sectorCount, 8);
        out.Number(boot.geometry.recordSize, 4);
        out.Number(boot.geometry.clusterSize, 4);
    });
    out.Number(found_.records.GetCount(), 8);
    return out.Finish();
}

bool cVRFSUniScanWorkerNTFS::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    volumes_.clear();
    if (in.Number(1) != 0) {
        sVolumeCandidate *mounted = AddMountedVolume();
        if (!mounted || !ReadVolume(*mounted, in))
            return false;
    }
    for (uint64_t left = in.Number(4); left > 0 && !in.HasFailed(); --left) {
        in.Bytes(8 + kShapeSize);
        in.ShortText();
    }
    std::vector<uint64_t> sectors;
    std::vector<uint64_t> known; // are among the others
    if (!ReadIndexes(in, sectors) || !ReadSectors(in, 12, known) || !ReadSectors(in, 48, sectors) ||
        !ReadSectors(in, 16, known) || !ReadSectors(in, 32, sectors))
        return false;
    in.Number(8);
    if (in.HasFailed())
        return false;
    std::ranges::sort(sectors);
    ReadAgain(sectors);
    return true;
}

} // namespace tessaro
