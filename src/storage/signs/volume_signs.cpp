#include "storage/signs/volume_signs.h"

#include "base/containers/tree_map.h"
#include "base/rounding.h"
#include "io/base_io.h"
#include "storage/signs/udf_tag.h"

#include <algorithm>
#include <array>
#include <bit>

namespace tessaro {
namespace {

using namespace std::string_view_literals;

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
    uint32_t at;     // where the block says what it is
    std::string_view text;
    bool (*isSane)(cByteView block) = nullptr;         // what else must be true
    sVolumeSize (*getSize)(cByteView block) = nullptr; // null where the block does not tell
    // For the search for deleted partitions: a volume must have units of at least leastUnit bytes, and more
    // than fewUnits of them. With a leastUnit of 0 the search leaves this type out.
    uint32_t leastUnit = 0;
    uint32_t fewUnits = 0;

    bool IsOn(cByteView block) const { return block.Sub(at).StartsWith(text) && (!isSane || isSane(block)); }
};

sVolumeSize NtfsSize(cByteView b) { return {b.U16(11), b.U64(40)}; }

bool IsReFs(cByteView b) { return b.Sub(16).StartsWith("FSRS"); }
sVolumeSize ReFsSize(cByteView b) { return {b.U32(32), b.U64(24)}; }

bool IsFat(cByteView b)
{
    return (b.U16(19) != 0 || b.U32(32) != 0) && b.U16(11) >= 512 && std::has_single_bit(b.U16(11));
}
sVolumeSize FatSize(cByteView b) { return {b.U16(11), b.U32(32) != 0 ? b.U32(32) : b.U16(19)}; }

bool IsExFat(cByteView b) { return b.U8(108) >= 9 && b.U8(108) <= 12; }
sVolumeSize ExFatSize(cByteView b) { return {uint64_t{1} << b.U8(108), b.U64(72)}; }

sVolumeSize XfsSize(cByteView b) { return {b.U32Be(4), b.U64Be(8)}; }
sVolumeSize ReiserFsSize(cByteView b) { return {b.U16(44), b.U32(0)}; }
sVolumeSize ApfsSize(cByteView b) { return {b.U32(36), b.U64(40)}; }

bool IsHfsPlus(cByteView b)
{
    return b.U32Be(40) >= 512 && std::has_single_bit(b.U32Be(40)) && b.U32Be(44) != 0 &&
           b.U32Be(44) >= b.U32Be(48);
}
sVolumeSize HfsPlusSize(cByteView b) { return {b.U32Be(40), b.U32Be(44)}; }

bool IsUfsGeometry(uint32_t blockSize, uint32_t fragmentSize, uint32_t fragmentsPerBlock)
{
    return blockSize != 0 && blockSize % kBlockSize == 0 && fragmentSize != 0 &&
           fragmentSize % kBlockSize == 0 && uint64_t{fragmentsPerBlock} * fragmentSize == blockSize;
}
bool IsUfs(cByteView b) { return IsUfsGeometry(b.U32(48), b.U32(52), b.U32(56)); }
sVolumeSize UfsSize(cByteView b) { return {b.U32(52), b.U64(1088)}; }
bool IsUfsBe(cByteView b) { return IsUfsGeometry(b.U32Be(48), b.U32Be(52), b.U32Be(56)); }
sVolumeSize UfsBeSize(cByteView b) { return {b.U32Be(52), b.U64Be(1088)}; }

bool IsExt(cByteView b)
{
    const uint64_t blockShift = b.U32(24);
    const uint64_t clusterShift = b.U32(28);
    return blockShift <= 6 && clusterShift <= 6 && b.U32(32) * blockShift == b.U32(36) * clusterShift;
}
sVolumeSize ExtSize(cByteView b)
{
    constexpr int kClean = 1; // and its backups are marked as not clean
    return {uint64_t{1024} << b.U32(24), uint64_t{b.U32(336)} << 32 | b.U32(4), b.U16(58) != kClean};
}

bool IsUdfAnchor(cByteView b) { return CheckUdfDescriptorTag(b.Sub(0, kBlockSize)); }

bool IsSco(cByteView b) { return b.U32(508) >= 1 && b.U32(508) <= 3; }
bool IsDtfs(cByteView b) { return b.U32(8) == 0 || b.U32(16) < 2 || b.U32(16) >= b.U32(8); }

// The first that fits is taken, so what is easily mistaken or left over from an older volume stands last.
constexpr sSign kSigns[] = {
    {eFsType::Ntfs, 0, 3, "NTFS    ", nullptr, NtfsSize, 512, 2048},
    {eFsType::ReFs, 0, 3, "ReFS", IsReFs, ReFsSize, 512, 2048},
    {eFsType::Btrfs, 128, 64, "_BHRfS_M"},
    {eFsType::Fat, 0, 54, "FAT12", IsFat, FatSize},
    {eFsType::Fat, 0, 54, "FAT16", IsFat, FatSize},
    {eFsType::Fat32, 0, 82, "FAT32", IsFat, FatSize, 512, 2048},
    {eFsType::ExFat, 0, 3, "EXFAT   ", IsExFat, ExFatSize, 512, 2048},
    {eFsType::Vmfs, 4096, 0, "\x5E\xF1\xAB\x2F"},
    {eFsType::Xfs, 0, 0, "XFSB", nullptr, XfsSize, 4096, 0},
    {eFsType::Zfs, 256, 0, "\x0C\xB1\xBA\0\0\0\0\0"sv},
    {eFsType::Zfs, 256, 0, "\0\0\0\0\0\xBA\xB1\x0C"sv},
    {eFsType::LinuxJfs, 64, 0, "JFS1"},
    {eFsType::AixJfs1, 8, 0, "\x65\x87\x21\x43"},
    {eFsType::AixJfs1, 8, 0, "\x43\x21\x87\x65"},
    {eFsType::AixJ2fs, 64, 0, "J2FS"},
    {eFsType::ReiserFs, 128, 52, "ReIsEr", nullptr, ReiserFsSize},
    {eFsType::HfsPlus, 2, 0, "H+", IsHfsPlus, HfsPlusSize, 4096, 0},
    {eFsType::HfsPlus, 2, 0, "HX", IsHfsPlus, HfsPlusSize},
    {eFsType::Udf, 256, 0, "\x02\0"sv, IsUdfAnchor},
    {eFsType::Iso9660, 64, 1, "CD001"},
    {eFsType::Iso9660, 64, 1, "CDROM"},
    {eFsType::Dtfs, 1, 0, "\x0A\x49\x71\xA0", IsDtfs},
    {eFsType::UfsBigEndian, 128, 1372, "\x19\x54\x01\x19", IsUfsBe, UfsBeSize},
    {eFsType::Ufs, 128, 1372, "\x19\x01\x54\x19", IsUfs, UfsSize},
    {eFsType::UfsBigEndian, 16, 1372, "\0\x01\x19\x54"sv, IsUfsBe, UfsBeSize},
    {eFsType::UfsBigEndian, 16, 1372, "\0\xDE\xCA\xDE"sv, IsUfsBe, UfsBeSize},
    {eFsType::Ufs, 16, 1372, "\x54\x19\x01\0"sv, IsUfs, UfsSize},
    {eFsType::Ufs, 16, 1372, "\xDE\xCA\xDE\0"sv, IsUfs, UfsSize},
    {eFsType::Apfs, 0, 32, "NXSB", nullptr, ApfsSize, 4096, 2048},
    {eFsType::Ext, 2, 56, "\x53\xEF", IsExt, ExtSize, 1024, 2048},
    {eFsType::Eafs, 1, 504, "\x21\x7E\x18\xFD", IsSco},
    {eFsType::Htfs, 1, 504, "\x2A\x49\x60\xA0", IsSco},
};

// The copy of its first block that a volume keeps far behind it. Something in it must tell that it belongs
// there: in a volume that is cut into stripes, another copy may stand in that place.
struct sFarCopy {
    uint64_t (*getSector)(cByteView start); // counted from the volume's first; 0 for none
    bool (*isCopy)(cByteView start, cByteView copy);
};

constexpr sFarCopy kFarCopies[] = {
    // Behind the last sector that the volume counts. The serial number stands at 72.
    {[](cByteView start) {
         return start.Sub(3).StartsWith("NTFS    ") ? NtfsSize(start).GetSectorCount() : 0;
     },
     [](cByteView start, cByteView copy) {
         return copy.Sub(3, 8) == start.Sub(3, 8) && copy.Sub(72, 8) == start.Sub(72, 8);
     }},
    // The second FAT, which begins with the kind of medium.
    {[](cByteView start) {
         return start.Sub(82).StartsWith("FAT32") && IsFat(start) && start.U8(16) > 1
                    ? (uint64_t{start.U16(14)} + start.U32(36)) * (start.U16(11) / kBlockSize)
                    : 0;
     },
     [](cByteView start, cByteView copy) {
         return (copy.U32(0) | 0xF0000000) == (0xFFFFFF00 | start.U8(21));
     }},
    // The root folder of exFAT, which says how large the bitmap of the clusters is.
    {[](cByteView start) {
         const uint64_t cluster = start.U32(96);
         return start.Sub(3).StartsWith("EXFAT   ") && IsExFat(start) && start.U8(109) <= 16 && cluster >= 2
                    ? (start.U32(88) + ((cluster - 2) << start.U8(109))) << (start.U8(108) - 9)
                    : 0;
     },
     [](cByteView start, cByteView copy) {
         for (size_t at = 0; at < kBlockSize; at += 32)
             if (copy.U8(at) == 0x81 && copy.U64(at + 24) == DivideUp(start.U32(92), 8))
                 return true;
         return false;
     }},
    // The header of the second allocation group, which has its number at 8.
    {[](cByteView start) {
         const uint64_t groupSectors = uint64_t{start.U32Be(84)} * (start.U32Be(4) / kBlockSize);
         return start.StartsWith("XFSB") && start.U32Be(88) > 1 ? groupSectors + start.U16Be(102) / kBlockSize
                                                                : 0;
     },
     [](cByteView, cByteView copy) { return copy.StartsWith("XAGF") && copy.U32Be(8) == 1; }},
    // The superblock of the second group. The group's number stands at 90, the volume's id at 104.
    {[](cByteView start) {
         const cByteView super = start.Sub(1024);
         const uint64_t secondGroup = uint64_t{super.U32(20)} + super.U32(32);
         return super.Sub(56).StartsWith("\x53\xEF") && IsExt(super) && secondGroup < super.U32(4)
                    ? secondGroup * (uint64_t{2} << super.U32(24))
                    : 0;
     },
     [](cByteView start, cByteView copy) {
         return copy.U16(90) == 1 && copy.Sub(104, 16) == start.Sub(1024 + 104, 16);
     }},
    // The backup header of a GPT, which has its own place at 24.
    {[](cByteView start) {
         const cByteView header = start.Sub(kBlockSize);
         return header.StartsWith("EFI PART") ? header.U64(32) : 0;
     },
     [](cByteView start, cByteView copy) { return copy.U64(24) == start.U64(kBlockSize + 32); }},
};

// Recorders of surveillance cameras, which take the whole disk.
bool IsRecorderDisk(cByteView start)
{
    return start.Sub(528).StartsWith("HIKVISIO") || start.StartsWith("DHFS4.1\0"sv) ||
           start.StartsWith("WFS0.4\0\0"sv) || start.StartsWith("WFS0.5\0\0"sv);
}

} // namespace

