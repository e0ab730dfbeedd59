// The saved state:
//
//   u8 1 and the imported store, or 0
//   u64 count, and the u64 sectors of the pages
//   u32 count, and for each volume: u64 first sector, u64 pages, u32 page size, u8 origin, then three lists,
//   each behind its u32 count:
//     own records   u64 id, u64 version, u64 parent, name
//     files         u64 version, u64 parent, u64 size, 3 times, name, u16 bytes of run entries, those
//     entries       u64 id, u64 version, u64 parent, 3 times, name

#include "scan/workers/refs/refs_worker.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "fs/refs/vrefs.h"
#include "scan/workers/refs/tree_writer.h"

#include <array>
#include <utility>

namespace tessaro {

using namespace refs_scan;

namespace {

using eKind = sReFsEntry::eKind;

constexpr uint8_t kScannedOrigin = 2;
constexpr uint32_t kClusterSize = 65536;

// The node of a page, all of whose rows end with their value.
std::optional<cReFsNode> CheckPage(cByteView page)
{
    // The rows serve as the proof that this is a page: each must be valid, and its value must end
    // exactly where the row ends. In a row of 80 bytes with its value at 16, the value length has
    // to be 64.
    const std::optional<cReFsNode> node = cReFsNode::OfPage(eReFs::Version1, page);
    for (uint32_t i = 0; node && i < node->GetCount(); ++i) {
        const cReFsRow row = node->GetRow(i);
        if (!row.IsValid() || row.GetLength() - row.GetValueOffset() != row.GetValueLength())
            return std::nullopt;
    }
    return node && node->GetCount() > 0 ? node : std::nullopt;
}

// False when one that is as new is known.
template <class Folders> bool NoteFolder(Folders &folders, uint64_t id, typename Folders::mapped_type folder)
{
    // Pages come in the order of the disk, not of their age, so the version decides. Of equal
    // versions the one found first stays.
    const auto known = folders.find(id);
    if (known != folders.end() && known->second.version >= folder.version)
        return false;
    folders[id] = std::move(folder);
    return true;
}

void WriteTimes(const sVRFSTimes &times, cScanStateWriter &out)
{
    // ReadTimes takes these back by position, at bytes 0, 4 and 8, so both must keep the same
    // order.
    for (const uint32_t time : {times.modified, times.accessed, times.created})
        out.Number(time, 4);
}

sVRFSTimes ReadTimes(cScanStateReader &in)
{
    const std::vector<uint8_t> bytes = in.Bytes(12);
    return {cByteView(bytes).U32(0), cByteView(bytes).U32(4), cByteView(bytes).U32(8)};
}

} // namespace

void cVRFSUniScanWorkerReFS::sVolumeRec::AddFile(sFileRec file, std::string_view name,
                                                 std::span<const uint64_t> runs)
{
    // The offsets are taken before the arenas grow, so they point at what is appended next. Unlike
    // pointers, they stay valid when an arena moves.
    file.name = names.size();
    file.nameLength = static_cast<uint32_t>(name.size());
    names.append(name);
    file.runs = runEntries.size();
    file.runCount = static_cast<uint32_t>(runs.size());
    runEntries.insert(runEntries.end(), runs.begin(), runs.end());
    files.push_back(file);
}

std::string_view cVRFSUniScanWorkerReFS::sVolumeRec::NameOf(const sFileRec &file) const
{
    // The view points into the arena and must not be kept across a later AddFile, which can move
    // the text.
    return std::string_view(names).substr(file.name, file.nameLength);
}

std::span<const uint64_t> cVRFSUniScanWorkerReFS::sVolumeRec::RunsOf(const sFileRec &file) const
{
    return std::span(runEntries).subspan(file.runs, file.runCount);
}

cVRFSUniScanWorkerReFS::sVolumeRec &cVRFSUniScanWorkerReFS::FindOrAddVolume(uint64_t firstSector,
                                                                            uint32_t pageSize)
{
    // The size before the push is the index of the new record. A push at the end of a deque leaves
    // references to its elements valid, so a record returned earlier can still be used.
    const auto [known, isNew] = volumeAt_.try_emplace({firstSector, pageSize}, volumes_.size());
    if (isNew)
        volumes_.push_back({firstSector, pageSize});
    return volumes_[known->second];
}

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerReFS::MapIntactVolume(cVFS &mounted,
                                                                        cProgressNotifyTarget &progress)
{
    auto *reader = dynamic_cast<cVReFS *>(&mounted);
    auto space = reader ? ImportMountedFS(*reader, progress) : std::nullopt;
    // NoteLivePage appends in the order of the import, but the binary search in HoldsPageOf needs
    // rising sectors, so the list is put in order here.
    std::ranges::sort(claimed_, {}, &sClaimedPage::sector);
    const auto repeated = std::ranges::unique(claimed_, {}, &sClaimedPage::sector);
    claimed_.erase(repeated.begin(), repeated.end());
    if (space) {
        // The key includes the block size, so scanned pages of a volume at sector 0 join this
        // record only if that size is kPageSize too.
        sVolumeRec &volume = FindOrAddVolume(0, reader->GetBlockSize());
        volume.origin = kMountedOrigin;
        volume.pageCount = 2; // a volume of one page counts as a stray page, and is left out of the results
    }
    return space;
}

void cVRFSUniScanWorkerReFS::NoteLivePage(const sReFsPage &page)
{
    claimed_.push_back({page.places[0] / kBlockSize});
}

// --- The scan

void cVRFSUniScanWorkerReFS::ScanSectors(const cScanChunk &chunk)
{
    constexpr uint32_t kPageSectors = kPageSize / kBlockSize;
    const uint64_t pages = GetSectorCount() / kPageSectors;
    const cByteView bytes = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        // The first eight bytes are the number of the page in its volume. Zero or a number beyond
        // the range is dismissed before the costlier check of the rows.
        const uint64_t number = bytes.U64(uint64_t{i} * kBlockSize);
        if (number == 0 || number >= pages)
            continue;
        const cByteView page = bytes.Sub(uint64_t{i} * kBlockSize, kPageSize);
        const std::optional<cReFsNode> node = page.Size() == kPageSize ? CheckPage(page) : std::nullopt;
        if (!node)
            continue;
        const uint64_t sector = chunk.GetFirstSector() + i;
        NoteBySector(claimed_, {sector});
        if (const uint64_t table = page.U64(24); table < kReFsFirstFolder || table > kReFsLastFolder)
            continue;
        // With sectors of 512 bytes a page has 32 of them, so page 5 at sector 1184 gives a volume
        // at 1184 - 5 * 32 = 1024. Pages of one volume meet in one record this way, wherever they
        // lie.
        sVolumeRec &volume = FindOrAddVolume(sector - number * kPageSectors, kPageSize);
        volume.origin = std::min(volume.origin, kScannedOrigin);
        ++volume.pageCount;
        ParseDirectoryPage(page, *node, volume);
    }
}

