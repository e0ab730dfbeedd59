/*
 * Sorts raw sectors by their first bytes into the kinds of NTFS structures and notes what each
 * kind tells, with the sector it stood in. Examine picks the kind; a file record can also yield
 * folder entries and a table, an index block yields folder entries and one note of itself.
 * HasAnyIn searches the indexes by halves, so after sectors were examined out of order Sort has to
 * come first.
 */
#include "scan/workers/ntfs/found/found_structures.h"

#include "base/text/utf8.h"
#include "fs/core/fs_time.h"
#include "fs/ntfs/run_list.h"
#include "io/base_io.h"

#include <algorithm>
#include <bit>

namespace tessaro::ntfs_scan {
namespace {

// The first letter goes into the lowest byte, as in a little-endian number read from the disk:
// "INDX" gives 0x58444E49.
constexpr uint32_t Mark(const char (&text)[5])
{
    return static_cast<uint32_t>(text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24);
}

// "BOOTMGR" or "NTLDR", behind its length.
bool IsLoader(cByteView sector)
{
    const auto name = [&](uint16_t length) { return sector.Sub(2, 2 * length).WideText(); };
    return (sector.U16(0) == 7 && name(7) == u"BOOTMGR") || (sector.U16(0) == 5 && name(5) == u"NTLDR");
}

// A sector that was examined twice is kept once.
template <class Found> void SortBySector(std::vector<Found> &all)
{
    // Sorting comes first because unique drops only neighbours that are equal.
    std::ranges::sort(all, {}, &Found::sector);
    all.erase(std::ranges::unique(all, {}, &Found::sector).begin(), all.end());
}

} // namespace

uint32_t cFoundStructures::Examine(uint64_t sector, cByteView bytes)
{
    // Every sector of the disk comes here, and hardly any passes.
    const uint32_t mark = bytes.U32(0);
    if (mark == Mark("FILE") || mark == Mark("BAAD"))
        return AddRecord(sector, bytes);
    if (mark == Mark("INDX"))
        AddIndexBlock(sector, bytes);
    else if (mark >> 24 == 'N')
        AddBootSector(sector, bytes);
    // An index block also counts as one sector, so the sectors inside it are examined in their
    // turn.
    return 1;
}

// --- Records

uint32_t cFoundStructures::AddRecord(uint64_t sector, cByteView bytes)
{
    const sFoundRecord *record = records.Add(sector, bytes);
    if (!record)
        return 1;
    if (record->Is(sFoundRecord::kIsFolder)) {
        const auto root = records.GetLast().Find(eNtfsAttribute::IndexRoot, kFolderIndexName);
        const auto entries = root ? GetIndexRootEntries(root->GetValue()) : std::nullopt;
        for (const cNtfsIndexEntry &entry : entries.value_or(cNtfsIndexEntries({})))
            AddFolder(sector, entry.GetReference(), entry.GetFileName());
    }
    // A record that does not know its number may still be the first of a table, so AddTable
    // decides by its name.
    if (record->number <= 1 || record->number == kNoNumber)
        AddTable();
    return record->sectors;
}

// Notes record 0 ($MFT), and adds to it what record 1 ($MFTMirr) right behind it says.
void cFoundStructures::AddTable()
{
    // Works on the record that was added last, so it has to be called before another one is added.
    const sFoundRecord &record = records[records.GetCount() - 1];
    const auto name = records.FindPart(record, sFoundPart::Name);
    const auto data = records.GetLast().Find(eNtfsAttribute::Data);
    std::vector<sNtfsRun> runs;
    // A table is of use only with a known first cluster, which resident data or a run list that
    // begins with a hole cannot give.
    if (!name || !data || data->IsResident() || !DecodeNtfsRunList(*data, runs) || runs.empty() ||
        runs[0].cluster == kSparse)
        return;
    const auto cluster = static_cast<uint64_t>(runs[0].cluster);
    if (name->name == "$MFT" && record.number != 1)
        tables.push_back({.sector = record.sector,
                          .recordSize = record.Size(),
                          .clusterSize = data->GetClusterSize(),
                          .firstCluster = cluster,
                          .formatted = records.GetLast().FindFileName()->GetBytes().U64(8)});
    else if (name->name == "$MFTMirr" && !tables.empty() && data->GetClusterSize() != 0 &&
             tables.back().sector + record.sectors == record.sector) {
        // Only the latest table is compared, so record 0 must have been examined before its
        // neighbour. With records of 2 sectors and $MFT at sector 2048, $MFTMirr has to stand at
        // 2050.
        tables.back().clusterSize = data->GetClusterSize();
        tables.back().mirrorCluster = cluster;
    }
}

void cFoundStructures::Sort()
{
    records.Sort();
    SortBySector(tables);
    SortBySector(indexes);
    SortBySector(bootSectors);
}

void cFoundStructures::Clear()
{
    records = {};
    tables.clear();
    indexes.clear();
    folders.clear();
    bootSectors.clear();
    // The names of the folders are views into this memory, so it goes after them.
    names_.Release();
}

bool cFoundStructures::HasAnyIn(uint64_t firstSector, uint64_t sectorCount) const
{
    const auto isInside = [=](const auto &found) {
        // The first test keeps the difference from wrapping, and no sum of start and count is
        // needed that could overflow.
        return found.sector >= firstSector && found.sector - firstSector < sectorCount;
    };
    const uint32_t record = records.FindFrom(firstSector);
    const auto index = std::ranges::lower_bound(indexes, firstSector, {}, &sFoundIndex::sector);
    // In a sorted list the first one at or behind the start is enough: if it lies beyond the
    // range, so do the rest. Boot sectors are all tried, because those without a loader do not
    // count.
    return (record < records.GetCount() && isInside(records[record])) ||
           (index != indexes.end() && isInside(*index)) ||
           std::ranges::any_of(bootSectors,
                               [&](const auto &boot) { return boot.hasLoader && isInside(boot); });
}

// --- Indexes

std::optional<cNtfsIndexEntries> CopyIndexBlock(cByteView bytes, std::vector<uint8_t> &block)
{
    // The size at 32 is counted from byte 24, so a block of 4096 bytes says 4072 there. The sum
    // has 64 bits and cannot wrap.
    const uint64_t size = uint64_t{24} + bytes.U32(32);
    if (size < kBlockSize || !std::has_single_bit(size) || !bytes.Has(0, size))
        return std::nullopt;
    block.assign(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size));
    return OpenIndexBlock(block);
}

