#include "scan/workers/fat/family/volume.h"

#include <algorithm>

namespace tessaro::fat_scan {

void AppendClusters(cClusterRuns &runs, sClusterRun run)
{
    if (!runs.empty() && runs.back().first + runs.back().count == run.first)
        runs.back().count += run.count;
    else if (run.count != 0)
        runs.push_back(run);
}

uint64_t CountClusters(std::span<const sClusterRun> runs)
{
    uint64_t count = 0;
    for (const sClusterRun &run : runs)
        count += run.count;
    return count;
}

sVolumeGeometry sVolumeGeometry::From(const sClusterLayout &layout, uint32_t rootCluster,
                                      uint64_t firstSector)
{
    const uint64_t fat1 = firstSector + layout.fatStart / kBlockSize;
    const auto fatSize = static_cast<uint32_t>(std::min<uint64_t>(layout.fatSize / kBlockSize, UINT32_MAX));
    return {.entryBits = layout.entryBits,
            .fat1 = fat1,
            .fat2 = layout.fatCount > 1 ? fat1 + fatSize : kNoSector,
            .fatSize = fatSize,
            .firstFat = layout.firstFat,
            .dataStart = firstSector + layout.dataStart / kBlockSize,
            .clusterSize = layout.clusterSize,
            .clusterCount = layout.clusterCount,
            .rootCluster = rootCluster};
}

uint32_t sVolumeGeometry::ClusterAt(uint64_t sector) const
{
    const uint64_t index = (sector - dataStart) / GetClusterSectors();
    return index < clusterCount && index <= UINT32_MAX - kFirstCluster
               ? static_cast<uint32_t>(index + kFirstCluster)
               : 0;
}

sVolumeGeometry sVolumeGeometry::MovedBack(uint64_t sectors) const
{
    sVolumeGeometry moved = *this;
    moved.fat1 -= sectors;
    moved.fat2 -= fat2 == kNoSector ? 0 : sectors;
    moved.dataStart -= sectors;
    return moved;
}

void sVolumeGeometry::EndBefore(uint64_t sector)
{
    clusterCount =
        static_cast<uint32_t>(std::min<uint64_t>(clusterCount, (sector - dataStart) / GetClusterSectors()));
}

cExtentMap sVolumeGeometry::ToExtents(std::span<const sClusterRun> runs, uint64_t size) const
{
    cExtentMap extents(eGaps::Lost);
    for (const sClusterRun &run : runs) {
        const uint64_t sector = SectorOf(run.first);
        const uint64_t length = std::min(run.count * clusterSize, size - extents.GetEnd());
        if (sector > cExtentMap::kLongest / kBlockSize ||
            !extents.AppendRun(static_cast<int64_t>(sector * kBlockSize), length))
            break;
    }
    return extents;
}

void AddNewVolume(cVolumes &volumes, const sVolumeGeometry &geometry, eOrigin origin,
                  const cOnVolume &onVolume)
{
    const auto hasLikeClusters = [&](const auto &known) {
        return known.second.geometry.dataStart == geometry.dataStart &&
               known.second.geometry.clusterSize == geometry.clusterSize;
    };
    if (std::ranges::any_of(volumes, hasLikeClusters))
        return;
    uint64_t key = (geometry.HasFat() ? geometry.fat1 : geometry.dataStart) - 1;
    while (volumes.contains(key))
        --key;
    onVolume(volumes.emplace(key, sVolumeRec{geometry, origin}).first);
}

} // namespace tessaro::fat_scan
