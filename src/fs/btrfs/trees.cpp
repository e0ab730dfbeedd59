#include "fs/btrfs/trees.h"

#include "base/rounding.h"

#include <algorithm>
#include <bit>
#include <ranges>
#include <set>

namespace tessaro {
namespace {

constexpr size_t kHeaderSize = 101;
constexpr int kMostLevels = 8;

class cNode {
public:
    explicit cNode(cByteView bytes) : bytes_(bytes) {}

    uint32_t GetCount() const { return bytes_.U32(96); }
    int GetLevel() const { return bytes_.U8(100); }
    sBtrfsKey GetKey(uint32_t index) const { return sBtrfsKey::From(bytes_.Sub(EntryAt(index))); }
    uint64_t GetGeneration() const { return bytes_.U64(80); }
    sBtrfsPointer GetChild(uint32_t index) const
    {
        return {bytes_.U64(EntryAt(index) + 17), bytes_.U64(EntryAt(index) + 25)};
    }

    uint64_t GetEndOfEntries() const { return EntryAt(GetCount()); }

    // Nothing when its data lies outside the node or in the table of items.
    std::optional<sBtrfsItem> GetItem(uint32_t index) const
    {
        const uint64_t at = kHeaderSize + bytes_.U32(EntryAt(index) + 17);
        const uint32_t size = bytes_.U32(EntryAt(index) + 21);
        if (at < GetEndOfEntries() || !bytes_.Has(at, size))
            return std::nullopt;
        return sBtrfsItem{GetKey(index), bytes_.Sub(at, size), bytes_.U64(48) + at};
    }

    // The entries [first, end) that are, or lead to, keys of the range.
    std::pair<uint32_t, uint32_t> FindEntries(const sBtrfsKey &first, const sBtrfsKey &last) const
    {
        const uint32_t end = CountKeys([&](const sBtrfsKey &key) { return key <= last; });
        if (GetLevel() == 0)
            return {CountKeys([&](const sBtrfsKey &key) { return key < first; }), end};
        return {std::max(CountKeys([&](const sBtrfsKey &key) { return key <= first; }), 1u) - 1, end};
    }

    // Keys out of order would hide items from a search, and a hidden extent would read as a hole.
    bool IsSound() const
    {
        if (GetLevel() >= kMostLevels || GetEndOfEntries() > bytes_.Size() ||
            (GetLevel() > 0 && GetCount() == 0))
            return false;
        for (uint32_t i = 1; i < GetCount(); ++i) {
            if (GetKey(i - 1) >= GetKey(i))
                return false;
        }
        return true;
    }

private:
    uint64_t EntryAt(uint64_t index) const { return kHeaderSize + index * (GetLevel() == 0 ? 25 : 33); }

    template <class IsBefore> uint32_t CountKeys(IsBefore isBefore) const
    {
        const auto indices = std::views::iota(0u, GetCount());
        return *std::ranges::partition_point(indices, [&](uint32_t i) { return isBefore(GetKey(i)); });
    }

