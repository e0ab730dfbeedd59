#include "scan/workers/ext/found_structures.h"

#include "base/zeros.h"
#include "fs/ext/ext_inode.h"
#include "fs/unix/block_map.h"
#include "fs/unix/dir_entries.h"

#include <algorithm>

namespace tessaro::ext_scan {
namespace {

constexpr uint32_t kSlotSize = 128;

// The change time is the one that no user can set. It cannot be older than its file system.
constexpr uint64_t kYear1984 = 0x1A54C580;
constexpr uint64_t kYear1993 = 0x2B438980;
constexpr uint64_t kYear2100 = 0xF4865700;

constexpr uint32_t kUnusedFlags = 0x8F000700;
constexpr uint32_t kRareFlags = 0x7; // wipe, undelete, compress: asked for by hand, and honoured by no driver

constexpr uint32_t kMostLeafEntries = 2729;
constexpr uint32_t kLargestDirBlock = 65536;

// For the upper four bits of a byte. Shifting a mask costs no branch.
constexpr bool IsObjectType(uint8_t byte) { return (1 << 4 | 1 << 8 | 1 << 10) >> (byte >> 4) & 1; }

// The pointers of a file without holes: different ones within the limit, and then only zeros.
bool CheckBlockPointers(cOrderedView area, uint32_t width, uint64_t limit)
{
    std::array<uint64_t, kInodePointers> pointers;
    for (uint32_t i = 0; i < kInodePointers; ++i) {
        pointers[i] = area.Number(i * width, width);
        if (pointers[i] == 0)
            continue;
        if (pointers[i] > limit || (i > 0 && pointers[i - 1] == 0) ||
            std::count(pointers.begin(), pointers.begin() + i, pointers[i]) != 0)
            return false;
    }
    return pointers[0] != 0;
}

} // namespace

bool IsPlausibleExtInode(cByteView slot)
{
    const uint32_t flags = GetExtInodeFlags(slot), changed = slot.U32(12), deleted = slot.U32(20);
    if (changed >= kYear2100 || deleted >= kYear2100)
        return false;
    if (flags & ext_flag::kExtents)
        return changed != 0 && cExtentNode(slot.Sub(kExtAreaOffset, kExtAreaSize)).IsValid();
    return changed > kYear1993 && (flags & (kUnusedFlags | kRareFlags)) == 0 && slot.U16(126) == 0;
}

bool CountsBlocksOf(cByteView inode, uint32_t blockSize)
{
    if (GetExtInodeFlags(inode) & (ext_flag::kEncrypted | ext_flag::kCountsBlocks))
        return true;
    const sInodeInfo info = ReadExtInode(inode);
    const cByteView area(info.area);
    uint64_t blocks = inode.U32(104) != 0; // that of the attributes
    if (info.data == eInodeData::ExtentTree) {
        const cExtentNode node(area.Sub(0, kExtAreaSize));
        if (node.GetDepth() != 0)
            return true;
        for (uint32_t i = 0; i < node.GetCount(); ++i)
            blocks += node.GetLength(i);
    } else if (info.data == eInodeData::BlockMap) {
        constexpr uint32_t kDirectPointers = 12;
        if (!IsZeroFilled(area.Sub(kDirectPointers * 4, 12)))
            return true;
        for (uint32_t i = 0; i < kDirectPointers; ++i)
            blocks += area.U32(i * 4) != 0;
    }
    const uint64_t sectors = inode.U32(28);
    const auto areBlocksOf = [&](uint32_t size) { return sectors == blocks * (size / kBlockSize); };
    if (areBlocksOf(blockSize))
        return true;
    const bool holdsAll = info.size <= blocks * blockSize && sectors > blocks * (blockSize / kBlockSize);
    return holdsAll && !areBlocksOf(2048) && !areBlocksOf(4096);
}

bool IsFirstDirBlock(cByteView bytes)
{
    return bytes.U64(4) == 0x0000002E'0201000C && bytes.U32(18) == 0x2E2E0202 && bytes.U32(0) >= kRootInode &&
           bytes.U32(12) >= kRootInode && bytes.U16(16) >= 12;
}

void sExtVolumeRec::SetGeometry(const sExtSuperblock &superblock, int64_t startSector)
{
    start = startSector;
    blockCount = superblock.blockCount;
    groupCount = superblock.GetGroupCount();
    descriptorSize = superblock.descriptorSize;
    blockSize = superblock.blockSize;
    inodeSize = superblock.inodeSize;
    journalInode = superblock.journalInode;
    inodesPerGroup = superblock.inodesPerGroup;
    inodeTables.clear();
}

void sExtVolumeRec::AddDescriptors(uint64_t firstGroup, cByteView descriptors)
{
    for (uint64_t i = 0; i < descriptors.Size() / descriptorSize && firstGroup + i < groupCount; ++i) {
        const sExtGroup group = ReadExtDescriptor(descriptors.Sub(i * descriptorSize, descriptorSize));
        if (group.IsPlausible(blockCount))
            inodeTables.emplace(static_cast<uint32_t>(firstGroup + i), group.inodeTable);
    }
}

sInodeInfo sInodeRec::Unpack(eInodeMap map) const
{
    sInodeInfo inode{type, eInodeData::BlockMap, permissions, 1, modified, accessed, changed, size};
    inode.SetArea({area, areaSize});
    if (map == eInodeMap::ExtExtents)
        inode.data = eInodeData::ExtentTree;
    else if (map == eInodeMap::ExtBlockMap && type == eInodeType::Link && size < kExtAreaSize)
        inode.data = eInodeData::LinkTarget;
    return inode;
}

void cFoundStructures::Scan(const cScanChunk &chunk)
{
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        const cByteView bytes = chunk.From(i);
        const uint64_t sector = chunk.GetFirstSector() + i;
        if (pending.volume && sector >= pending.start)
            CollectDescriptors(sector, bytes.Sub(0, kBlockSize));
        if (bytes.U16(56) == kExtMagic && RecordExtSuperblock(sector, bytes))
            continue;
        // The fragment size, in either byte order.
        if (const uint32_t size = bytes.U32(52);
            size != 0 && (size & (size - 1)) == 0 && RecordUfsSuperblock(sector, bytes))
            continue;
        if (cExtentNode(bytes).IsValid() && RecordExtentLeaf(sector, bytes))
            continue;
        RecordInodeSlots(sector, bytes);
        if (IsFirstDirBlock(bytes))
            RecordDirBlock(sector, bytes.Sub(0, kLargestDirBlock));
    }
}

