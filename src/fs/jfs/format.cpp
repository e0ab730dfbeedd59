#include "fs/jfs/format.h"

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <unordered_set>
#include <utility>
#include <vector>

namespace tessaro::jfs {
namespace {

constexpr uint32_t kPageSize = 4096;
constexpr uint32_t kMostSlots = kPageSize / kSlotSize;
constexpr uint8_t kNoSlot = 0xFF;

constexpr sLayout LinuxLayout(uint8_t firstNameUnits)
{
    return {.isBigEndian = false,
            .number = {8, 4},
            .fileset = {4, 4},
            .size = {24, 8},
            .mode = {52, 4},
            .links = {40, 4},
            .parent = {244, 4},
            .accessed = {56, 4},
            .modified = {72, 4},
            .changed = {64, 4},
            .entryAt = 0,
            .firstNameBytes = static_cast<uint8_t>(2 * firstNameUnits),
            .bytesPerUnit = 2};
}

// Reads the pages of one walk, none of them twice. A page is empty when it cannot be had, and good until the
// next one is read.
class cPages {
public:
    explicit cPages(const sTrees &trees) : trees_(trees) {}

    cByteView ReadExtentPage(uint64_t block)
    {
        return visited_.insert(block).second ? Read(block, kPageSize) : cByteView();
    }
    // A folder page begins with its own place and length.
    cByteView ReadFolderPage(uint64_t block)
    {
        const sBlocks own = trees_.layout.GetBlocks(Read(block, kBlockSize).Sub(24));
        if (own.address != block || !visited_.insert(block).second)
            return {};
        return Read(block, std::min<uint64_t>(uint64_t{own.length} * trees_.blockSize, kPageSize));
    }
    uint64_t GetNextLeaf(cByteView page) const { return trees_.layout.Number(page, {0, 8}); }

private:
    cByteView Read(uint64_t block, size_t size)
    {
        if (block == 0 || block >> 40 != 0)
            return {};
        const int64_t place = trees_.origin + static_cast<int64_t>(block * trees_.blockSize);
        page_.resize(size);
        if (place < 0 ||
            ReadBytesTolerant(trees_.device, static_cast<uint64_t>(place), page_, eBadSectors::Zeros) < size)
            return {};
        return page_;
    }

    const sTrees &trees_;
    std::vector<uint8_t> page_;
    std::unordered_set<uint64_t> visited_;
};

bool AppendExtents(const sTrees &trees, cByteView leaf, uint64_t size, cExtentMap &runs)
{
    constexpr uint8_t kNeverWritten = 0x08;
    const uint64_t end = 16 * trees.layout.Number(leaf, {18, 2});
    if (!IsLeaf(leaf) || end < 32 || end > leaf.Size())
        return false;
    for (uint64_t at = 32; at < end && runs.GetEnd() < size; at += 16) {
        const uint64_t fileBlock = trees.layout.GetBlocks(leaf.Sub(at)).address;
        const sBlocks blocks = trees.layout.GetBlocks(leaf.Sub(at + 8));
        const int64_t place = (leaf.U8(at) & kNeverWritten) != 0
                                  ? kSparse
                                  : trees.origin + static_cast<int64_t>(blocks.address * trees.blockSize);
        // The zeros of a wiped sector would pass for a hole.
        if (blocks.length == 0 ||
            !runs.AppendRunAt(fileBlock * trees.blockSize, place, uint64_t{blocks.length} * trees.blockSize))
            return false;
    }
    return true;
}

// The slots of a folder's root or page.
class cSlots {
public:
    cSlots(const sTrees &trees, cByteView page, uint32_t tableAt, uint32_t tableSize)
        : trees_(trees), page_(page), table_(page.Sub(tableAt, tableSize))
    {
        used_.set(0);
        for (size_t at = 0; at < table_.Size(); at += kSlotSize)
            used_.set((tableAt + at) / kSlotSize);
    }
    static cSlots OfRoot(const sTrees &trees, cByteView root) { return {trees, root, 24, 8}; }
    static cSlots OfPage(const sTrees &trees, cByteView page)
    {
        const auto slotCount = static_cast<uint32_t>(page.Size() / kSlotSize);
        return {trees, page, kSlotSize * page.U8(21), page.U8(21) == 0 ? 0 : slotCount};
    }

    sBlocks GetFirstChild() const { return trees_.layout.GetBlocks(Slot(table_.U8(0))); }

    eListing ListEntries(const sTrees::cOnEntry &onEntry)
    {
        bool isWhole = true;
        for (uint32_t i = 0; i < page_.U8(17); ++i) {
            const uint8_t slot = table_.U8(i);
            if (Slot(slot).IsEmpty())
                return eListing::Damaged;
            const _guardchar<char16_t> units = TakeName(slot);
            isWhole &= !units.empty() && units.size() == EntryOf(slot).nameLength;
            if (!units.empty() && !onEntry(EntryOf(slot).inode, Decode(units)))
                return eListing::Stopped;
        }
        return isWhole ? eListing::Complete : eListing::Damaged;
    }

