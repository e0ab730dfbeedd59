#include "scan/workers/ntfs/state_notes.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <map>

namespace tessaro::ntfs_scan {
namespace {

constexpr uint8_t kLargestClusterShift = 21;

template <class Found> bool IsAscending(const std::vector<Found> &all)
{
    return std::ranges::adjacent_find(all, std::greater_equal(), &Found::sector) == all.end();
}

void WriteRecord(const sFoundRecord &record, cByteView parts, cScanStateWriter &out)
{
    out.Fields(record.sector, record.owner, record.version, record.changed, record.modified, record.accessed,
               record.created, record.number, record.sequence, record.flags, record.sectors,
               record.clusterShift);
    out.Number(parts.Size(), 4);
    out.Bytes(parts);
}

bool ReadRecord(cFoundRecords &records, cScanStateReader &in)
{
    const std::vector<uint8_t> bytes = in.Bytes(58);
    const cByteView head(bytes);
    const sFoundRecord record{.sector = head.U64(0),
                              .owner = head.U64(8),
                              .version = head.U64(16),
                              .changed = head.U64(24),
                              .parts = {},
                              .modified = head.U32(32),
                              .accessed = head.U32(36),
                              .created = head.U32(40),
                              .number = head.U32(44),
                              .sequence = head.U16(48),
                              .flags = head.U16(50),
                              .sectors = head.U8(52),
                              .clusterShift = head.U8(53)};
    const bool isNext = records.GetCount() == 0 || record.sector > records[records.GetCount() - 1].sector;
    if (!isNext || !std::has_single_bit(record.Size()) || record.clusterShift > kLargestClusterShift ||
        (record.clusterShift != 0 && record.ClusterSize() < kBlockSize))
        return false;
    records.Add(record, in.Bytes(head.U32(54)));
    return !in.HasFailed();
}

bool ReadTables(cFoundStructures &found, cScanStateReader &in)
{
    return in.Records(36, [&found](cByteView table) {
        const uint32_t index = found.records.FindFrom(table.U64(0));
        if (index == found.records.GetCount() || found.records[index].sector != table.U64(0))
            return false;
        found.tables.push_back({.sector = table.U64(0),
                                .recordSize = found.records[index].Size(),
                                .clusterSize = table.U32(8),
                                .firstCluster = table.U64(12),
                                .mirrorCluster = table.U64(20),
                                .formatted = table.U64(28)});
        return table.U32(8) == 0 ? table.U64(20) == 0
                                 : AreNtfsSizes(table.U32(8), found.records[index].Size());
    });
}

bool ReadFolders(cFoundStructures &found, cScanStateReader &in)
{
    const auto readFolder = [&] {
        const std::vector<uint8_t> bytes = in.Bytes(34);
        const cByteView head(bytes);
        const std::vector<uint8_t> name = in.Bytes(head.U16(32));
        found.AddFolder({head.U64(0), head.U64(8), head.U64(16), head.U64(24), cByteView(name).Text()});
        return true;
    };
    return in.Records(readFolder);
}

bool ReadBootSectors(cFoundStructures &found, cScanStateReader &in)
{
    return in.Records(33, [&found](cByteView boot) {
        found.bootSectors.push_back(
            {.sector = boot.U64(0),
             .sectorCount = boot.U64(8),
             .geometry = {.clusterSize = boot.U32(24), .recordSize = boot.U32(28), .mftOffset = boot.U64(16)},
             .hasLoader = boot.U8(32) != 0});
        return AreNtfsSizes(boot.U32(24), boot.U32(28));
    });
}

} // namespace

void WriteNotes(const cFoundStructures &found, cScanStateWriter &out)
{
    out.Number(found.records.GetCount(), 8);
    for (uint32_t i = 0; i < found.records.GetCount(); ++i)
        WriteRecord(found.records[i], found.records.GetPackedParts(found.records[i]), out);
    out.Records(found.tables, [&out](const sFoundTable &table) {
        out.Fields(table.sector, table.clusterSize, table.firstCluster, table.mirrorCluster, table.formatted);
    });
    out.Records(found.indexes,
                [&out](const sFoundIndex &index) { out.Fields(index.sector, index.folder, index.isFirst); });
    out.Records(found.folders, [&out](const sFoundFolder &folder) {
        out.Fields(folder.folder, folder.parent, folder.sector, folder.changed);
        out.Number(folder.name.size(), 2);
        out.Bytes(folder.name);
    });
    out.Records(found.bootSectors, [&out](const sFoundBootSector &boot) {
        out.Fields(boot.sector, boot.sectorCount, boot.geometry.mftOffset, boot.geometry.clusterSize,
                   boot.geometry.recordSize, boot.hasLoader);
    });
}

bool ReadNotes(cFoundStructures &found, cScanStateReader &in)
{
    const auto takeIndex = [&found](cByteView index) {
        found.indexes.push_back({index.U64(0), index.U64(8), index.U8(16) != 0});
        return true;
    };
    return in.Records([&] { return ReadRecord(found.records, in); }) && ReadTables(found, in) &&
           in.Records(17, takeIndex) && ReadFolders(found, in) && ReadBootSectors(found, in) &&
           IsAscending(found.tables) && IsAscending(found.indexes) && IsAscending(found.bootSectors);
}

void WriteNotes(const sVolumeCandidate &imported, cScanStateWriter &out)
{
    out.Fields(imported.formatted, imported.ownSectors);
    out.Records(imported.table.GetExtents(), [&out](const sExtent &piece) {
        out.Fields(piece.fileOffset, piece.volumeOffset, piece.length);
    });
    out.Records(std::map(imported.folders.begin(), imported.folders.end()),
                [&out](const auto &folder) { out.Fields(folder.first, folder.second); });
    out.Records(imported.tableVersions, [&out](const sVersion &file) { out.Fields(file.id, file.version); });
}

bool ReadNotes(sVolumeCandidate &imported, cScanStateReader &in)
{
    in.Fields(imported.formatted, imported.ownSectors);
    imported.tableVersions.clear();
    const auto takePiece = [&imported](cByteView piece) {
        const auto place = static_cast<int64_t>(piece.U64(8));
        return place >= 0 && imported.table.InsertRun(piece.U64(0), place, piece.U64(16));
    };
    const auto takeFolder = [&imported](cByteView folder) {
        return imported.folders.emplace(folder.U64(0), folder.U64(8)).second;
    };
    const auto takeFile = [&imported](cByteView file) {
        imported.tableVersions.push_back({file.U64(0), file.U64(8)});
        return true;
    };
    return in.Records(24, takePiece) && in.Records(16, takeFolder) && in.Records(16, takeFile) &&
           std::ranges::is_sorted(imported.tableVersions, {}, &sVersion::id);
}

} // namespace tessaro::ntfs_scan
