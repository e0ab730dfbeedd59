#include "scan/workers/ntfs/tree/mounted_volume.h"

#include "base/rounding.h"
#include "scan/workers/common/partial_progress.h"

#include <algorithm>
#include <numeric>
#include <ranges>

namespace tessaro::ntfs_scan {

cMountedVolume::cMountedVolume(cVNTFS &mounted, sVolumeCandidate &volume, const sBuildContext &context)
    : mounted_(mounted), table_(mounted.GetMft()), volume_(volume), context_(context)
{
    const auto *label = mounted.GetRecord().Find<cPartNameData>();
    volume.sectorCount = mounted.GetRecord().GetBlockCount();
    volume.ownSectors = mounted.GetSectorCount();
    volume.clusterSize = table_.GetClusterSize();
    volume.recordSize = table_.GetRecordSize();
    if (label)
        volume.label = label->name;
}

std::optional<sFreeSpaceHolder> cMountedVolume::Import(bool readsIndexes)
{
    constexpr uint64_t kFewestRecords = 5;
    cPartialProgress reading(context_.progress, 0, 50);
    cPartialProgress building(context_.progress, 50, 100);
    space_.sectorsPerUnit = volume_.clusterSize / kBlockSize;
    // A damaged count is not worth memory for clusters that the partition has no room for.
    if (table_.GetData().GetSize() / volume_.recordSize < kFewestRecords ||
        mounted_.GetBlockCount() > volume_.sectorCount ||
        !space_.used.Create(mounted_.GetBlockCount(), false) || !ReadTable(reading))
        return std::nullopt;

    std::vector<uint32_t> members(found_.records.GetCount());
    std::iota(members.begin(), members.end(), 0);
    cFileParts files(found_.records);
    const sBuildContext context{
        context_.disk, context_.fileTypes, building, context_.occupied, context_.store, false, &mounted_};
    cVolumeBuilder builder(found_.records, files, volume_, context);
    if (!builder.Build(std::move(members)))
        return std::nullopt;
    if (readsIndexes)
        AddIndexedNames();
    builder.NameLostFolders(cFolderNames(found_.folders));
    NameUnreadFolders(builder);
    builder.FindOverwritten();
    builder.KeepVersions();
    if (LacksRecords())
        MarkDamagedFolders();
    return std::move(space_);
}

bool cMountedVolume::ReadTable(cProgressNotifyTarget &progress)
{
    constexpr uint64_t kRecordsAtOnce = 1024;
    volume_.table = table_.MapPieces(volume_.sectorCount * kBlockSize);
    // Each record is read once, so the volume's cache would only be in the way.
    cNTFSObj data = table_.GetData();
    data.SetSource(context_.disk);
    const uint64_t recordSize = volume_.recordSize;
    uint64_t end = volume_.table.GetEnd();
    std::vector<uint8_t> buffer(kRecordsAtOnce * recordSize);
    for (const sExtent &piece : volume_.table.GetExtents()) {
        // Its last record may go on in the next piece.
        for (uint64_t at = RoundUp(piece.fileOffset, recordSize); at < std::min(piece.End(), end);) {
            if (!progress.ReportPercent(100.0 * static_cast<double>(at) / static_cast<double>(end)))
                return false;
            const auto wanted = std::span(buffer).first(
                std::min<uint64_t>(buffer.size(), RoundUp(piece.End(), recordSize) - at));
            size_t size = data.ReadAt(at, wanted);
            if (size < recordSize) // a record with a bad sector comes alone
                size = data.ReadAt(at, wanted.first(recordSize));
            const cByteView came = cByteView(wanted).Sub(0, size);
            for (uint64_t i = 0; came.Has(i, recordSize) && at + i < end; i += recordSize) {
                const cByteView record = came.Sub(i, recordSize);
                // An MFT whose runs are lost is taken to end at the first slot without a record.
                if (table_.IsAssumed() && !record.StartsWith("FILE") && !record.StartsWith("BAAD"))
                    end = at + i;
                else
                    AddRecord((at + i) / recordSize, record);
            }
            at += std::max(came.Size() / recordSize, uint64_t{1}) * recordSize; // over one that does not read
        }
    }

    volume_.table.TruncateAt(end);
    for (const sExtent &piece : volume_.table.GetExtents())
        space_.used.SetRange(static_cast<uint64_t>(piece.volumeOffset) / volume_.clusterSize,
                             piece.length / volume_.clusterSize, true);
    volume_.AddTablePositions();
    return true;
}

void cMountedVolume::AddRecord(uint64_t number, cByteView bytes)
{
    const uint32_t count = found_.records.GetCount();
    const int64_t place = table_.MapRecord(number);
    if (place == kSparse || number >= kNoNumber)
        return;
    found_.Examine(static_cast<uint64_t>(place) / kBlockSize, bytes);
    if (found_.records.GetCount() == count)
        return;
    sFoundRecord &record = found_.records[count];
    record.number = static_cast<uint32_t>(number);
    record.flags |= sFoundRecord::kIsInTable;
    if (number == 0)
        volume_.formatted = found_.tables.empty() ? 0 : found_.tables.front().formatted;
    // The clusters that the MFT has allocated behind its last record are not marked: the scan may find
    // records of an earlier volume there.
    else if (record.Is(sFoundRecord::kInUse))
        MarkUsed(found_.records.GetLast());
}

void cMountedVolume::MarkUsed(const cNtfsMftRecord &record)
{
    for (const cNtfsAttribute &attribute : record.GetAttributes()) {
        if (attribute.IsResident() || !DecodeNtfsRunList(attribute, runs_))
            continue;
        for (const sNtfsRun &run : runs_) {
            const auto first = static_cast<uint64_t>(run.cluster);
            const uint64_t count = space_.used.GetSize();
            if (run.cluster != kSparse && run.length <= count && first <= count - run.length)
                space_.used.SetRange(first, run.length, true);
        }
    }
}

// --- The indexes of the folders that exist. They lie in used clusters, so the scan does not see them.

void cMountedVolume::VisitIndexes(const cEntryVisitor &visit, const cOnFolder &onDamage)
{
    cNtfsMftRecord record;
    for (uint32_t i = 0; i < found_.records.GetCount(); ++i) {
        const sFoundRecord &folder = found_.records[i];
        if (!folder.Is(sFoundRecord::kIsFolder) || !folder.Is(sFoundRecord::kInUse))
            continue;
        if (!context_.progress.ReportPercent(100))
            return;
        if (!table_.ReadRecord(folder.number, record))
            continue;
        cNtfsFileRecords files(table_, folder.number, record);
        const auto damage = VisitFolderIndex(files, [&](const cNtfsIndexEntries &entries) {
            for (const cNtfsIndexEntry &entry : entries) {
                if (entry.GetFileName().GetNameSpace() != cNtfsFileName::Dos)
                    visit(folder, entry);
            }
            return true;
        });
        if (damage && onDamage)
            onDamage(folder);
    }
}

const sFoundRecord *cMountedVolume::FindRecord(uint64_t number) const
{
    const auto all = std::views::iota(0u, found_.records.GetCount());
    const auto found =
        std::ranges::partition_point(all, [&](uint32_t i) { return found_.records[i].number < number; });
    return found != all.end() && found_.records[*found].number == number ? &found_.records[*found] : nullptr;
}

void cMountedVolume::AddIndexedNames()
{
    VisitIndexes([this](const sFoundRecord &folder, const cNtfsIndexEntry &entry) {
        const sFoundRecord *file = FindRecord(entry.GetRecord());
        if (file && file->Is(sFoundRecord::kInUse) && file->Reference() == entry.GetReference())
            context_.store.AddDirEntry(entry.GetRecord(), folder.number, entry.GetFileName().GetName(),
                                       eDirEntry::Primary);
    });
}

// Folders whose records could not be read. The indexes are read only when one of them has no name yet, so
// that a sound volume is spared the time. Then all of them are named, also those that hold nothing so far:
// the scan may find the index of one, and in it the name of another.
void cMountedVolume::NameUnreadFolders(cVolumeBuilder &builder)
{
    const auto isUnnamed = [this](const sLostFolder &lost) {
        const cVRFSObjPtr *folder = context_.store.FindObject(lost.id);
        return folder && folder->GetName().empty() && !FindRecord(RecordNumberOf(lost.reference));
    };
    if (std::ranges::none_of(volume_.lostFolders, isUnnamed))
        return;
    VisitIndexes([&](const sFoundRecord &folder, const cNtfsIndexEntry &entry) {
        if (!entry.GetFileName().IsFolder() || FindRecord(entry.GetRecord()))
            return;
        found_.AddFolder(folder.sector, entry.GetReference(), entry.GetFileName());
        builder.FolderIdOf(entry.GetReference());
    });
    builder.NameLostFolders(cFolderNames(found_.folders));
}

// Whether the map of the table has a file in a slot that gave no record.
bool cMountedVolume::LacksRecords()
{
    cNtfsMftRecord table;
    cNtfsFileRecords files(table_, 0, table);
    cNTFSObj map(table_.GetVolume());
    if (!table_.ReadRecord(0, table) || !map.OpenAttribute(files, eNtfsAttribute::Bitmap))
        return false;
    const std::vector<uint8_t> used = map.ReadAll(kNoNumber / 8).value_or(std::vector<uint8_t>());
    uint32_t next = 0;
    for (uint64_t number = 0; number < used.size() * 8; ++number) {
        if (next < found_.records.GetCount() && found_.records[next].number == number)
            ++next;
        else if (number >= kFirstUserNumber && (used[number / 8] >> number % 8 & 1) != 0)
            return true;
    }
    return false;
}

// Those whose index names a file that has no record, or may have named one.
void cMountedVolume::MarkDamagedFolders()
{
    const auto mark = [this](const sFoundRecord &folder) {
        cVRFSObjPtr *stored = context_.store.FindObject(folder.number);
        if (stored && stored->IsFolder())
            stored->SetLostEntries();
    };
    const auto markIfLost = [&](const sFoundRecord &folder, const cNtfsIndexEntry &entry) {
        if (!entry.GetFileName().IsFolder() && !FindRecord(entry.GetRecord()))
            mark(folder);
    };
    VisitIndexes(markIfLost, mark);
}

} // namespace tessaro::ntfs_scan