// --- Volumes

void cFoundStructures::CollectDescriptors(uint64_t sector, cByteView bytes)
{
    if (sector >= pending.end)
        pending.volume = nullptr;
    else
        pending.volume->AddDescriptors(
            (sector - pending.start) * (kBlockSize / pending.volume->descriptorSize), bytes);
}

bool cFoundStructures::RecordExtSuperblock(uint64_t sector, cByteView bytes)
{
    const std::optional<sExtSuperblock> superblock = ReadExtSuperblock(bytes);
    if (!superblock || superblock->hasOddDescriptorSize || superblock->group > superblock->GetGroupCount())
        return false;
    // The journal is full of copies of the primary superblock, and each would put the volume elsewhere.
    const uint32_t group = superblock->group;
    if (group == 0 && extVolumes.contains(KeyOf(superblock->uuid)))
        return false;

    const uint64_t sectorsPerBlock = superblock->blockSize / kBlockSize;
    const uint64_t start = sector - (group == 0 ? kExtSuperblockOffset / kBlockSize
                                                : superblock->GetFirstBlockOf(group) * sectorsPerBlock);
    sExtVolumeRec &volume = extVolumes[KeyOf(superblock->uuid)];
    const uint32_t votes = ++volume.votes[start];
    // The number of the group has only 16 bits, and stays at their largest value.
    if (group == 0xFFFF ||
        std::ranges::any_of(volume.votes, [&](auto &other) { return other.second > votes; }))
        return false;
    if (volume.blockSize != superblock->blockSize || volume.start != static_cast<int64_t>(start))
        volume.SetGeometry(*superblock, static_cast<int64_t>(start));
    volume.superblockSector = sector;

    // The first block of descriptors also follows the first two superblocks when it stands with its groups.
    const uint64_t blocks = std::max<uint64_t>(superblock->GetLeadingDescriptorBlocks(), group <= 1);
    const uint64_t table = start + superblock->GetBlockBehindSuperblock(group) * sectorsPerBlock;
    pending = {&volume, table, table + blocks * sectorsPerBlock};
    return true;
}

