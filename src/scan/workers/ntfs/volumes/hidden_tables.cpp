#include "scan/workers/ntfs/volumes/hidden_tables.h"

#include "fs/ntfs/mft.h"
#include "io/views/subrange_io.h"

#include <algorithm>
#include <set>

namespace tessaro::ntfs_scan {
namespace {

struct sTablePlace {
    uint64_t start = 0;  // of the volume
    uint64_t offset = 0; // of the table in it
    uint32_t clusterSize = 0;
    uint32_t recordSize = 0;

    auto operator<=>(const sTablePlace &) const = default;
};

std::set<sTablePlace> PlacesOfTables(const cFoundStructures &found)
{
    std::set<sTablePlace> places;
    for (const sFoundBootSector &boot : found.bootSectors) {
        for (const uint64_t start : {boot.sector, boot.sector - boot.sectorCount}) // it may be the copy
            places.insert(
                {start, boot.geometry.mftOffset, boot.geometry.clusterSize, boot.geometry.recordSize});
    }
    for (const sFoundTable &table : found.tables) {
        const uint64_t start = table.sector - table.mirrorCluster * (table.clusterSize / kBlockSize);
        if (table.mirrorCluster != 0)
            places.insert(
                {start, table.firstCluster * table.clusterSize, table.clusterSize, table.recordSize});
    }
    return places;
}

} // namespace

std::vector<uint64_t> FindHiddenRecords(const cBaseIO &disk, const sVolumeCandidate &mounted,
                                        const cFoundStructures &found)
{
    std::vector<uint64_t> sectors;
    const auto diskSectors = static_cast<uint64_t>(disk.GetBlockCount());
    for (const sTablePlace &place : PlacesOfTables(found)) {
        const uint64_t first = place.start + place.offset / kBlockSize;
        const uint32_t known = found.records.FindFrom(first);
        const bool wasSeen = (known < found.records.GetCount() && found.records[known].sector == first) ||
                             mounted.tablePositions.contains(first * kBlockSize);
        std::unique_ptr<cBaseIO> device = place.start < diskSectors && !wasSeen ? disk.Clone() : nullptr;
        if (!device)
            continue;
        const auto volume =
            std::make_shared<cSubrangeIO>(std::move(device), static_cast<int64_t>(place.start));
        cNtfsMft table(volume, place.clusterSize, place.recordSize);
        if (!table.Open(place.offset, 0) || table.IsAssumed())
            continue;
        for (const sExtent &piece : table.GetData().GetExtents()) {
            const uint64_t start = place.start + static_cast<uint64_t>(piece.volumeOffset) / kBlockSize;
            const uint64_t count = piece.length / kBlockSize;
            if (piece.IsSparse() || start >= diskSectors || count > diskSectors - start ||
                sectors.size() >= diskSectors)
                continue;
            for (uint64_t at = 0; at < count; at += place.recordSize / kBlockSize)
                sectors.push_back(start + at);
        }
    }

    std::ranges::sort(sectors);
    sectors.erase(std::ranges::unique(sectors).begin(), sectors.end());
    std::erase_if(sectors, [&found](uint64_t sector) {
        const uint32_t known = found.records.FindFrom(sector);
        return known < found.records.GetCount() && found.records[known].sector == sector;
    });
    return sectors;
}

} // namespace tessaro::ntfs_scan