    cByteView bytes_;
};

// How much of an item's data is needed. A root item goes on for long behind the place of the root, and
// without it all files of its subvolume would be lost.
size_t GetNeededSize(const sBtrfsItem &item)
{
    constexpr size_t kNeededOfRoot = 184;
    return item.key.type == eBtrfsItem::Root ? std::min(item.data.Size(), kNeededOfRoot) : item.data.Size();
}

// Gives the items of a leaf whose needed data touches a range of it a place outside.
void LoseItems(std::span<uint8_t> leaf, size_t first, size_t end)
{
    const cNode node(leaf);
    for (uint32_t i = 0; node.GetLevel() == 0 && i < node.GetCount(); ++i) {
        const std::optional<sBtrfsItem> item = node.GetItem(i);
        const size_t at = item ? static_cast<size_t>(item->data.Data() - leaf.data()) : end;
        if (at < end && at + GetNeededSize(*item) > first)
            std::fill_n(leaf.begin() + kHeaderSize + 25 * size_t{i} + sBtrfsKey::kSize, 4, uint8_t{0xFF});
    }
}

} // namespace

std::optional<cBtrfsSuperblock> cBtrfsSuperblock::Read(cBaseIO &device) { return ReadAt(device, kOffset); }

std::optional<cBtrfsSuperblock> cBtrfsSuperblock::ReadBackup(cBaseIO &device)
{
    for (const uint64_t offset : {uint64_t{64} << 20, uint64_t{256} << 30}) {
        const std::optional<cBtrfsSuperblock> copy = ReadAt(device, offset);
        if (copy && copy->View().U64(48) == offset) // else it belongs to a volume with another start
            return copy;
    }
    return std::nullopt;
}

std::optional<cBtrfsSuperblock> cBtrfsSuperblock::ReadAt(cBaseIO &device, uint64_t offset)
{
    cBtrfsSuperblock superblock;
    if (!device.ReadBytesExact(superblock.bytes_.data(), offset, sizeof bytes_) ||
        !superblock.View().Sub(64).StartsWith("_BHRfS_M"))
        return std::nullopt;
    const uint32_t sector = superblock.GetSectorSize();
    const uint32_t node = superblock.GetNodeSize();
    if (sector < kBlockSize || !std::has_single_bit(sector) || node < sector || node > 65536 ||
        !std::has_single_bit(node))
        return std::nullopt;
    return superblock;
}

cByteView cBtrfsSuperblock::GetSystemChunks() const
{
    const uint32_t size = View().U32(160);
    return size > 96 && size <= 2048 ? View().Sub(811, size) : cByteView();
}

// The superblock ends with the places of some trees as they were after each of the last commits:
// 0 root tree u64, 8 its generation u64, 48 tree of the top subvolume u64, 56 its generation u64.
sBtrfsPointer cBtrfsSuperblock::GetTopTree() const
{
    constexpr size_t kFirst = 2859, kSize = 168, kCount = 4;
    for (size_t i = 0; i < kCount; ++i) {
        const cByteView commit = View().Sub(kFirst + i * kSize, kSize);
        if (commit.U64(0) == GetRootTree().address && commit.U64(8) == GetGeneration())
            return {commit.U64(48), commit.U64(56)};
    }
    return {};
}

sBtrfsPointer GetRootOf(cByteView rootItem) { return {rootItem.U64(176), rootItem.U64(160)}; }

cBtrfsTrees::cBtrfsTrees(const cBtrfsSuperblock &superblock, std::shared_ptr<cBtrfsLogicalIO> logical)
    : nodeUuid_(superblock.GetNodeUuid().Text()), nodeSize_(superblock.GetNodeSize()),
      checksumKind_(superblock.GetChecksumKind()), logical_(std::move(logical))
{
}

eListing cBtrfsTrees::SearchTree(const sBtrfsPointer &root, uint64_t object, eBtrfsItem type,
                                 const cVisitor &visitor)
{
    return VisitRange(root, {object, type, 0}, {object, type, UINT64_MAX}, visitor);
}

eListing cBtrfsTrees::WalkTree(const sBtrfsPointer &root, const cVisitor &visitor)
{
    return VisitRange(root, {}, {UINT64_MAX, eBtrfsItem{UINT8_MAX}, UINT64_MAX}, visitor);
}

bool cBtrfsTrees::HaveOneHistory(const sBtrfsPointer &sharedRoot, uint64_t newestGeneration) const
{
    std::set<std::string> checksums;
    for (size_t copy = 0; copy < logical_->CountCopies(sharedRoot.address); ++copy) {
        size_t came;
        const std::vector<uint8_t> bytes = ReadWhole(sharedRoot.address, copy, came);
        const cByteView node(bytes);
        if (node.IsEmpty())
            continue;
        if (cNode(node).GetGeneration() != sharedRoot.generation) {
            if (sharedRoot.generation < newestGeneration)
                return false;
        } else if (IsRightChecksum(checksumKind_, node, node.Sub(32))) {
            checksums.emplace(node.Sub(0, 32).Text());
        }
    }
    return checksums.size() < 2;
}

std::vector<uint8_t> cBtrfsTrees::ReadWhole(uint64_t address, size_t copy, size_t &came) const
{
    std::vector<uint8_t> bytes(nodeSize_);
    came = logical_->ReadCopy(address, copy, bytes);
    if (came < nodeSize_)
        bytes.clear();
    return bytes;
}

std::vector<uint8_t> cBtrfsTrees::ReadAroundBadSectors(uint64_t address, size_t copy, size_t &came) const
{
    std::vector<uint8_t> bytes(nodeSize_);
    size_t at = logical_->ReadCopy(address, copy, std::span(bytes).first(came));
    if (at < kHeaderSize || at < cNode(bytes).GetEndOfEntries())
        return {};
    while (at < nodeSize_) {
        const size_t next = RoundUp(at + 1, kBlockSize);
        LoseItems(bytes, at, next);
        at = next + logical_->ReadCopy(address + next, copy, std::span(bytes).subspan(next));
    }
    return bytes;
}

std::vector<uint8_t> cBtrfsTrees::ReadNode(const sBtrfsPointer &pointer) const
{
    std::vector<uint8_t> best;
    std::pair<bool, uint64_t> rankOfBest; // whether the checksum is right, and the generation
    std::vector<size_t> came(logical_->CountCopies(pointer.address));
    bool isFirstOld = false;
    for (const auto read : {&cBtrfsTrees::ReadWhole, &cBtrfsTrees::ReadAroundBadSectors}) {
        for (size_t copy = 0; copy < came.size(); ++copy) {
            std::vector<uint8_t> bytes = (this->*read)(pointer.address, copy, came[copy]);
            const cByteView node(bytes);
            // A disk that was away often has no node at all where a new one was written.
            if (copy == 0)
                isFirstOld = !node.IsEmpty() && cNode(node).GetGeneration() != pointer.generation;
            if (node.IsEmpty() || node.Sub(32, 16).Text() != nodeUuid_ || node.U64(48) != pointer.address ||
                !cNode(node).IsSound())
                continue;
            const std::pair rank(IsRightChecksum(checksumKind_, node, node.Sub(32)),
                                 cNode(node).GetGeneration());
            if (rank == std::pair(true, pointer.generation)) {
                if (isFirstOld)
                    logical_->PutFirstCopyLast(pointer.address);
                return bytes;
            }
            if (best.empty() || rank > rankOfBest) {
                best = std::move(bytes);
                rankOfBest = rank;
            }
        }
        if (!best.empty())
            break;
    }
    return best;
}

eListing cBtrfsTrees::VisitRange(const sBtrfsPointer &root, const sBtrfsKey &first, const sBtrfsKey &last,
                                 const cVisitor &visitor)
{
    struct sPending {
        sBtrfsPointer node;
        std::optional<int> level;
    };
    std::vector<sPending> pending{{root, std::nullopt}};
    std::set<uint64_t> visited;
    eListing result = eListing::Complete;
    while (!pending.empty()) {
        const sPending next = pending.back();
        pending.pop_back();
        const cNodeBytes bytes = nodes_.Get(next.node.address, [&] { return ReadNode(next.node); });
        const cNode node(bytes ? cByteView(*bytes) : cByteView());
        if (!bytes || node.GetLevel() != next.level.value_or(node.GetLevel()) ||
            !visited.insert(next.node.address).second) {
            result = eListing::Damaged;
            continue;
        }

        // What stood there before may lack anything that belongs here.
        if (node.GetGeneration() != next.node.generation)
            result = eListing::Damaged;
        const auto [begin, end] = node.FindEntries(first, last);
        if (node.GetLevel() > 0) {
            for (uint32_t i = end; i > begin; --i)
                pending.push_back({node.GetChild(i - 1), node.GetLevel() - 1});
            continue;
        }
        for (uint32_t i = begin; i < end; ++i) {
            if (const std::optional<sBtrfsItem> item = node.GetItem(i); !item)
                result = eListing::Damaged;
            else if (!visitor(*item))
                return eListing::Stopped;
        }
    }
    return result;
}

} // namespace tessaro