bool cVRFSUniScanWorkerReFS::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    return HasSectorIn(claimed_, firstSector, sectorCount);
}

void cVRFSUniScanWorkerReFS::ParseDirectoryPage(cByteView page, const cReFsNode &node,
                                                sVolumeRec &volume) const
{
    const uint64_t version = page.U64(8);
    const uint64_t folder = page.U64(24);
    for (uint32_t i = 0; i < node.GetCount(); ++i) {
        const cReFsRow row = node.GetRow(i);
        const sReFsEntry entry =
            cReFs1Tables::ChildPageOf(row) ? sReFsEntry() : ReadReFsEntry(eReFs::Version1, row);
        if (entry.kind == eKind::OwnRecord) {
            // An own record names its parent itself, while the entries below take the folder of
            // the page as theirs. Its times stay empty, and SaveVolume leaves them out.
            const std::optional<sReFs1ParentLink> link = ReadReFs1ParentLink(entry);
            if (link && entry.folder <= kReFsLastFolder)
                NoteFolder(volume.folderInfos, entry.folder,
                           {version, link->parent, {}, WideToUtf8Text(link->name.WideText())});
        } else if (entry.kind == eKind::Folder) {
            const sVRFSEntry named = StoreEntryOf(entry, folder);
            NoteFolder(volume.folderEntries, entry.folder,
                       {version, folder, named.times, _guardchar<char>(named.name.Bytes())});
        } else if (entry.kind == eKind::File && entry.size != 0 && !entry.IsEncrypted()) {
            const sVRFSEntry named = StoreEntryOf(entry, folder);
            if (const auto runs = ParseRunTable(entry))
                volume.AddFile({version, folder, entry.size, named.times}, named.name.Bytes(), *runs);
        }
    }
}

