// The saved state:
//
//   u8 1 and the imported store, or 0
//   u32 count, and for each volume: u32 signature, u64 first sector, u32 cluster size, u8 origin, then five
//   lists of u64, each behind its u64 count:
//     containers                                 number, first cluster, clusters
//     large pages of folders                     sector, cluster, version
//     small pages of folders                     sector, four clusters, version
//     large and small pages of the container table

#include "scan/workers/refs/refs2_worker.h"

#include "fs/refs/vrefs2.h"
#include "scan/workers/refs/tree_writer.h"

#include <unordered_set>
#include <utility>

namespace tessaro {

using namespace refs_scan;

namespace {

using eKind = sReFsEntry::eKind;

// Makes objects of the rows of leaves, which come newest first.
class cFolderReader {
public:
    cFolderReader(const cReFs3Tables &tables, cTreeWriter &writer) : tables_(tables), writer_(writer) {}

    void ParseDirectoryPage(const sReFsPage &page)
    {
        if (page.table < kReFsRootFolder || page.table > kReFsLastFolder || page.node.IsIndex())
            return;
        const uint16_t flags = WasReplaced(page) ? vrfs_flag::kDeleted : 0;
        for (uint32_t i = 0; i < page.node.GetCount(); ++i)
            ParseDirectoryRow(page.node.GetRow(i), page, flags);
    }

    // Behind the last page, for the name of a moved file may be newer or older than its record.
    void JoinMovedFiles()
    {
        for (const sMovedName &name : movedNames_) {
            const sReFsData *data = FindRecord(name);
            const sReFsData lost{.form = sReFsData::eForm::Unreadable, .size = name.size};
            writer_.PutFile(name.file, data ? *data : lost);
        }
    }

private:
    // The folder that has the record, and the number of the file in there.
    using cRecordKey = std::pair<uint64_t, uint64_t>;

    struct sMovedName {
        sFoundFile file;
        cRecordKey record;
        uint64_t size;
    };
    struct sMovedRecord {
        uint64_t created;
        sReFsData data;
    };

    bool WasReplaced(const sReFsPage &page)
    {
        bool hasSuccessor = false;
        for (uint32_t i = 0; i < page.node.GetCount(); ++i) {
            const sReFsEntry entry = ReadReFsEntry(eReFs::Version3, page.node.GetRow(i));
            if (entry.IsName() || entry.kind == eKind::OwnRecord)
                hasSuccessor |= writer_.NoteName(page.table, entry.name.Text(), page.version);
        }
        return hasSuccessor;
    }

    void ParseDirectoryRow(const cReFsRow &row, const sReFsPage &page, uint16_t flags)
    {
        const sReFsEntry entry = ReadReFsEntry(eReFs::Version3, row);
        if (entry.kind == eKind::MovedRecord)
            NoteRecord(entry, page);
        if (!entry.IsName())
            return;
        sFoundFile file{.entry = StoreEntryOf(entry, page.table),
                        .version = page.version,
                        .created = entry.created,
                        .rowPlace = page.PlaceOf(row),
                        .flags =
                            static_cast<uint16_t>(flags | (entry.IsEncrypted() ? vrfs_flag::kEncrypted : 0)),
                        .isMoved = entry.kind == eKind::MovedName};
        if (entry.kind == eKind::Folder)
            writer_.PutFolder(entry.folder, file.entry);
        else if (!file.isMoved)
            writer_.PutFile(file, tables_.MapFile(entry, page.version));
        else if (movedKeys_.insert(cTreeWriter::KeyOfName(file)).second)
            movedNames_.push_back({std::move(file), {entry.folder, entry.number}, entry.size});
    }

    void NoteRecord(const sReFsEntry &entry, const sReFsPage &page)
    {
        std::vector<sMovedRecord> &records = movedRecords_[{page.table, entry.number}];
        if (std::ranges::find(records, entry.created, &sMovedRecord::created) == records.end())
            records.push_back({entry.created, tables_.MapFile(entry, page.version)});
    }