void cFoundStructures::AddIndexBlock(uint64_t sector, cByteView bytes)
{
    const auto entries = CopyIndexBlock(bytes, block_);
    if (!entries)
        return;
    uint64_t folder = 0;
    for (const cNtfsIndexEntry &entry : *entries) {
        const cNtfsFileName name = entry.GetFileName();
        // The parent that the last entry names is taken as the owner of the block; a block without
        // entries leaves 0 and is not noted.
        folder = name.GetBytes().U64(0);
        AddFolder(sector, entry.GetReference(), name);
    }
    if (RecordNumberOf(folder) != 0)
        indexes.push_back({sector, folder, bytes.U64(16) == 0});
}

void cFoundStructures::AddFolder(uint64_t sector, uint64_t folder, const cNtfsFileName &name)
{
    // A short DOS name is passed over, and so is record 0, which is the table and no folder.
    if (!name.IsFolder() || name.GetNameSpace() == cNtfsFileName::Dos || RecordNumberOf(folder) == 0)
        return;
    const cByteView bytes = name.GetBytes();
    AddFolder({.folder = folder,
               .parent = bytes.U64(0),
               .sector = sector,
               .changed = bytes.U64(24),
               .name = WideToUtf8Text(name.GetName())});
}

void cFoundStructures::AddFolder(sFoundFolder folder)
{
    folder.name = names_.Keep(folder.name).Text();
    folders.push_back(folder);
}

// --- Boot sectors

void cFoundStructures::AddBootSector(uint64_t sector, cByteView bytes)
{
    if (const auto geometry = ReadNtfsBootSector(bytes.Sub(0, kBlockSize)))
        bootSectors.push_back({.sector = sector,
                               .sectorCount = geometry->sectorCount * (bytes.U16(11) / kBlockSize),
                               .geometry = *geometry,
                               .hasLoader = IsLoader(bytes.Sub(kBlockSize))});
}

} // namespace tessaro::ntfs_scan
