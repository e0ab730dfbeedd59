#include "fs/fat/boot_sector.h"

#include "fs/fat/backup_layout.h"

#include <array>
#include <bit>

namespace tessaro {
namespace {

constexpr uint32_t kFewestOfFat16 = 4085;
constexpr uint32_t kFewestOfFat32 = 65525;

bool HasFat32Name(cByteView block)
{
    const cByteView type = block.Sub(82, 8);
    return type.StartsWith("FAT32") || type.StartsWith("TFAT32") || type.StartsWith("SQFS    ");
}

bool HasFat16Name(cByteView block)
{
    const cByteView type = block.Sub(54, 8);
    return type.StartsWith("FAT16") || type.StartsWith("TFAT16");
}

bool HasSmallFatName(cByteView block)
{
    const cByteView type = block.Sub(54, 8);
    return HasFat16Name(block) || type.StartsWith("FAT12") || type.StartsWith("FAT     ");
}

// Some formatters leave the type text blank. The 16 bits for the size of a FAT are 0 on FAT32 alone.
bool IsFat32(cByteView block)
{
    return HasFat32Name(block) || (!HasSmallFatName(block) && block.U16(22) == 0);
}

bool HasRoomInFat(const sClusterLayout &clusters, uint32_t entryBits)
{
    return clusters.fatSize * 8 >= uint64_t{clusters.clusterCount} * entryBits;
}

// Whether the first sector of a FAT has entries of 16 bits. In one of 12 bits, a file that lies in one piece
// reads as clusters that are not there. Where no file has more than one cluster, both readings make sense.
bool BeginsWideFat(cByteView fat, const sClusterLayout &clusters)
{
    constexpr uint32_t kBadCluster = 0xFFF7; // behind it come the end marks
    constexpr uint32_t kStateBits = 0xC000;  // whether the volume was unmounted
    if (fat.U8(0) < 0xF0 || fat.U8(1) != 0xFF || (fat.U16(2) | kStateBits) != 0xFFFF)
        return false;
    for (uint32_t i = kFirstCluster; i < kBlockSize / 2; ++i) {
        const uint32_t entry = FatEntryAt(fat, 16, i);
        if (entry != 0 && entry < kBadCluster && !clusters.HasCluster(entry))
            return false;
    }
    return true;
}

// Whether a block without a type text is a boot sector all the same. Much else on a disk has a number where
// the size of a sector stands.
bool IsUnnamedFat(cByteView block, const sFatLayout &layout)
{
    const sClusterLayout &clusters = layout.clusters;
    const uint8_t jump = block.U8(0);
    const uint16_t rootEntries = block.U16(17);
    return (jump == 0xEB || jump == 0xE9) && block.U16(510) == 0xAA55 && block.U16(14) != 0 &&
           block.U8(21) >= 0xF0 && HasRoomInFat(clusters, static_cast<uint32_t>(clusters.entryBits)) &&
           (layout.IsFat32() ? rootEntries == 0 : rootEntries != 0 && clusters.clusterCount < kFewestOfFat32);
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
        clusters.firstFat = (block.U8(40) & 0x80) != 0 ? block.U8(40) & 15 : 0;
        layout.label = block.Sub(71, 11).Text();
        const bool isFat = HasFat32Name(block) || IsUnnamedFat(block, layout);
        return isFat && clusters.HasCluster(layout.rootCluster) ? std::optional(layout) : std::nullopt;
    }
    clusters.entryBits = clusters.clusterCount < kFewestOfFat16 ? 12 : 16;
    layout.rootSize = block.U16(17) * 32;
    layout.label = block.Sub(43, 11).Text();
    return HasSmallFatName(block) || IsUnnamedFat(block, layout) ? std::optional(layout) : std::nullopt;
}

std::optional<sFatLayout> ReadFatBootSector(cByteView block, cBaseIO &device, uint64_t sector)
{
    std::optional<sFatLayout> layout = ReadFatBootSector(block);
    if (!layout || layout->clusters.entryBits != 12 || !HasFat16Name(block) ||
        !HasRoomInFat(layout->clusters, 16))
        return layout;
    for (uint32_t copy = 0; copy < layout->clusters.fatCount; ++copy) {
        std::array<uint8_t, kBlockSize> fat;
        const uint64_t start = layout->clusters.fatStart + copy * layout->clusters.fatSize;
        if (device.ReadBytesExact(fat.data(), sector * kBlockSize + start, kBlockSize) &&
            BeginsWideFat(fat, layout->clusters))
            layout->clusters.entryBits = 16;
    }
    return layout;
}

std::optional<sFatLayout> ReadBackupFatBootSector(cBaseIO &volume)
{
    constexpr int64_t kBackupSector = 6;
    return ReadBackupLayout(volume, kBackupSector, ReadFatBootSector);
}

} // namespace tessaro