    // A number may have been given to another file since, so time or size have to agree too.
    const sReFsData *FindRecord(const sMovedName &name) const
    {
        const auto records = movedRecords_.find(name.record);
        if (records == movedRecords_.end())
            return nullptr;
        const std::vector<sMovedRecord> &all = records->second;
        auto record = std::ranges::find(all, name.file.created, &sMovedRecord::created);
        if (record == all.end())
            record = std::ranges::find(all, name.size, [](const sMovedRecord &one) { return one.data.size; });
        return record == all.end() ? nullptr : &record->data;
    }

    const cReFs3Tables &tables_;
    cTreeWriter &writer_;
    std::vector<sMovedName> movedNames_;
    std::unordered_set<uint64_t> movedKeys_;
    std::map<cRecordKey, std::vector<sMovedRecord>> movedRecords_;
};

} // namespace

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerReFS2::MapIntactVolume(cVFS &mounted,
                                                                         cProgressNotifyTarget &progress)
{
    auto *reader = dynamic_cast<cVReFS2 *>(&mounted);
    auto space = reader ? ImportMountedFS(*reader, progress) : std::nullopt;
    if (space) {
        sVolumeRec &volume = volumes_[reader->GetSignature()];
        volume.geometry = {0, reader->GetBlockSize(), reader->GetTables().containers};
        volume.origin = kMountedOrigin;
    }
    return space;
}

// --- The scan

void cVRFSUniScanWorkerReFS2::ScanSectors(const cScanChunk &chunk)
{
    constexpr uint32_t kSignature = 0x2B42534D; // "MSB+"
    const cByteView bytes = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        if (bytes.U32(uint64_t{i} * kBlockSize) == kSignature)
            NotePage(chunk.GetFirstSector() + i, chunk.From(i));
    }
}

// By its head and that of its node alone: the rest of a small page may lie elsewhere.
void cVRFSUniScanWorkerReFS2::NotePage(uint64_t sector, cByteView page)
{
    const cReFsPageRef clusters = ReadReFs3PageRef(page.Sub(32));
    const bool isLarge = clusters[1] == 0;
    const uint32_t size = isLarge ? 65536 : 16384;
    const uint32_t descriptor = page.U32(80);
    if (clusters[0] == 0 || (!isLarge && (clusters[2] == 0 || clusters[3] == 0)) || descriptor < 8 ||
        descriptor > size - 40)
        return;
    const cByteView node = page.Sub(80 + descriptor);
    if (node.U32(0) != 40 || node.U8(12) != 0 || node.U32(4) > size || node.U32(20) == 0 ||
        node.U32(20) > size / 4)
        return;
    const uint64_t table = page.U64(72);
    const bool isOfContainers = table == 11 || table == 12;
    if (!isOfContainers && table < kReFsRootFolder)
        return;
    sVolumeRec &volume = volumes_[page.U32(12)];
    sPages &pages = isOfContainers ? volume.containerPages : volume.folderPages;
    NoteBySector(isLarge ? pages.large : pages.small,
                 {sector, isLarge ? cReFsPageRef{clusters[0]} : clusters, page.U64(16)});
}

bool cVRFSUniScanWorkerReFS2::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    const auto hasAny = [&](const sPages &pages) {
        return HasSectorIn(pages.large, firstSector, sectorCount) ||
               HasSectorIn(pages.small, firstSector, sectorCount);
    };
    return std::ranges::any_of(volumes_, [&](const auto &volume) {
        return hasAny(volume.second.folderPages) || hasAny(volume.second.containerPages);
    });
}

// --- Results

cReFs3Tables cVRFSUniScanWorkerReFS2::TablesOf(uint32_t signature, const sGeometry &geometry) const
{
    cReFs3Tables tables;
    tables.place = PlaceOfVolume(geometry.firstSector);
    tables.clusterSize = geometry.clusterSize;
    tables.containers = geometry.containers;
    // The image of a volume that broke off still gives the beginning of a file that goes on behind its end.
    tables.place.end =
        std::max(tables.place.end, tables.place.start + geometry.containers.GetEnd() * geometry.clusterSize);
    tables.signature = signature;
    return tables;
}

