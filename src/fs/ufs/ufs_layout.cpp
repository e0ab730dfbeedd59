#include "fs/ufs/ufs_layout.h"

#include "base/date_time.h"
#include "fs/unix/block_map.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

constexpr uint32_t kGroupMagic = 0x090255;

// A map begins where the header says, in the old format always at the same place.
std::optional<uint32_t> FindMap(const cOrderedView &header, size_t pointer, uint32_t oldPlace)
{
    if (header.U32(4) == kGroupMagic)
        return header.U32(pointer);
    return header.U32(980) == kGroupMagic ? std::optional(oldPlace) : std::nullopt;
}

} // namespace

sInodeInfo ReadUfsInode(cByteView bytes, const sUfsInodeLayout &layout, bool isBigEndian)
{
    const cOrderedView numbers{bytes, isBigEndian};
    const auto timeAt = [&](uint32_t at) {
        const uint64_t seconds = numbers.Number(at, layout.width);
        return UnixTimeFromSeconds(layout.width == 4 ? static_cast<int32_t>(seconds)
                                                     : static_cast<int64_t>(seconds));
    };
    sInodeInfo inode;
    inode.SetMode(numbers.U16(0));
    inode.linkCount = numbers.U16(2);
    inode.size = numbers.U64(layout.size);
    inode.accessed = timeAt(layout.accessed);
    inode.modified = timeAt(layout.modified);
    inode.changed = timeAt(layout.changed);
    const cByteView area = bytes.Sub(layout.pointers, kInodePointers * layout.width);
    inode.SetArea(area);

    inode.sectors = numbers.Number(layout.blocks, layout.width);
    inode.attributeBytes = layout.width == 4 ? 0 : numbers.U32(92);

    // Solaris gives even the shortest link a block. In UFS2 the blocks may be those of attributes.
    const bool hasBlocks = inode.sectors != 0 && inode.attributeBytes == 0;
    if (inode.type == eInodeType::Link && inode.size < area.Size() && !hasBlocks)
        inode.data = eInodeData::LinkTarget;
    return inode;
}

bool sUfsGeometry::IsSound() const
{
    if ((version != 1 && version != 2) || fragmentSize < 512 || blockSize < fragmentSize ||
        blockSize > 65536 || !std::has_single_bit(fragmentSize) || !std::has_single_bit(blockSize))
        return false;
    const uint64_t tableSize = uint64_t{inodesPerGroup} * GetInodeLayout().inodeSize;
    return inodesPerGroup != 0 && tableSize <= GetGroupSize() && inodeTableFragment != 0 &&
           inodeTableFragment < fragmentsPerGroup && headerFragment < fragmentsPerGroup && groupCount != 0 &&
           groupCount <= (uint64_t{1} << 60) / GetGroupSize();
}

const sUfsInodeLayout &sUfsGeometry::GetInodeLayout() const
{
    return type == eFsType::AdaptecUfs ? kSnapInode : version == 2 ? kUfs2Inode : kUfs1Inode;
}

uint64_t sUfsGeometry::GetGroupBase(uint32_t group) const
{
    const uint32_t stagger = version == 1 ? staggerOffset * (group & ~staggerMask) : 0;
    return group * GetGroupSize() + uint64_t{stagger} * fragmentSize;
}

uint64_t sUfsGeometry::GetHeaderOffset(uint32_t group) const
{
    return GetGroupBase(group) + uint64_t{headerFragment} * fragmentSize;
}

uint64_t sUfsGeometry::GetInodeTableOffset(uint32_t group) const
{
    return GetGroupBase(group) + uint64_t{inodeTableFragment} * fragmentSize;
}

uint32_t GetUfsVersion(cByteView superblock, bool isBigEndian)
{
    const uint32_t magic = cOrderedView(superblock, isBigEndian).U32(1372);
    return magic == 0x011954 || magic == 0x00DECADE ? 1 : magic == 0x19540119 ? 2 : 0;
}

std::optional<sUfsGeometry> ReadUfsSuperblock(cByteView superblock, eFsType type)
{
    sUfsGeometry geometry{type};
    const cOrderedView numbers{superblock, geometry.IsBigEndian()};
    const uint32_t byMagic = GetUfsVersion(superblock, geometry.IsBigEndian());
    geometry.version = type == eFsType::AdaptecUfs ? 1 : byMagic;
    geometry.headerFragment = numbers.U32(12);
    geometry.inodeTableFragment = numbers.U32(16);
    geometry.staggerOffset = byMagic == 2 ? 0 : numbers.U32(24);
    geometry.staggerMask = numbers.U32(28);
    geometry.groupCount = numbers.U32(44);
    geometry.blockSize = numbers.U32(48);
    geometry.fragmentSize = numbers.U32(52);
    geometry.inodesPerGroup = numbers.U32(184);
    geometry.fragmentsPerGroup = numbers.U32(188);
    geometry.fragmentCount = numbers.U64(1080);
    if (geometry.fragmentCount == 0 || geometry.fragmentCount == UINT64_MAX)
        geometry.fragmentCount = numbers.U32(type == eFsType::Ufs ? 40 : 36);
    if (uint64_t{geometry.fragmentSize} * numbers.U32(56) != geometry.blockSize || !geometry.IsSound())
        return std::nullopt;
    return geometry;
}

uint64_t GetUfsVolumeId(cByteView superblock, eFsType type)
{
    if (type != eFsType::AdaptecUfs && superblock.U64(144) != 0)
        return superblock.U64(144);
    const uint64_t ofType = type == eFsType::Ufs ? 3 : type == eFsType::UfsBigEndian ? 2 : 1;
    return superblock.U64(1080) + superblock.U64(1072) + superblock.U32(36) + superblock.U32(32) -
           (ofType << 56);
}

std::optional<uint32_t> FindUfsFreeMap(cByteView header, bool isBigEndian)
{
    return FindMap({header, isBigEndian}, 96, 984);
}

std::optional<sUfsInodeMap> FindUfsInodeMap(cByteView header, const sUfsGeometry &geometry)
{
    const cOrderedView numbers{header, geometry.IsBigEndian()};
    const std::optional<uint32_t> offset = FindMap(numbers, 92, 724);
    if (!offset)
        return std::nullopt;
    const uint32_t all = geometry.inodesPerGroup; // UFS1 writes them when it is formatted
    return sUfsInodeMap{*offset, numbers.U32(32),
                        geometry.version == 2 ? std::min(numbers.U32(120), all) : all};
}

} // namespace tessaro