std::optional<sVolumeAtSign> IdentifyVolume(uint64_t sector, cByteView block,
                                            const std::function<bool(eFsType)> &isWanted)
{
    for (const sSign &sign : kSigns) {
        if ((isWanted && !isWanted(sign.type)) || !sign.IsOn(block))
            continue;
        // Btrfs keeps copies of its superblock, and each tells its own place.
        const uint64_t place = sign.type == eFsType::Btrfs ? block.U64(48) / kBlockSize : sign.sector;
        // An NTFS or ReFS boot sector counts only from sector 2 of the disk on.
        const bool isLate = sign.type == eFsType::Ntfs || sign.type == eFsType::ReFs;
        if (sector >= std::max<uint64_t>(place, isLate ? 2 : 0))
            return sVolumeAtSign{sign.type, sector - place};
    }
    return std::nullopt;
}

std::optional<sVolumeClaim> RecogniseVolume(cBaseIO &io, uint64_t firstSector)
{
    cTreeMap<uint32_t, std::array<uint8_t, 3 * kBlockSize>> blocks; // by their sector
    for (const sSign &sign : kSigns) {
        if (!sign.getSize)
            continue;
        const auto [place, isNew] = blocks.try_emplace(sign.sector);
        if (isNew)
            io.ReadBlocksAt(static_cast<int64_t>(firstSector + sign.sector), place->second.data(), 3);
        if (sign.IsOn(place->second))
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
        if (sign.leastUnit == 0 || !sign.IsOn(block))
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

std::optional<sFarVolume> FindFarVolume(cBaseIO &io, uint64_t firstSector, uint64_t limit)
{
    constexpr uint64_t kBtrfs = 128, kZfs = 32, kVmfs = 2048;
    std::array<uint8_t, kBlockSize> bytes;
    const cByteView block(bytes);
    const auto read = [&](uint64_t sector) {
        return io.ReadBlocksAt(static_cast<int64_t>(firstSector + sector), bytes.data(), 1) == 1;
    };
    // Btrfs: its own place at 48, and the size of this device at 209.
    if (read(kBtrfs) && block.Sub(64).StartsWith("_BHRfS_M") && block.U64(48) == kBtrfs * kBlockSize)
        return sFarVolume{std::min(limit, block.U64(209) / kBlockSize), kBtrfs};
    // The label of ZFS and the header of VMFS do not tell how long the partition is.
    if (read(kZfs) && block.U64Be(4) == 1 && block.Sub(24).StartsWith("version"))
        return sFarVolume{limit, kZfs};
    if (read(kVmfs) && block.U32(0) == 0xC001D00D)
        return sFarVolume{limit, kVmfs};
    return std::nullopt;
}

std::optional<bool> HasCopyInPlace(cBaseIO &io, uint64_t firstSector, uint64_t stripeSectors)
{
    std::array<uint8_t, 4 * kBlockSize> start;
    if (io.ReadBlocksAt(static_cast<int64_t>(firstSector), start.data(), 4) < 4)
        return std::nullopt;
    for (const auto &[getSector, isCopy] : kFarCopies) {
        const uint64_t sector = getSector(start);
        std::array<uint8_t, kBlockSize> copy;
        if (sector >= std::max<uint64_t>(stripeSectors, 1) && sector < INT64_MAX / kBlockSize &&
            io.ReadBlocksAt(static_cast<int64_t>(firstSector + sector), copy.data(), 1) == 1)
            return isCopy(start, copy);
    }
    return std::nullopt;
}

bool IsVolumeBefore(cBaseIO &io, uint64_t sector)
{
    std::array<uint8_t, kBlockSize> block;
    return sector > 0 && io.ReadBlocksAt(static_cast<int64_t>(sector - 1), block.data(), 1) == 1 &&
           IdentifyVolume(sector - 1, block, [](eFsType type) { return type == eFsType::Ntfs; });
}

bool IsVolumeAt(cBaseIO &io, uint64_t firstSector, uint64_t limit)
{
    std::array<uint8_t, 8 * kBlockSize> start;
    if (io.ReadBlocksAt(static_cast<int64_t>(firstSector), start.data(), 8) == 8 &&
        FsSizeFromBootSector(start, limit, firstSector))
        return true;
    return std::ranges::any_of(kSigns, [&](const sSign &sign) {
        std::array<uint8_t, 3 * kBlockSize> block;
        return sign.leastUnit == 0 &&
               io.ReadBlocksAt(static_cast<int64_t>(firstSector + sign.sector), block.data(), 3) == 3 &&
               sign.IsOn(block);
    });
}

std::optional<sDisc> ReadDiscDescriptor(cBaseIO &io, uint64_t descriptorSector)
{
    std::array<uint8_t, kBlockSize> bytes;
    const cByteView descriptor(bytes);
    if (descriptorSector < kDiscDescriptor ||
        io.ReadBlocksAt(static_cast<int64_t>(descriptorSector), bytes.data(), 1) < 1 ||
        !descriptor.Sub(1).StartsWith("CD001"))
        return std::nullopt;
    return sDisc{descriptorSector - kDiscDescriptor,
                 uint64_t{descriptor.U32(80)} * descriptor.U16(128) / kBlockSize};
}

std::optional<sDisc> FindDiscAround(cBaseIO &io, uint64_t descriptorSector)
{
    const std::optional<sDisc> disc = ReadDiscDescriptor(io, descriptorSector);
    return disc && !IsVolumeAt(io, descriptorSector, UINT64_MAX) ? disc : std::nullopt;
}

} // namespace tessaro