// The pages of the container table carry physical clusters, so each says where its copy of the volume begins.
// Among those of one copy, the newest row of each container says where that lies.
std::vector<cVRFSUniScanWorkerReFS2::sGeometry>
cVRFSUniScanWorkerReFS2::FindGeometries(uint32_t signature, const sPages &containerPages) const
{
    struct sRow {
        sContainerRun run;
        uint64_t version;
    };
    const uint32_t clusterSize = containerPages.large.size() > containerPages.small.size()
                                     ? cReFs3Tables::kLargeCluster
                                     : cReFs3Tables::kSmallCluster;
    std::map<uint64_t, std::map<uint64_t, sRow>> copies; // by first sector and container
    for (const sPageRef &noted : containerPages.Of(clusterSize)) {
        const uint64_t firstSector = noted.sector - noted.clusters[0] * (clusterSize / kBlockSize);
        const auto page = TablesOf(signature, {firstSector, clusterSize}).ReadCheckedPage(noted.clusters);
        for (uint32_t i = 0; page && !page->node.IsIndex() && i < page->node.GetCount(); ++i) {
            const std::optional<sContainerRun> run = ReadContainerRow(page->node.GetRow(i));
            if (!run)
                break;
            const sRow row{*run, noted.version};
            sRow &known = copies[firstSector].try_emplace(run->container, row).first->second;
            if (known.version < row.version)
                known = row;
        }
    }

    std::vector<sGeometry> geometries;
    for (const auto &[firstSector, rows] : copies) {
        geometries.push_back({firstSector, clusterSize, cContainerMap(clusterSize)});
        for (const auto &[container, row] : rows)
            geometries.back().containers.Add(row.run);
        geometries.back().containers.CloseGaps();
    }
    return geometries;
}

// Those that were found where their clusters lie in this copy; the others are another's, or strays.
std::vector<const cVRFSUniScanWorkerReFS2::sPageRef *>
cVRFSUniScanWorkerReFS2::FindPagesOf(const sGeometry &geometry, const sPages &folderPages)
{
    std::vector<const sPageRef *> pages;
    for (const sPageRef &page : folderPages.Of(geometry.clusterSize)) {
        const uint64_t cluster = geometry.containers.TranslateCluster(page.clusters[0]);
        if (page.sector == geometry.firstSector + cluster * (geometry.clusterSize / kBlockSize))
            pages.push_back(&page);
    }
    std::ranges::stable_sort(pages, std::greater(), &sPageRef::version);
    return pages;
}

// False when it was stopped.
bool cVRFSUniScanWorkerReFS2::BuildVolume(const sCopy &copy, eImported imported,
                                          const std::function<bool()> &step)
{
    const sResultShape shape{copy.geometry.firstSector, copy.geometry.clusterSize,
                             copy.isImported ? kMountedOrigin : kScannedOrigin};
    auto *store = copy.isImported ? BeginImportedResult(shape, imported) : BeginResult(shape);
    if (!store)
        return true;
    const cReFs3Tables tables = TablesOf(copy.signature, copy.geometry);
    cTreeWriter writer(*store, eReFs::Version3, copy.isImported, GetSectorCount());
    cFolderReader reader(tables, writer);
    for (const sPageRef *noted : copy.pages) {
        if (const auto page = tables.ReadCheckedPage(noted->clusters);
            page && page->version == noted->version)
            reader.ParseDirectoryPage(*page);
        if (!step())
            return false;
    }
    reader.JoinMovedFiles();
    return true;
}

