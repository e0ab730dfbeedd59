#include "storage/volume_signs.h"

#include "base/tree_map.h"
#include "io/base_io.h"

#include <array>
#include <bit>

namespace tessaro {
namespace {

struct sVolumeSize {
    uint64_t unitSize = 0; // in bytes; a sector when it makes no sense
    uint64_t unitCount = 0;
    bool isBackup = false; // the block is a copy, not the one that stands in its place

    uint64_t GetSectorCount() const
    {
        uint64_t sectors = 0;
        const uint64_t unitSectors = std::max<uint64_t>(unitSize / kBlockSize, 1);
        return __builtin_mul_overflow(unitCount, unitSectors, &sectors) ? UINT64_MAX : sectors;
    }
};

struct sSign {
    eFsType type;
    uint32_t sector; // where the block stands, from the volume's first sector
    bool (*isIt)(cByteView block);
    sVolumeSize (*getSize)(cByteView block) = nullptr; // null for those that are known by their sign alone
    // A lost volume is believed when its units are at least so large and more than so many. It is not looked
    // for when the first is 0.
    uint32_t leastUnit = 0;
    uint32_t fewUnits = 0;
};

bool IsSectorMultiple(uint64_t size) { return size != 0 && size % kBlockSize == 0; }

bool IsFatParameterBlock(cByteView block)
{
    const uint16_t sectorSize = block.U16(11);
    return (block.U16(19) != 0 || block.U32(32) != 0) && sectorSize >= 512 && std::has_single_bit(sectorSize);
}

sVolumeSize GetFatSize(cByteView block)
{
    return {block.U16(11), block.U32(32) != 0 ? block.U32(32) : block.U16(19)};
}

bool IsExt(cByteView block)
{
    const uint64_t blockShift = block.U32(24);
    const uint64_t fragmentShift = block.U32(28);
    return block.U16(56) == 0xEF53 && blockShift <= 6 && fragmentShift <= 6 &&
           block.U32(32) * blockShift == block.U32(36) * fragmentShift;
}

sVolumeSize GetExtSize(cByteView block)
{
    constexpr int kClean = 1; // and its backups are marked as not clean
    const uint64_t blocks = uint64_t{block.U32(336)} << 32 | block.U32(4);
    return {uint64_t{1024} << block.U32(24), blocks, block.U16(58) != kClean};
}

bool IsHfsPlus(cByteView block)
{
    const uint32_t blockSize = block.U32Be(40);
    return blockSize >= 512 && std::has_single_bit(blockSize) && block.U32Be(44) != 0 &&
           block.U32Be(44) >= block.U32Be(48);
}

sVolumeSize GetHfsPlusSize(cByteView block) { return {block.U32Be(40), block.U32Be(44)}; }

constexpr uint32_t kUfs1 = 0x00011954;
constexpr uint32_t kUfs1Other = 0x00DECADE;
constexpr uint32_t kUfs2 = 0x19540119;

bool IsUfsGeometry(uint32_t blockSize, uint32_t fragmentSize, uint32_t fragmentsPerBlock)
{
    return IsSectorMultiple(blockSize) && IsSectorMultiple(fragmentSize) &&
           uint64_t{fragmentsPerBlock} * fragmentSize == blockSize;
}

bool IsUfs(cByteView block, uint32_t magic)
{
    return block.U32(1372) == magic && IsUfsGeometry(block.U32(48), block.U32(52), block.U32(56));
}

bool IsUfsBe(cByteView block, uint32_t magic)
{
    return block.U32Be(1372) == magic && IsUfsGeometry(block.U32Be(48), block.U32Be(52), block.U32Be(56));
}

sVolumeSize GetUfsSize(cByteView block) { return {block.U32(52), block.U64(1088)}; }

sVolumeSize GetUfsBeSize(cByteView block) { return {block.U32Be(52), block.U64Be(1088)}; }

bool IsScoFs(cByteView block, uint32_t magic)
{
    return block.U32(504) == magic && block.U32(508) >= 1 && block.U32(508) <= 3;
}

bool IsDtfs(cByteView block)
{
    return block.U32(0) == 0xA071490A &&
           (block.U32(8) == 0 || block.U32(16) < 2 || block.U32(16) >= block.U32(8));
}

// The first that fits is taken, so what is easily mistaken or left over from an older volume stands last.
constexpr sSign kSigns[] = {
    {eFsType::Ntfs, 0, [](cByteView b) { return b.Sub(3).StartsWith("NTFS    "); },
     [](cByteView b) {
         return sVolumeSize{b.U16(11), b.U64(40)};
     },
     512, 2048},
    {eFsType::ReFs, 0,
     [](cByteView b) { return b.Sub(3).StartsWith("ReFS") && b.Sub(16).StartsWith("FSRS"); },
     [](cByteView b) {
         return sVolumeSize{b.U32(32), b.U64(24)};
     },
     512, 2048},
    {eFsType::Btrfs, 128, [](cByteView b) { return b.Sub(64).StartsWith("_BHRfS_M"); }},
    {eFsType::Fat, 0,
     [](cByteView b) {
         return (b.Sub(54).StartsWith("FAT12") || b.Sub(54).StartsWith("FAT16")) && IsFatParameterBlock(b);
     },
     GetFatSize},
    {eFsType::Fat32, 0, [](cByteView b) { return b.Sub(82).StartsWith("FAT32") && IsFatParameterBlock(b); },
     GetFatSize, 512, 2048},
    {eFsType::ExFat, 0,
     [](cByteView b) { return b.Sub(3).StartsWith("EXFAT   ") && b.U8(108) >= 9 && b.U8(108) <= 12; },
     [](cByteView b) {
         return sVolumeSize{uint64_t{1} << b.U8(108), b.U64(72)};
     },
     512, 2048},
    {eFsType::Vmfs, 4096, [](cByteView b) { return b.U32(0) == 0x2FABF15E; }},
    {eFsType::Xfs, 0, [](cByteView b) { return b.StartsWith("XFSB"); },
     [](cByteView b) {
         return sVolumeSize{b.U32Be(4), b.U64Be(8)};
     },
     4096, 0},
    {eFsType::Zfs, 256, [](cByteView b) { return b.U64(0) == 0xBAB10C || b.U64Be(0) == 0xBAB10C; }},
    {eFsType::LinuxJfs, 64, [](cByteView b) { return b.StartsWith("JFS1"); }},
    {eFsType::AixJfs1, 8, [](cByteView b) { return b.U32(0) == 0x43218765 || b.U32Be(0) == 0x43218765; }},
    {eFsType::AixJ2fs, 64, [](cByteView b) { return b.StartsWith("J2FS"); }},
    {eFsType::ReiserFs, 128, [](cByteView b) { return b.Sub(52).StartsWith("ReIsEr"); },
     [](cByteView b) {
         return sVolumeSize{b.U16(44), b.U32(0)};
     }},
    {eFsType::HfsPlus, 2, [](cByteView b) { return b.StartsWith("H+") && IsHfsPlus(b); }, GetHfsPlusSize,
     4096, 0},
    {eFsType::HfsPlus, 2, [](cByteView b) { return b.StartsWith("HX") && IsHfsPlus(b); }, GetHfsPlusSize},
    {eFsType::Iso9660, 64,
     [](cByteView b) { return b.Sub(1).StartsWith("CD001") || b.Sub(1).StartsWith("CDROM"); }},
    {eFsType::Dtfs, 1, IsDtfs},
    {eFsType::UfsBigEndian, 128, [](cByteView b) { return IsUfsBe(b, kUfs2); }, GetUfsBeSize},
    {eFsType::Ufs, 128, [](cByteView b) { return IsUfs(b, kUfs2); }, GetUfsSize},
    {eFsType::UfsBigEndian, 16, [](cByteView b) { return IsUfsBe(b, kUfs1) || IsUfsBe(b, kUfs1Other); },
     GetUfsBeSize},
    {eFsType::Ufs, 16, [](cByteView b) { return IsUfs(b, kUfs1) || IsUfs(b, kUfs1Other); }, GetUfsSize},
    {eFsType::Apfs, 0, [](cByteView b) { return b.Sub(32).StartsWith("NXSB"); },
     [](cByteView b) {
         return sVolumeSize{b.U32(36), b.U64(40)};
     },
     4096, 2048},
    {eFsType::Ext, 2, IsExt, GetExtSize, 1024, 2048},
    {eFsType::Eafs, 1, [](cByteView b) { return IsScoFs(b, 0xFD187E21); }},
    {eFsType::Htfs, 1, [](cByteView b) { return IsScoFs(b, 0xA060492A); }},
};

// Recorders of surveillance cameras, which take the whole disk.
bool IsRecorderDisk(cByteView start)
{
    const cByteView version = start.Sub(4);
    return start.Sub(528).StartsWith("HIKVISIO") ||
           (start.StartsWith("DHFS") && version.StartsWith({"4.1\0", 4})) ||
           (start.StartsWith("WFS0") &&
            (version.StartsWith({".4\0\0", 4}) || version.StartsWith({".5\0\0", 4})));
}

} // namespace

std::optional<sVolumeAtSign> IdentifyVolume(uint64_t sector, cByteView block,
                                            const std::function<bool(eFsType)> &isWanted)
{
    for (const sSign &sign : kSigns) {
        if ((isWanted && !isWanted(sign.type)) || !sign.isIt(block))
            continue;
        // Copies of this one stand in other places, and say where.
        const uint64_t place = sign.type == eFsType::Btrfs ? block.U64(48) / kBlockSize : sign.sector;
        // The first sectors of a disk are no place for these two to begin in.
        const bool isLate = sign.type == eFsType::Ntfs || sign.type == eFsType::ReFs;
        if (sector >= std::max<uint64_t>(place, isLate ? 2 : 0))
            return sVolumeAtSign{sign.type, sector - place};
    }
    return std::nullopt;
}

std::optional<sVolumeClaim> RecogniseVolume(cBaseIO &io, uint64_t firstSector)
{
    cTreeMap<uint32_t, std::array<uint8_t, 3 * kBlockSize>>
        blocks; // by their sector; zeros for unreadable ones
    for (const sSign &sign : kSigns) {
        if (!sign.getSize)
            continue;
        const auto [place, isNew] = blocks.try_emplace(sign.sector);
        if (isNew)
            io.ReadBlocksAt(static_cast<int64_t>(firstSector + sign.sector), place->second.data(), 3);
        if (sign.isIt(place->second))
            return sVolumeClaim{sign.type, sign.getSize(place->second).GetSectorCount()};
    }
    return std::nullopt;
}

std::optional<uint64_t> FsSizeFromBootSector(cByteView start, uint64_t limit, uint64_t firstSector)
{
    if (firstSector == 0 && IsRecorderDisk(start))
        return limit;

    for (const sSign &sign : kSigns) {
        const cByteView block = start.Sub(uint64_t{sign.sector} * kBlockSize);
        if (sign.leastUnit == 0 || !sign.isIt(block))
            continue;
        sVolumeSize size = sign.getSize(block);
        if (size.isBackup || size.unitSize < sign.leastUnit || size.unitSize > 65536 ||
            !std::has_single_bit(size.unitSize) || size.unitCount <= sign.fewUnits || size.unitCount > limit)
            continue;
        if (sign.type == eFsType::Ntfs)
            ++size.unitCount; // the copy of its boot sector stands behind it
        if (size.GetSectorCount() <= limit)
            return size.GetSectorCount();
    }
    return std::nullopt;
}

} // namespace tessaro
