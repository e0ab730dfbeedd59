/*
 * Builds the file tree of a mounted NTFS volume from the volume's own table, without a search of
 * the disk. Import has ReadTable bring the records into found_, gives them to a cVolumeBuilder
 * and, if wanted, adds the entries of the folder indexes. On the way space_ collects the clusters
 * that the table and the records in use occupy, and that map is the answer. ReadIndexes relies on
 * the records standing in the order of their numbers, as ReadTable appends them.
 */
#include "scan/workers/ntfs/mounted_volume.h"

#include "fs/ntfs/folder_index.h"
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
    volume.clusterSize = table_.GetClusterSize();
    volume.recordSize = table_.GetRecordSize();
    volume.label = label && !label->name.empty() ? label->name : u"/";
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

    // All records come from one table, so all are members and no search for their volume is
    // needed.
    std::vector<uint32_t> members(found_.records.GetCount());
    std::iota(members.begin(), members.end(), 0);
    cFileParts files(found_.records);
    // Same context, but the builder reports into the second half of the progress.
    const sBuildContext context{context_.disk, context_.fileTypes, building, context_.occupied};
    cVolumeBuilder builder(found_.records, files, volume_, context);
    if (!builder.Build(std::move(members)))
        return std::nullopt;
    if (readsIndexes)
        ReadIndexes();
    builder.NameLostFolders(cFolderNames(found_.folders));
    builder.KeepVersions();
    // The map is moved out, so one object serves for one import.
    return std::move(space_);
}

bool cMountedVolume::ReadTable(cProgressNotifyTarget &progress)
{
    constexpr uint64_t kRecordsAtOnce = 1024;
    // Each record is read once, so the volume's cache would only be in the way.
    cNTFSObj data = table_.GetData();
    data.SetSource(context_.disk);
    const uint64_t recordSize = volume_.recordSize;
    // A part of a record at the end is left out: 10000 bytes with records of 1024 give 9216.
    uint64_t end = data.GetSize() / recordSize * recordSize;
    std::vector<uint8_t> buffer(kRecordsAtOnce * recordSize);
    for (uint64_t at = 0; at < end;) {
        if (!progress.ReportPercent(100.0 * static_cast<double>(at) / static_cast<double>(end)))
            return false;
        const auto piece = std::span(buffer).first(std::min<uint64_t>(buffer.size(), end - at));
        // Cut to the bytes that were really read, so that nothing left in the buffer from the
        // round before is taken for a record.
        const cByteView came = cByteView(piece).Sub(0, data.ReadAt(at, piece));
        for (uint64_t i = 0; came.Has(i, recordSize); i += recordSize) {
            const cByteView record = came.Sub(i, recordSize);
            // When nobody knows where the table ends, it does so with its records.
            if (table_.IsAssumed() && !record.StartsWith("FILE") && !record.StartsWith("BAAD"))
                end = at + i;
            // Once the end has been moved forward, the rest of this buffer falls behind it and the
            // outer loop stops too.
            if (at + i < end)
                AddRecord((at + i) / recordSize, record);
        }
        // Only whole records count as done. If 2560 bytes came with records of 1024, the next read
        // starts at the third record again; if less than one came, that one is skipped, so the
        // loop always advances.
        at += std::max(came.Size() / recordSize, uint64_t{1}) * recordSize; // over one that does not read
    }

    for (const sExtent &piece : data.GetExtents()) {
        if (piece.IsSparse() || piece.fileOffset >= end)
            continue;
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        // The last piece is cut where the records end, which may be before the end of its extent.
        const uint64_t length = std::min(piece.length, end - piece.fileOffset);
        volume_.table.InsertRun(piece.fileOffset, piece.volumeOffset, length);
        // Where the table would begin if this piece were not fragmented: a piece at 1 MB of the
        // table and 5 MB of the volume gives 4 MB.
        volume_.tablePositions.insert(place - piece.fileOffset);
        // AddRecord does not pass record 0 to MarkUsed, so the clusters of the table are marked
        // here.
        space_.used.SetRange(place / volume_.clusterSize, length / volume_.clusterSize, true);
    }
    return true;
}

void cMountedVolume::AddRecord(uint64_t number, cByteView bytes)
{
    // Examine does not say whether it kept a record; the count before and after does, and it is
    // also the index of the new one.
    const uint32_t count = found_.records.GetCount();
    const int64_t place = table_.MapRecord(number);
    if (place == kSparse || number >= kNoNumber)
        return;
    found_.Examine(static_cast<uint64_t>(place) / kBlockSize, bytes);
    if (found_.records.GetCount() == count)
        return;
    sFoundRecord &record = found_.records[count];
    // The position in the table decides the number, whatever the record itself says.
    record.number = static_cast<uint32_t>(number);
    record.flags |= sFoundRecord::kIsInTable;
    if (number == 0)
        volume_.formatted = found_.tables.empty() ? 0 : found_.tables.front().formatted;
    // In the clusters of the table itself, behind its records, there may be some of a volume before.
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
            // A damaged run must not mark beyond the map. The length is compared first, so the
            // subtraction cannot wrap: with 1000 clusters, a run of 10 may begin at 990 at the
            // latest. A negative cluster has become a huge number and fails as well.
            if (run.cluster != kSparse && run.length <= count && first <= count - run.length)
                space_.used.SetRange(first, run.length, true);
        }
    }
}

void cMountedVolume::ReadIndexes()
{
    const auto exists = [this](uint64_t reference) {
        const auto all = std::views::iota(0u, found_.records.GetCount());
        const auto found = std::ranges::partition_point(
            all, [&](uint32_t i) { return found_.records[i].number < RecordNumberOf(reference); });
        // The whole reference is compared, with its sequence number, so an entry left from a file
        // whose record was given to another one does not match.
        return found != all.end() && found_.records[*found].Is(sFoundRecord::kInUse) &&
               found_.records[*found].Reference() == reference;
    };
    cVFSRSharedMemoryStorageV4 &store = volume_.result->GetStore();
    cNtfsMftRecord record;
    for (uint32_t i = 0; i < found_.records.GetCount(); ++i) {
        const sFoundRecord &folder = found_.records[i];
        if (!folder.Is(sFoundRecord::kIsFolder) || !folder.Is(sFoundRecord::kInUse) ||
            !table_.ReadRecord(folder.number, record))
            continue;
        cNtfsFileRecords files(table_, folder.number, record);
        VisitFolderIndex(files, [&](const cNtfsIndexEntries &entries) {
            for (const cNtfsIndexEntry &entry : entries) {
                const cNtfsFileName name = entry.GetFileName();
                // A DOS name is a second entry for a file that has a long one, and would list it
                // twice.
                if (name.GetNameSpace() != cNtfsFileName::Dos && exists(entry.GetReference()))
                    store.AddDirEntry(entry.GetRecord(), folder.number, name.GetName(), eDirEntry::Primary);
            }
            return true;
        });
    }
}

} // namespace tessaro::ntfs_scan