std::optional<std::vector<uint64_t>> cVRFSUniScanWorkerReFS::ParseRunTable(const sReFsEntry &record) const
{
    constexpr uint64_t kLongest = cExtentMap::kLongest / kPageSize;
    const std::optional<cReFsNode> node = FindReFs1Extents(record);
    if (!node)
        return std::nullopt;
    const uint64_t pages = GetSectorCount() * kBlockSize / kPageSize;
    const auto isInside = [pages](uint64_t number) { return number > 0 && number < pages; };
    std::vector<uint64_t> entries;
    uint64_t end = 0; // in the file; not known behind a page of extents
    for (uint32_t i = 0; i < node->GetCount(); ++i) {
        const cReFsRow row = node->GetRow(i);
        // A page of extents is only noted here, and MapFile reads it later. How far it reaches is
        // unknown, so end jumps to kLongest, and no extent behind it can open a gap.
        if (const std::optional<uint64_t> child = cReFs1Tables::ChildPageOf(row); child && isInside(*child)) {
            entries.push_back(*child | kIsChildPage);
            end = kLongest;
            continue;
        }
        const std::optional<sReFs1Extent> extent = ReadReFs1Extent(row);
        // A first page of 0 means a hole, which only needs its place and length below the limit.
        // Data must also have its first page and length inside the range. One bad extent gives up
        // the whole table, and the file is not noted.
        if (!extent || std::max(extent->place, extent->length) >= kLongest ||
            (extent->first != 0 && (!isInside(extent->first) || !isInside(extent->length))))
            return std::nullopt;
        // The list keeps no places, so gaps become holes. Two pages from page 100 at place 0, then
        // three from page 200 at place 5, give 2, 100, 3, 0, 3, 200, and end becomes 8.
        if (extent->place > end)
            entries.insert(entries.end(), {extent->place - end, 0});
        entries.insert(entries.end(), {extent->length, extent->first});
        end = std::max(end, extent->place) + extent->length;
    }
    // Such a file may end in a hole, which is cut at the size like every extent.
    if (record.IsSparse())
        entries.insert(entries.end(), {record.size / kPageSize + 1, 0});
    // For a sparse file of 40000 bytes the closing hole has 40000 / 16384 + 1 = 3 pages, which
    // also covers the part of a page at the end.
    return entries;
}

// --- Results

// A file whose runs end early is as short as they are.
sReFsData cVRFSUniScanWorkerReFS::MapFile(const sVolumeRec &volume, const sFileRec &file) const
{
    cReFs1Tables tables;
    tables.place = PlaceOfVolume(volume.firstSector);
    tables.pageSize = kPageSize;
    std::set<cReFsPageRef> visited;
    const sReFsWalk rules{.newest = file.version, .endsAtDamage = true, .visited = &visited};

    sReFsData data{.form = sReFsData::eForm::Runs, .size = std::min(file.size, cExtentMap::kLongest)};
    // The loop ends once the whole size is mapped, so entries behind that point, such as the
    // closing hole, may go unused.
    for (std::span<const uint64_t> entries = volume.RunsOf(file); !entries.empty() && !data.IsCovered();) {
        // The top bit tells a single word from a pair. A pair is complete, because ParseRunTable
        // writes both words together and LoadVolume refuses a list that ends between them.
        const bool isChild = (entries[0] & kIsChildPage) != 0;
        // The place is passed as 0, since gaps are holes in the list already and the order gives
        // the position. When either call fails, the runs mapped so far are kept.
        if (isChild ? !tables.ReadRunTablePage(data, entries[0] & ~kIsChildPage, rules)
                    : !tables.AddExtent(data, {0, entries[0], entries[1]}))
            break;
        entries = entries.subspan(isChild ? 1 : 2);
    }
    if (data.form == sReFsData::eForm::Runs)
        data.size = data.runs.GetEnd();
    return data;
}

