#include "fs/ext/superblock.h"

#include "base/rounding.h"
#include "fs/ext/ext_inode.h"

#include <algorithm>
#include <bit>
#include <unordered_set>

namespace tessaro {
namespace {

constexpr uint32_t kIncompatibleRecovery = 0x4;
constexpr uint32_t kIncompatibleMetaGroups = 0x10;
constexpr uint32_t kIncompatibleFlexGroups = 0x200;
constexpr uint32_t kIncompatibleAttributeInodes = 0x400;
constexpr uint32_t kReadOnlySparseBackups = 0x1;
constexpr uint32_t kReadOnlyClusters = 0x200;

bool IsPowerOf(uint64_t base, uint64_t number)
{
    while (number % base == 0)
        number /= base;
    return number == 1;
}

bool IsSound(const sExtSuperblock &volume)
{
    const uint64_t bitsInBitmap = 8 * uint64_t{volume.blockSize};
    if (volume.inodeSize < 128 || volume.inodeSize > volume.blockSize ||
        !std::has_single_bit(volume.inodeSize))
        return false;
    if (volume.inodesPerGroup == 0 || volume.inodesPerGroup > bitsInBitmap || volume.blocksPerGroup == 0 ||
        (volume.blocksPerGroup > bitsInBitmap && !volume.hasClusters))
        return false;
    if (volume.descriptorSize > volume.blockSize || volume.firstDataBlock > 1 ||
        volume.blockCount <= volume.firstDataBlock ||
        volume.blockCount > (uint64_t{1} << 60) / volume.blockSize)
        return false;
    return volume.GetGroupCount() <= kMostExtGroups &&
           volume.GetGroupCount() ==
               DivideUp(volume.blockCount - volume.firstDataBlock, volume.blocksPerGroup);
}

std::optional<sInodeInfo> ReadJournalBackup(cByteView superblock)
{
    constexpr uint64_t kAreaAt = 268;
    if (superblock.U8(253) != 1)
        return std::nullopt;
    sInodeInfo journal{.type = eInodeType::File,
                       .linkCount = 1,
                       .size = uint64_t{superblock.U32(328)} << 32 | superblock.U32(332)};
    journal.SetArea(superblock.Sub(kAreaAt, kExtAreaSize));
    if (cExtentNode(journal.area).IsValid())
        journal.data = eInodeData::ExtentTree;
    return journal;
}

} // namespace

std::optional<sExtSuperblock> ReadExtSuperblock(cByteView bytes)
{
    if (bytes.U16(56) != kExtMagic || bytes.U32(24) > 6)
        return std::nullopt;

    sExtSuperblock volume;
    volume.inodeCount = bytes.U32(0);
    volume.blockCount = uint64_t{bytes.U32(336)} << 32 | bytes.U32(4);
    volume.firstDataBlock = bytes.U32(20);
    volume.blockSize = 1024u << bytes.U32(24);
    volume.blocksPerGroup = bytes.U32(32);
    volume.inodesPerGroup = bytes.U32(40);
    volume.inodeSize = bytes.U16(88) == 0 ? 128 : bytes.U16(88);
    volume.group = bytes.U16(90);
    volume.hasGroupNumber = bytes.U32(76) != 0; // the revision
    volume.reservedDescriptorBlocks = bytes.U16(206);
    volume.journalInode = bytes.U32(224);
    volume.journal = ReadJournalBackup(bytes);
    volume.descriptorSize = std::max<uint32_t>(bytes.U16(254), 32);
    volume.hasOddDescriptorSize = bytes.U16(254) != 0 && (bytes.U16(254) < 32 || bytes.U16(254) > 512);
    volume.creationTime = bytes.U32(264);
    volume.lastCheck = bytes.U32(64);
    volume.nameless = {bytes.U32(620), bytes.U32(640)};
    std::ranges::copy(bytes.Sub(104, 16), volume.uuid.begin());
    std::ranges::copy(bytes.Sub(120, 16), volume.name.begin());

    if (bytes.U32(96) & kIncompatibleMetaGroups)
        volume.firstMetaGroup = bytes.U32(260);
    if (bytes.U32(96) & kIncompatibleFlexGroups)
        volume.groupsPerFlexGroup = bytes.U8(372) == 0 ? 16 : 1u << (bytes.U8(372) & 31);
    volume.needsJournal = (bytes.U32(96) & kIncompatibleRecovery) != 0;
    volume.hasAttributeInodes = (bytes.U32(96) & kIncompatibleAttributeInodes) != 0;
    volume.hasSparseBackups = (bytes.U32(100) & kReadOnlySparseBackups) != 0;
    volume.hasClusters = (bytes.U32(100) & kReadOnlyClusters) != 0;
    return IsSound(volume) ? std::optional(volume) : std::nullopt;
}

uint32_t sExtSuperblock::GetGroupCount() const
{
    return static_cast<uint32_t>(DivideUp(inodeCount, inodesPerGroup));
}

bool sExtSuperblock::HasSuperblockIn(uint64_t ofGroup) const
{
    return !hasSparseBackups || ofGroup == 0 || IsPowerOf(3, ofGroup) || IsPowerOf(5, ofGroup) ||
           IsPowerOf(7, ofGroup);
}

uint32_t sExtSuperblock::GetInodeTableBlocks() const
{
    return static_cast<uint32_t>(DivideUp(uint64_t{inodesPerGroup} * inodeSize, blockSize));
}

uint32_t sExtSuperblock::GetWrittenTableBlocks(const sExtGroup &ofGroup) const
{
    const uint32_t written = inodesPerGroup - std::min(ofGroup.unwrittenInodes, inodesPerGroup);
    return static_cast<uint32_t>(DivideUp(uint64_t{written} * inodeSize, blockSize));
}

uint32_t sExtSuperblock::GetDescriptorBlockCount() const
{
    return static_cast<uint32_t>(DivideUp(GetGroupCount(), GetDescriptorsPerBlock()));
}

uint32_t sExtSuperblock::GetLeadingDescriptorBlocks() const
{
    return std::min(GetDescriptorBlockCount(), firstMetaGroup.value_or(UINT32_MAX));
}

uint64_t sExtSuperblock::GetBlockBehindSuperblock(uint64_t ofGroup) const
{
    if (ofGroup == 0)
        return kExtSuperblockOffset / blockSize + 1;
    return GetFirstBlockOf(ofGroup) + HasSuperblockIn(ofGroup);
}

std::array<uint64_t, 3> sExtSuperblock::GetMetaGroupBlocks(uint32_t descriptorBlock) const
{
    const uint64_t count = GetDescriptorsPerBlock();
    const uint64_t first = descriptorBlock * count;
    // The last meta group may lack the groups that hold the backups.
    const auto in = [&](uint64_t ofGroup) {
        return GetBlockBehindSuperblock(ofGroup < GetGroupCount() ? ofGroup : first);
    };
    return {in(first), in(first + (count > 1)), in(first + count - 1)};
}

uint64_t sExtSuperblock::GetDescriptorBlock(uint32_t descriptorBlock, uint32_t ofGroup) const
{
    return descriptorBlock < GetLeadingDescriptorBlocks()
               ? GetBlockBehindSuperblock(ofGroup) + descriptorBlock
               : GetMetaGroupBlocks(descriptorBlock)[0];
}

// --- Descriptors

sExtGroup ReadExtDescriptor(cByteView bytes)
{
    const cByteView high = bytes.Size() >= 64 ? bytes.Sub(32) : cByteView();
    const auto blockAt = [&](uint64_t at) { return uint64_t{high.U32(at)} << 32 | bytes.U32(at); };
    const uint32_t flags = bytes.U16(18);
    const bool isTableBlanked = (flags & 4) != 0;
    return {.blockBitmap = blockAt(0),
            .inodeBitmap = blockAt(4),
            .inodeTable = blockAt(8),
            .hasUnwrittenInodes = (flags & 1) != 0,
            .hasUnwrittenBlocks = (flags & 2) != 0,
            .unwrittenInodes = isTableBlanked ? 0 : uint32_t{high.U16(18)} << 16 | bytes.U16(28),
            .freeInodes = uint32_t{high.U16(14)} << 16 | bytes.U16(14)};
}

bool sExtGroup::IsPlausible(uint64_t blockCount) const
{
    return std::min({blockBitmap, inodeBitmap, inodeTable}) != 0 &&
           std::max({blockBitmap, inodeBitmap, inodeTable}) <= blockCount && blockBitmap != inodeBitmap &&
           blockBitmap != inodeTable && inodeBitmap != inodeTable;
}

// The first group of a flex group holds the block bitmaps of all, then their inode bitmaps, then their
// tables.
uint64_t GuessInodeTableBlock(const sExtSuperblock &superblock, uint32_t group)
{
    if (superblock.firstMetaGroup)
        return 0;
    const uint32_t together = std::max(superblock.groupsPerFlexGroup, 1u);
    const uint32_t holder = group - group % together;
    uint64_t block = superblock.GetBlockBehindSuperblock(holder);
    if (superblock.HasSuperblockIn(holder))
        block += superblock.GetDescriptorBlockCount() + superblock.reservedDescriptorBlocks;
    block += 2 * uint64_t{std::min(together, superblock.GetGroupCount() - holder)};
    block += uint64_t{group - holder} * superblock.GetInodeTableBlocks();
    return block < superblock.blockCount ? block : 0;
}

bool CheckGroupDescriptors(const sExtSuperblock &superblock, std::vector<sExtGroup> &groups)
{
    std::unordered_set<uint64_t> seen;
    const auto keeps = [&](uint64_t &block) {
        if (block > superblock.blockCount || !seen.insert(block).second)
            block = 0;
        return block != 0;
    };

    bool arePlausible = true;
    for (uint32_t number = 0; number < groups.size(); ++number) {
        sExtGroup &group = groups[number];
        const int bitmaps = keeps(group.blockBitmap) + keeps(group.inodeBitmap);
        // Beside two impossible numbers, a possible one is so by chance.
        const bool hasTable = bitmaps > 0 && keeps(group.inodeTable);
        if (hasTable && bitmaps == 2)
            continue;
        group = {.inodeTable = hasTable ? group.inodeTable : GuessInodeTableBlock(superblock, number)};
        arePlausible = false;
    }
    return arePlausible;
}

} // namespace tessaro
