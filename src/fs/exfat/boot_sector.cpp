#include "fs/exfat/boot_sector.h"

#include <array>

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
    for (const int64_t blocksPerSector : {1, 2, 4, 8}) {
        const int64_t place = kBackupSector * blocksPerSector;
        std::array<uint8_t, kBlockSize> block;
        if (volume.ReadBlocksAt(place, block.data(), 1) != 1)
            continue;
        const std::optional<sExFatLayout> layout = ReadExFatBootSector(block);
        if (layout && layout->backupStart == static_cast<uint64_t>(place) * kBlockSize)
            return layout;
    }
    return std::nullopt;
}

} // namespace tessaro