bool cVRFSUniScanWorkerReFS::HoldsPageOf(const sVolumeRec &volume, const cExtentMap &runs) const
{
    return std::ranges::any_of(runs.GetExtents(), [&](const sExtent &run) {
        if (run.IsSparse())
            return false;
        const uint64_t first = static_cast<uint64_t>(run.volumeOffset) / kBlockSize;
        const uint64_t count = DivideUp(run.length, kBlockSize);
        // This is the first claimed page at or behind the start of the run, so the unsigned
        // difference in the loop cannot wrap.
        auto page = std::ranges::lower_bound(claimed_, first, {}, &sClaimedPage::sector);
        for (; page != claimed_.end() && page->sector - first < count; ++page) {
            std::array<uint8_t, 8> number = {};
            ReadBytesTolerant(*PlaceOfVolume(0).disk, page->sector * kBlockSize, number);
            // This reverses the sum in ScanSectors: page 5 of a volume at sector 1024 belongs at
            // 1024 + 5 * 32 = 1184. A first sector that wrapped around wraps back here.
            if (volume.firstSector + cByteView(number).U64(0) * (kPageSize / kBlockSize) == page->sector)
                return true;
        }
        return false;
    });
}

bool cVRFSUniScanWorkerReFS::BuildVolume(const sVolumeRec &volume, cVFSRSharedMemoryStorageV4 &store,
                                         bool isImported, const std::function<bool()> &step) const
{
    cTreeWriter writer(store, eReFs::Version1, isImported, GetSectorCount());
    const auto entryOf = [](uint64_t parent, std::string_view name, const sVRFSTimes &times) {
        return sVRFSEntry{IdOfReFsFolder(parent), cVRFSName(_guardchar<char>(name), false), times};
    };
    // The writer keeps the first entry of a folder. So the entries from the parents, which have
    // times, go before the own records, which then add only folders that are still absent or have
    // no name.
    for (const cFolders *folders : {&volume.folderEntries, &volume.folderInfos}) {
        for (const auto &[id, folder] : *folders)
            writer.PutFolder(id, entryOf(folder.parent, folder.name, folder.times));
    }

    std::vector<const sFileRec *> files;
    for (const sFileRec &file : volume.files)
        files.push_back(&file);
    // The newest go first, since NoteName recognises an older row only by a newer one noted before
    // it, and the writer mostly keeps the first copy under a key.
    std::ranges::stable_sort(files, std::greater(), &sFileRec::version);
    return std::ranges::all_of(files, [&](const sFileRec *file) {
        uint16_t flags = FlagsOfEntriesIn(file->parent);
        if (writer.NoteName(file->parent, volume.NameOf(*file), file->version))
            flags |= vrfs_flag::kDeleted;
        const sReFsData data = MapFile(volume, *file);
        if (HoldsPageOf(volume, data.runs))
            flags |= vrfs_flag::kDeleted | vrfs_flag::kOverwritten;
        writer.PutFile({.entry = entryOf(file->parent, volume.NameOf(*file), file->times),
                        .version = file->version,
                        .created = file->times.created,
                        .flags = flags},
                       data);
        return step();
    });
}

void cVRFSUniScanWorkerReFS::BuildResults(const cFileByTypeInfoProvider * /*fileTypes*/,
                                          cProgressNotifyTarget &progress, eImported imported)
{
    DropResults();
    // A single page is more likely a stray copy, in a page file or in a dump, than all that is left of a
    // volume.
    const auto countFiles = [](const sVolumeRec &volume) {
        return volume.pageCount > 1 ? volume.files.size() : 0;
    };
    size_t total = 0;
    for (const sVolumeRec &volume : volumes_)
        total += countFiles(volume);
    double done = 0;
    // BuildVolume calls this once for each file, so total is not 0 when it divides. After 3 of 12
    // files it reports 25.
    const auto step = [&] { return progress.ReportPercent(++done * 100 / static_cast<double>(total)); };

    bool hasImported = HasImported();
    for (const sVolumeRec &volume : volumes_) {
        // The flag is cleared only by a record of the mounted volume, so at most one record takes
        // the imported store.
        const bool isImported = volume.origin == kMountedOrigin && std::exchange(hasImported, false);
        const sResultShape shape{volume.firstSector, kClusterSize, volume.origin};
        const bool hasFiles = countFiles(volume) > 0;
        // The imported result is begun even when the scan has no files to add to it. Other volumes
        // need files to become a result.
        auto *store = isImported ? BeginImportedResult(shape, imported)
                      : hasFiles ? BeginResult(shape)
                                 : nullptr;
        if (store && hasFiles && !BuildVolume(volume, *store, isImported, step))
            return DropResults();
    }
}

// --- The saved state

