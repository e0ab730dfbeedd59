#include "fs/exfat/boot_sector.h"

#include "fs/fat/backup_layout.h"

namespace tessaro {
namespace {

constexpr int64_t kBackupSector = 12;

} // namespace

std::optional<sExFatLayout> ReadExFatBootSector(cByteView block)
{
    constexpr int kLargestClusterShift = 25;
    const int sectorShift = block.U8(108);
    const int clusterShift = sectorShift + block.U8(109);
    if (!HasExFatName(block) || sectorShift < 9 || sectorShift > 16 || clusterShift > kLargestClusterShift ||
        block.U32(80) == 0 || block.U32(88) <= block.U32(80))
        return std::nullopt;

    sExFatLayout layout;
    sClusterLayout &clusters = layout.clusters;
    clusters.entryBits = 32;
    clusters.fatStart = uint64_t{block.U32(80)} << sectorShift;
    clusters.dataStart = uint64_t{block.U32(88)} << sectorShift;
    clusters.fatSize = clusters.dataStart - clusters.fatStart;
    clusters.clusterSize = 1u << clusterShift;
    clusters.clusterCount = block.U32(92);
    layout.rootCluster = block.U32(96);
    layout.backupStart = uint64_t{kBackupSector} << sectorShift;
    return clusters.HasCluster(layout.rootCluster) ? std::optional(layout) : std::nullopt;
}

std::optional<sExFatLayout> ReadBackupExFatBootSector(cBaseIO &volume)
{
    return ReadBackupLayout(volume, kBackupSector, ReadExFatBootSector);
}

} // namespace tessaro