    // After ListEntries.
    void AddFreeSlotNames(const sTrees::cOnEntry &onEntry)
    {
        // The list of free slots runs through their first bytes, where the inode's number stood: the name in
        // such a slot would go to another file.
        std::bitset<kMostSlots> isInFreeList;
        for (uint8_t slot = page_.U8(19); !Slot(slot).IsEmpty() && !isInFreeList[slot];
             slot = Slot(slot).U8(0))
            isInFreeList.set(slot);

        for (uint8_t slot = 1; !Slot(slot).IsEmpty(); ++slot) {
            const auto [inode, next, nameLength] = EntryOf(slot);
            const bool isShort = nameLength * trees_.layout.bytesPerUnit <= trees_.layout.firstNameBytes;
            const bool hasFittingNext = isShort ? next == kNoSlot : next != slot && !Slot(next).IsEmpty();
            if (!used_[slot] && !isInFreeList[slot] && inode != 0 && nameLength != 0 && hasFittingNext)
                onEntry(inode, Decode(TakeName(slot)));
        }
    }

private:
    struct sEntry {
        uint32_t inode;
        uint8_t next;
        uint8_t nameLength;
    };

    // Empty when there is no such slot.
    cByteView Slot(uint8_t slot) const { return page_.Sub(kSlotSize * slot, slot == 0 ? 0 : kSlotSize); }
    sEntry EntryOf(uint8_t slot) const
    {
        const cByteView entry = Slot(slot).Sub(trees_.layout.entryAt);
        return {static_cast<uint32_t>(trees_.layout.Number(entry, {0, 4})), entry.U8(4), entry.U8(5)};
    }

    // The units of a name, as far as its slots go; they count as used from now on.
    _guardchar<char16_t> TakeName(uint8_t slot)
    {
        const sLayout &layout = trees_.layout;
        auto [inode, next, length] = EntryOf(slot);
        cByteView piece = Slot(slot).Sub(layout.entryAt + 6u, layout.firstNameBytes);
        _guardchar<char16_t> units;
        while (true) {
            used_.set(slot);
            for (uint16_t at = 0; at < piece.Size() && units.size() < length; at += layout.bytesPerUnit)
                units += static_cast<char16_t>(layout.Number(piece, {at, layout.bytesPerUnit}));
            if (units.size() == length || Slot(next).IsEmpty() || used_[next])
                return units;
            slot = std::exchange(next, Slot(next).U8(0));
            piece = Slot(slot).Sub(2);
        }
    }

    _guardchar<char16_t> Decode(std::u16string_view units) const
    {
        if (trees_.layout.bytesPerUnit == 2)
            return DecodeName(units, trees_.codePage);
        return MultiByteToWideText(std::string(units.begin(), units.end()), trees_.codePage);
    }

