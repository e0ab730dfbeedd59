#include "fs/fat/boot_sector.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

bool IsFat32(cByteView block)
{
    const cByteView type = block.Sub(82, 8);
    return type.StartsWith("FAT32") || type.StartsWith("TFAT32") || type.StartsWith("SQFS    ");
}

// 0 for another type than FAT12 and FAT16. Some formatters leave the width open: it follows from the sizes.
int SmallEntryBits(cByteView block, uint64_t fatSize, uint64_t clusterCount)
{
    const cByteView type = block.Sub(54, 8);
    if (type.StartsWith("FAT12"))
        return 12;
    if (type.StartsWith("FAT16") || type.StartsWith("TFAT16"))
        return 16;
    if (!type.StartsWith("FAT     "))
        return 0;
    return fatSize * 8 / clusterCount < 16 ? 12 : 16;
}

} // namespace

std::optional<sFatLayout> ReadFatBootSector(cByteView block)
{
    const uint32_t sectorSize = block.U16(11);
    const uint32_t sectorsPerCluster = block.U8(13);
    sFatLayout layout;
    sClusterLayout &clusters = layout.clusters;
    clusters.fatCount = block.U8(16);
    if (sectorSize < kBlockSize || !std::has_single_bit(sectorSize) ||
        !std::has_single_bit(sectorsPerCluster) || clusters.fatCount < 1 || clusters.fatCount > 2)
        return std::nullopt;

    const bool isFat32 = IsFat32(block);
    const uint32_t rootSectors = isFat32 ? 0 : (block.U16(17) * 32 + sectorSize - 1) / sectorSize;
    clusters.fatStart = uint64_t{block.U16(14)} * sectorSize;
    clusters.fatSize = uint64_t{isFat32 ? block.U32(36) : block.U16(22)} * sectorSize;
    layout.rootStart = clusters.fatStart + clusters.fatCount * clusters.fatSize;
    clusters.dataStart = layout.rootStart + uint64_t{rootSectors} * sectorSize;
    clusters.clusterSize = sectorSize * sectorsPerCluster;

    const uint64_t size = uint64_t{block.U16(19) != 0 ? block.U16(19) : block.U32(32)} * sectorSize;
    if (size < clusters.dataStart + clusters.clusterSize)
        return std::nullopt;
    clusters.clusterCount = static_cast<uint32_t>((size - clusters.dataStart) / clusters.clusterSize);

    if (isFat32) {
        clusters.entryBits = 28;
        layout.rootCluster = block.U32(44);
        layout.backupStart = uint64_t{block.U16(50)} * sectorSize;
        layout.label = block.Sub(71, 11).Text();
        return clusters.HasCluster(layout.rootCluster) ? std::optional(layout) : std::nullopt;
    }
    clusters.entryBits = SmallEntryBits(block, clusters.fatSize, clusters.clusterCount);
    layout.rootSize = block.U16(17) * 32;
    layout.label = block.Sub(43, 11).Text();
    return clusters.entryBits != 0 ? std::optional(layout) : std::nullopt;
}

std::optional<sFatLayout> ReadBackupFatBootSector(cBaseIO &volume)
{
    constexpr int64_t kBackupSector = 6;
    for (const int64_t blocksPerSector : {1, 8}) {
        std::array<uint8_t, kBlockSize> block;
        if (volume.ReadBlocksAt(kBackupSector * blocksPerSector, block.data(), 1) != 1 ||
            cByteView(block).U16(50) != kBackupSector)
            continue;
        const std::optional<sFatLayout> layout = ReadFatBootSector(block);
        if (layout && layout->IsFat32())
            return layout;
    }
    return std::nullopt;
}

} // namespace tessaro