bool cVRFSUniScanWorkerReFS::SaveVolume(const sVolumeRec &volume, cScanStateWriter &out)
{
    // LoadVolume reads the fields in just this order, and nothing in the stream names them, so
    // both must change together.
    const auto writeFolders = [&out](const cFolders &folders, bool hasTimes) {
        const auto write = [&out, hasTimes](const auto &entry) {
            const auto &[id, folder] = entry;
            out.Fields(id, folder.version, folder.parent);
            if (hasTimes)
                WriteTimes(folder.times, out);
            out.ShortText(folder.name);
        };
        out.Records(folders, write, 4);
    };
    out.Fields(volume.firstSector, volume.pageCount, volume.pageSize, volume.origin);
    writeFolders(volume.folderInfos, false);
    out.Number(volume.files.size(), 4);
    for (const sFileRec &file : volume.files) {
        // The length of the list is saved in bytes as 16 bits, which leaves room for 65535 / 8 =
        // 8191 words. A single file with more makes the whole save fail.
        if (file.runCount > UINT16_MAX / 8)
            return false;
        out.Fields(file.version, file.parent, file.size);
        WriteTimes(file.times, out);
        out.ShortText(volume.NameOf(file));
        out.Number(file.runCount * 8, 2);
        for (const uint64_t entry : volume.RunsOf(file))
            out.Number(entry, 8);
    }
    writeFolders(volume.folderEntries, true);
    return true;
}

bool cVRFSUniScanWorkerReFS::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    if (!SaveImported(out))
        return false;
    out.Records(claimed_, [&out](const sClaimedPage &page) { out.Number(page.sector, 8); });
    out.Number(volumes_.size(), 4);
    return std::ranges::all_of(volumes_,
                               [&out](const sVolumeRec &volume) { return SaveVolume(volume, out); }) &&
           out.Finish();
}

bool cVRFSUniScanWorkerReFS::LoadVolume(sVolumeRec &volume, cScanStateReader &in)
{
    const auto readFolders = [&in](cFolders &folders, bool hasTimes) {
        const auto read = [&in, &folders, hasTimes] {
            const uint64_t id = in.Number(8);
            // Braces make the reads run from left to right, which the arguments of a function call
            // would not guarantee. Each read moves on in the stream, so the order matters.
            sFolderRec folder{in.Number(8), in.Number(8), hasTimes ? ReadTimes(in) : sVRFSTimes(),
                              in.ShortText()};
            // An id or parent beyond the folder range, or an id that comes twice, refuses the
            // whole state.
            return !in.HasFailed() && std::max(id, folder.parent) <= kReFsLastFolder &&
                   folders.emplace(id, std::move(folder)).second;
        };
        return in.Records(read, 4);
    };
    in.Fields(volume.firstSector, volume.pageCount, volume.pageSize, volume.origin);
    if (!readFolders(volume.folderInfos, false))
        return false;
    for (uint64_t left = in.Number(4); left > 0; --left) {
        const sFileRec file{in.Number(8), in.Number(8), in.Number(8), ReadTimes(in)};
        const _guardchar<char> name = in.ShortText();
        const uint64_t length = in.Number(2);
        std::vector<uint64_t> runs;
        // A child page takes one word and a pair takes two. A length of 24 fits a child page and a
        // pair, but two pairs would read 32 bytes, and the check below then refuses the state.
        while (runs.size() * 8 < length) {
            runs.push_back(in.Number(8));
            if ((runs.back() & kIsChildPage) == 0)
                runs.push_back(in.Number(8));
        }
        if (in.HasFailed() || runs.size() * 8 != length || file.parent > kReFsLastFolder)
            return false;
        volume.AddFile(file, name, runs);
    }
    return readFolders(volume.folderEntries, true);
}

bool cVRFSUniScanWorkerReFS::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    claimed_.clear();
    if (!LoadImported(in) ||
        !in.Records(8, [this](cByteView page) { return AppendBySector(claimed_, {page.U64(0)}); }))
        return false;
    for (auto left = static_cast<int32_t>(in.Number(4)); left > 0; --left) {
        sVolumeRec &volume = volumes_.emplace_back();
        if (!LoadVolume(volume, in))
            return false;
        // The index is not part of the saved state. Without it, a scan that goes on from here
        // would open a second record for the same volume.
        volumeAt_.try_emplace({volume.firstSector, volume.pageSize}, volumes_.size() - 1);
    }
    return !in.HasFailed();
}

} // namespace tessaro