    const sTrees &trees_;
    cByteView page_;
    cByteView table_;
    std::bitset<kMostSlots> used_;
};

} // namespace

const sLayout kLinuxLayout = LinuxLayout(11);
const sLayout kLinuxLayoutWithoutIndex = LinuxLayout(13);
const sLayout kAixLayout = {.isBigEndian = true,
                            .number = {0, 8},
                            .fileset = {12, 4},
                            .size = {32, 8},
                            .mode = {60, 4},
                            .links = {},
                            .parent = {228, 4},
                            .accessed = {80, 8},
                            .modified = {96, 8},
                            .changed = {112, 8},
                            .entryAt = 4,
                            .firstNameBytes = 22,
                            .bytesPerUnit = 1};

_guardchar<char16_t> NameOfFileset(uint64_t fileset)
{
    return FormatWideText(u"FileSet%02d", fileset - kFirstFileset);
}

bool IsBlockSize(uint64_t size)
{
    return size >= kBlockSize && size <= kPageSize && std::has_single_bit(size);
}

uint64_t sLayout::Number(cByteView bytes, sField field) const
{
    uint64_t value = 0;
    for (unsigned i = 0; i < field.bytes; ++i)
        value = value << 8 | bytes.U8(field.at + (isBigEndian ? i : field.bytes - 1 - i));
    return value;
}

sBlocks sLayout::GetBlocks(cByteView descriptor) const
{
    return {uint64_t{descriptor.U8(3)} << 32 | Number(descriptor, {4, 4}),
            static_cast<uint32_t>(Number(descriptor, {0, 3}))};
}

sInode sLayout::GetInode(cByteView bytes) const
{
    const auto u32 = [&](sField field) { return static_cast<uint32_t>(Number(bytes, field)); };
    sInode inode{.number = Number(bytes, number),
                 .fileset = u32(fileset),
                 .size = Number(bytes, size),
                 .mode = u32(mode),
                 .links = u32(links),
                 .parent = u32(parent),
                 .accessed = Number(bytes, accessed),
                 .modified = Number(bytes, modified),
                 .changed = Number(bytes, changed)};
    std::ranges::copy(bytes.Sub(kInodeSize - kRootSize, kRootSize), inode.root.begin());
    return inode;
}

// 0 "JFS1", 8 physical blocks u64, 16 block size, 24 physical block size, 36 flags, 152 label
std::optional<sSuperblock> ParseLinuxSuperblock(cByteView sector)
{
    constexpr uint32_t kHasFolderIndex = 0x00200000;
    constexpr uint64_t kInodeTableSector = 88;
    constexpr uint32_t kMounted = 1;
    const uint32_t blockSize = sector.U32(16), physicalSize = sector.U32(24);
    if (!sector.StartsWith("JFS1") || !IsBlockSize(blockSize) || !IsBlockSize(physicalSize))
        return std::nullopt;
    return sSuperblock{(sector.U32(36) & kHasFolderIndex) != 0 ? &kLinuxLayout : &kLinuxLayoutWithoutIndex,
                       blockSize, sector.U64(8) * physicalSize / blockSize, kInodeTableSector,
                       (sector.U32(40) & kMounted) != 0};
}

// 0 "J2FS", 8 time u64, 56 physical blocks u64, 64 block size and its logarithm, 72 the same of physical
// blocks, 96 the extent of the aggregate's inodes
std::optional<sSuperblock> ParseAixSuperblock(cByteView sector)
{
    const auto isSize = [&](uint64_t at) {
        const uint32_t size = sector.U32Be(at), logarithm = sector.U32Be(at + 4) & 31;
        return IsBlockSize(size) && size == uint32_t{1} << logarithm;
    };
    const uint32_t blockSize = sector.U32Be(64), physicalSize = sector.U32Be(72);
    if (!isSize(64) || !isSize(72) || physicalSize > blockSize)
        return std::nullopt;
    return sSuperblock{&kAixLayout, blockSize, sector.U64Be(56) * physicalSize / blockSize,
                       kAixLayout.GetBlocks(sector.Sub(96)).address * (blockSize / kBlockSize)};
}

_guardchar<char16_t> DecodeName(std::u16string_view units, int codePage)
{
    if (std::ranges::any_of(units, [](char16_t unit) { return unit > 0xFF; }))
        return _guardchar<char16_t>(UpToZero(units));
    const std::string bytes(units.begin(), units.end());
    const _guardchar<char16_t> decoded = MultiByteToWideText(bytes, codePage);
    const bool isValid = codePage == kUtf8CodePage ? WideToHostText(decoded) == bytes
                                                   : !decoded.empty() && std::ranges::count(decoded, u'?') ==
                                                                             std::ranges::count(bytes, '?');
    return isValid ? decoded : _guardchar<char16_t>(UpToZero(units));
}

std::optional<cExtentMap> sTrees::MapFile(cByteView root, uint64_t size) const
{
    cPages pages(*this);
    cByteView page = root;
    while (!IsLeaf(page) && (page.U8(16) & kInternalFlag) != 0)
        page = pages.ReadExtentPage(layout.GetBlocks(page.Sub(40)).address);

    cExtentMap runs;
    while (true) {
        if (!AppendExtents(*this, page, size, runs))
            return std::nullopt;
        if (IsLeaf(root) || runs.GetEnd() >= size || pages.GetNextLeaf(page) == 0)
            break;
        page = pages.ReadExtentPage(pages.GetNextLeaf(page));
    }
    runs.TruncateAt(size);
    if (!runs.AppendRun(kSparse, size - runs.GetEnd()))
        return std::nullopt;
    return runs;
}

eListing sTrees::ListFolder(cByteView root, const cOnEntry &onEntry, const cOnEntry &onFreeSlot) const
{
    if (IsLeaf(root))
        return cSlots::OfRoot(*this, root).ListEntries(onEntry);

    cPages pages(*this);
    cByteView page;
    for (sBlocks child = cSlots::OfRoot(*this, root).GetFirstChild();;
         child = cSlots::OfPage(*this, page).GetFirstChild()) {
        page = pages.ReadFolderPage(child.address);
        if (page.IsEmpty() || layout.GetBlocks(page.Sub(24)) != child)
            return eListing::Damaged;
        if (IsLeaf(page))
            break;
    }

    bool isWhole = true;
    for (; IsLeaf(page); page = pages.ReadFolderPage(pages.GetNextLeaf(page))) {
        cSlots slots = cSlots::OfPage(*this, page);
        const eListing ended = slots.ListEntries(onEntry);
        if (ended == eListing::Stopped)
            return ended;
        isWhole &= ended == eListing::Complete;
        if (onFreeSlot)
            slots.AddFreeSlotNames(onFreeSlot);
        if (pages.GetNextLeaf(page) == 0)
            return isWhole ? eListing::Complete : eListing::Damaged;
    }
    return eListing::Damaged;
}

} // namespace tessaro::jfs