bool cFoundStructures::RecordUfsSuperblock(uint64_t sector, cByteView bytes)
{
    const eFsType type = GetUfsVersion(bytes, true) != 0 ? eFsType::UfsBigEndian
                         : bytes.U32(1372) == 0          ? eFsType::AdaptecUfs
                                                         : eFsType::Ufs;
    const auto geometry = bytes.Has(0, kUfsSuperblockSize) ? ReadUfsSuperblock(bytes, type) : std::nullopt;
    if (!geometry || geometry->headerFragment == 0)
        return false;

    // The header of the same group confirms the copy, and tells which one it is.
    const bool isBigEndian = geometry->IsBigEndian();
    const uint64_t inGroup = type == eFsType::AdaptecUfs
                                 ? kSnapSuperblockOffset
                                 : uint64_t{cOrderedView(bytes, isBigEndian).U32(8)} * geometry->fragmentSize;
    const cByteView header = bytes.Sub(geometry->GetHeaderOffset(0) - inGroup);
    const uint32_t group = cOrderedView(header, isBigEndian).U32(12);
    if (!FindUfsFreeMap(header, isBigEndian) || group >= geometry->groupCount)
        return false;
    const uint64_t start = sector - (geometry->GetGroupBase(group) + inGroup) / kBlockSize;
    const uint64_t id = GetUfsVolumeId(bytes, type);
    const auto [first, end] = ufsVolumes.equal_range(id);
    // The last group may be a short one.
    const uint64_t sectorCount = geometry->GetGroupSize() / kBlockSize * (geometry->groupCount - 1) + 1;
    if (std::any_of(first, end, [&](const auto &known) {
            return !LieApart(static_cast<int64_t>(start), sectorCount, known.second.start, sectorCount);
        }))
        return false;
    ufsVolumes.emplace(id, sUFSVolumeRec{static_cast<int64_t>(start), *geometry});
    return true;
}

// --- Inodes

void cFoundStructures::RecordInodeSlots(uint64_t sector, cByteView bytes)
{
    using enum eInodeMap;
    for (uint32_t at = 0; at < kBlockSize; at += kSlotSize) {
        const cByteView slot = bytes.Sub(at, kBlockSize - at);
        const uint64_t place = sector * kBlockSize + at;
        const bool isWide = at % kUfs2Inode.inodeSize == 0;
        if (IsObjectType(slot.U8(1)) && !RecordExtInode(place, slot) &&
            !(isWide && RecordUfsInode(Ufs2, place, slot)) && !RecordUfsInode(Ufs1, place, slot))
            RecordUfsInode(Snap, place, slot);
        // Also when it was taken already: a big-endian inode can look like a link of ext.
        if (IsObjectType(slot.U8(0)) && !(isWide && RecordUfsInode(Ufs2BigEndian, place, slot)))
            RecordUfsInode(Ufs1BigEndian, place, slot);
    }
}

bool cFoundStructures::RecordExtInode(uint64_t place, cByteView slot)
{
    if (!IsPlausibleExtInode(slot))
        return false;
    const bool hasExtents = (GetExtInodeFlags(slot) & ext_flag::kExtents) != 0;
    const sInodeInfo inode = ReadExtInode(slot);
    const bool hasData = hasExtents ? cExtentNode(inode.area).GetCount() != 0 : slot.U32(kExtAreaOffset) != 0;
    if (hasData && inode.size != 0 && inode.size / kBlockSize < sourceSectors_ &&
        inode.data != eInodeData::Undecodable)
        AddInode(hasExtents ? eInodeMap::ExtExtents : eInodeMap::ExtBlockMap, place, inode);
    else if (inode.linkCount != 0)
        AddInode(eInodeMap::ExtBlockMap, place, {});
    else
        return false;
    return true;
}

