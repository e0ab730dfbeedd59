#include "fs/fat/boot_sector.h"

#include "fs/fat/backup_layout.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

bool IsFat32(cByteView block)
{
    const cByteView type = block.Sub(82, 8);
    return type.StartsWith("FAT32") || type.StartsWith("TFAT32") || type.StartsWith("SQFS    ");
}

// Whether a block without the type text of FAT12 or FAT16 is a boot sector of theirs all the same: some
// formatters leave the text blank. Much else on a disk has a number where the size of a sector stands.
bool IsUnnamedFat(cByteView block, const sClusterLayout &clusters)
{
    constexpr uint32_t kFewestOfFat32 = 65525;
    const uint8_t jump = block.U8(0);
    return (jump == 0xEB || jump == 0xE9) && block.U16(510) == 0xAA55 && block.U16(14) != 0 &&
           block.U16(17) != 0 && block.U8(21) >= 0xF0 && clusters.clusterCount < kFewestOfFat32 &&
           clusters.fatSize * 8 >=
               uint64_t{clusters.clusterCount} * static_cast<uint32_t>(clusters.entryBits);
}

bool HasSmallFatName(cByteView block)
{
    const cByteView type = block.Sub(54, 8);
    return type.StartsWith("FAT12") || type.StartsWith("FAT16") || type.StartsWith("TFAT16") ||
           type.StartsWith("FAT     ");
}

} // namespace

std::optional<sFatLayout> ReadFatBootSector(cByteView block)
{
    constexpr uint32_t kFewestOfFat16 = 4085;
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
        clusters.firstFat = (block.U8(40) & 0x80) != 0 ? block.U8(40) & 15 : 0;
        layout.label = block.Sub(71, 11).Text();
        return clusters.HasCluster(layout.rootCluster) ? std::optional(layout) : std::nullopt;
    }
    clusters.entryBits = clusters.clusterCount < kFewestOfFat16 ? 12 : 16;
    layout.rootSize = block.U16(17) * 32;
    layout.label = block.Sub(43, 11).Text();
    return HasSmallFatName(block) || IsUnnamedFat(block, clusters) ? std::optional(layout) : std::nullopt;
}

std::optional<sFatLayout> ReadBackupFatBootSector(cBaseIO &volume)
{
    constexpr int64_t kBackupSector = 6;
    return ReadBackupLayout(volume, kBackupSector, ReadFatBootSector);
}

} // namespace tessaro