void cVRFSUniScanWorkerReFS2::BuildResults(const cFileByTypeInfoProvider * /*fileTypes*/,
                                           cProgressNotifyTarget &progress, eImported imported)
{
    DropResults();
    std::vector<sCopy> copies;
    bool hasImported = HasImported();
    for (auto &[signature, volume] : volumes_) {
        const bool isImported = volume.origin == kMountedOrigin && volume.geometry.clusterSize != 0 &&
                                std::exchange(hasImported, false);
        const std::vector<sGeometry> found = FindGeometries(signature, volume.containerPages);
        if (isImported)
            copies.push_back(
                {signature, volume.geometry, true, FindPagesOf(volume.geometry, volume.folderPages)});
        else
            volume.geometry = found.empty() ? sGeometry() : found.front();
        for (const sGeometry &geometry : found) {
            if (!progress.ReportPercent(0))
                return;
            std::vector<const sPageRef *> pages = FindPagesOf(geometry, volume.folderPages);
            if (!pages.empty() && !(isImported && geometry.firstSector == volume.geometry.firstSector))
                copies.push_back({signature, geometry, false, std::move(pages)});
        }
    }

    size_t total = 0;
    for (const sCopy &copy : copies)
        total += copy.pages.size();
    double done = 0;
    const auto step = [&] { return progress.ReportPercent(++done * 100 / static_cast<double>(total)); };
    for (const sCopy &copy : copies) {
        if (!BuildVolume(copy, imported, step))
            return DropResults();
    }
}

// --- The saved state

void cVRFSUniScanWorkerReFS2::SavePages(const sPages &pages, cScanStateWriter &out)
{
    for (const auto *list : {&pages.large, &pages.small}) {
        out.Records(*list, [&](const sPageRef &page) {
            out.Number(page.sector, 8);
            for (const uint64_t cluster : std::span(page.clusters).first(list == &pages.large ? 1 : 4))
                out.Number(cluster, 8);
            out.Number(page.version, 8);
        });
    }
}

bool cVRFSUniScanWorkerReFS2::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    if (!SaveImported(out))
        return false;
    const auto saveVolume = [&out](const auto &entry) {
        const auto &[signature, volume] = entry;
        out.Fields(signature, volume.geometry.firstSector, volume.geometry.clusterSize, volume.origin);
        out.Records(volume.geometry.containers.GetRuns(), [&out](const auto &run) {
            out.Fields(run.first, run.second.firstCluster, run.second.clusterCount);
        });
        SavePages(volume.folderPages, out);
        SavePages(volume.containerPages, out);
    };
    out.Records(volumes_, saveVolume, 4);
    return out.Finish();
}

bool cVRFSUniScanWorkerReFS2::LoadPages(sPages &pages, cScanStateReader &in)
{
    const auto takeLarge = [&](cByteView page) {
        return AppendBySector(pages.large, {page.U64(0), {page.U64(8)}, page.U64(16)});
    };
    const auto takeSmall = [&](cByteView page) {
        return AppendBySector(pages.small, {page.U64(0), ReadReFs3PageRef(page.Sub(8)), page.U64(40)});
    };
    return in.Records(24, takeLarge) && in.Records(48, takeSmall);
}

bool cVRFSUniScanWorkerReFS2::LoadVolume(sVolumeRec &volume, cScanStateReader &in)
{
    in.Fields(volume.geometry.firstSector, volume.geometry.clusterSize, volume.origin);
    if (cReFs3Tables::IsClusterSize(volume.geometry.clusterSize))
        volume.geometry.containers = cContainerMap(volume.geometry.clusterSize);
    else if (volume.geometry.clusterSize != 0)
        return false;
    const auto takeContainer = [&](cByteView run) {
        const bool isNew = !volume.geometry.containers.GetRuns().contains(run.U64(0));
        volume.geometry.containers.Add({run.U64(0), run.U64(8), run.U64(16)});
        return isNew;
    };
    return in.Records(24, takeContainer) && LoadPages(volume.folderPages, in) &&
           LoadPages(volume.containerPages, in);
}

bool cVRFSUniScanWorkerReFS2::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    if (!LoadImported(in))
        return false;
    volumes_.clear();
    const auto loadVolume = [&] {
        const auto [volume, isNew] = volumes_.try_emplace(static_cast<uint32_t>(in.Number(4)));
        return isNew && LoadVolume(volume->second, in);
    };
    return in.Records(loadVolume, 4);
}

} // namespace tessaro