bool cFoundStructures::RecordUfsInode(eInodeMap map, uint64_t place, cByteView slot)
{
    const sUfsInodeLayout &layout = LayoutOf(map);
    const cOrderedView numbers{slot, IsBigEndian(map)};
    if (numbers.U64(layout.size) / kBlockSize >= sourceSectors_ || numbers.U64(layout.size) == 0)
        return false;
    const uint64_t changed = numbers.Number(layout.changed, layout.width);
    if (changed <= kYear1984 || changed >= kYear2100 || numbers.Number(layout.blocks, layout.width) == 0 ||
        !CheckBlockPointers({slot.Sub(layout.pointers), IsBigEndian(map)}, layout.width, sourceSectors_))
        return false;
    AddInode(map, place, ReadUfsInode(slot, layout, IsBigEndian(map)));
    return true;
}

bool cFoundStructures::AddInode(eInodeMap map, uint64_t place, const sInodeInfo &inode)
{
    cInodeRecs &inodes = inodes_[static_cast<size_t>(map)];
    auto next = inodes.end();
    if (!inodes.empty() && inodes.back().place >= place) {
        next = std::ranges::lower_bound(inodes, place, {}, &sInodeRec::place);
        if (next->place == place)
            return false;
    }
    const size_t used = map == eInodeMap::ExtExtents
                            ? cExtentNode(inode.area).GetUsedBytes()
                            : cByteView(inode.area).Text().find_last_not_of('\0') + 1;
    const cByteView area = pages_.Keep(cByteView(inode.area).Sub(0, used));
    inodes.insert(next, {place, inode.size, area.Data(), inode.modified, inode.accessed, inode.changed,
                         inode.type, inode.permissions, static_cast<uint8_t>(area.Size())});
    return true;
}

// --- Blocks

bool cFoundStructures::RecordExtentLeaf(uint64_t sector, cByteView bytes)
{
    const cExtentNode leaf(bytes);
    if (!leaf.IsValid() || leaf.GetDepth() != 0 || leaf.GetCount() == 0 || leaf.GetRoom() > kMostLeafEntries)
        return false;
    for (uint32_t i = 0; i < leaf.GetCount(); ++i) {
        if (leaf.GetRawLength(i) == 0 || (i > 0 && leaf.GetLogicalBlock(i) <= leaf.GetLogicalBlock(i - 1)))
            return false;
    }
    const uint32_t first = leaf.GetLogicalBlock(0);
    const uint32_t last = leaf.GetCount() - 1;
    extentLeaves_[first][sector] = {
        leaf.GetLogicalBlock(last) + leaf.GetRawLength(last) - first,
        pages_.Keep(bytes.Sub(0, leaf.GetUsedBytes()).Sub(cExtentNode::kEntrySize))};
    return true;
}

// The size of a block is not known yet, so the entries are followed for as long as they make sense.
void cFoundStructures::RecordDirBlock(uint64_t sector, cByteView bytes)
{
    sDirBlockRec block{bytes.U32(12), bytes.U32(0), 0, {}};
    std::string packed;
    cByteView rest = bytes.Sub(12 + bytes.U16(16));
    for (auto entry = ReadDirEntry(rest, eFsType::Ext); entry && !entry->name.empty() && entry->name != ".";
         entry = ReadDirEntry(rest, eFsType::Ext)) {
        packed.append(rest.Sub(0, 4).Text())
            .append(1, static_cast<char>(entry->name.size()))
            .append(entry->name);
        ++block.entryCount;
        rest = rest.Sub(entry->length);
    }
    block.entries = pages_.Keep(packed);
    dirBlocks_[sector] = block;
}

bool cFoundStructures::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    const auto sectorOf = [](const sInodeRec &inode) { return inode.place / kBlockSize; };
    for (const cInodeRecs &inodes : inodes_) {
        const auto next = std::ranges::lower_bound(inodes, firstSector, {}, sectorOf);
        if (next != inodes.end() && sectorOf(*next) - firstSector < sectorCount)
            return true;
    }
    const auto next = dirBlocks_.lower_bound(firstSector);
    return next != dirBlocks_.end() && next->first - firstSector < sectorCount;
}

} // namespace tessaro::ext_scan
