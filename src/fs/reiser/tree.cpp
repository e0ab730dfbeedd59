#include "fs/reiser/tree.h"

#include "fs/core/reading/lost_sectors.h"

#include <vector>

namespace tessaro::reiser {
namespace {

constexpr uint32_t kMostLevels = 8;
constexpr uint32_t kCacheBytes = 4 << 20;

// A copy, because the callback may push the leaf out of the cache. In a leaf with bad sectors, zeros in the
// blocks of a file may be holes or what is lost; of a folder's names those that are left count.
eListing SearchLeaf(const std::vector<uint8_t> &bytes, bool hasBadSectors, uint32_t block, uint64_t first,
                    uint64_t last, const cTree::cOnItem &onItem)
{
    const cNode leaf(bytes);
    eListing ended = eListing::Complete;
    for (uint32_t i = 0; i < leaf.GetCount(); ++i) {
        const uint64_t object = leaf.GetKey(i).object;
        if (object == 0)
            ended = eListing::Damaged;
        if (object < first || object > last)
            continue;
        const std::optional<sItem> item = leaf.GetItem(i);
        const bool isWhole =
            item && !(hasBadSectors && HasLostSector(bytes, item->location, item->body.Size()));
        if (!isWhole)
            ended = eListing::Damaged;
        if ((isWhole || (item && item->type == eItem::Folder)) && !onItem(*item, block))
            return eListing::Stopped;
    }
    return ended;
}

} // namespace

cTree::cTree(std::shared_ptr<cBaseIO> volume, uint32_t blockSize, uint32_t rootBlock)
    : volume_(std::move(volume)), blockSize_(blockSize), rootBlock_(rootBlock),
      nodes_(blockSize, kCacheBytes / blockSize)
{
}

cByteView cTree::ReadNode(uint32_t block)
{
    return nodes_.Acquire(block, [&](std::span<uint8_t> buffer) {
        size_t lost = 0;
        const size_t came =
            ReadBytesTolerant(*volume_, uint64_t{block} * blockSize_, buffer, eBadSectors::Zeros, &lost);
        if (lost > 0)
            nodesWithBadSectors_.insert(block);
        return came == buffer.size();
    });
}

eListing cTree::Search(uint64_t first, uint64_t last, const cOnItem &onItem,
                       const std::function<void(uint32_t)> &onNode)
{
    struct sAhead {
        uint32_t block;
        uint32_t level;
    };
    std::vector<sAhead> ahead{{rootBlock_, cNode(ReadNode(rootBlock_)).GetLevel()}}; // the next one last
    std::unordered_set<uint32_t> visited;
    bool isDamaged = false;
    while (!ahead.empty()) {
        const auto [block, level] = ahead.back();
        ahead.pop_back();
        const cByteView bytes = visited.insert(block).second ? ReadNode(block) : cByteView();
        const cNode node(bytes);
        if (level == 0 || level > kMostLevels || node.GetLevel() != level || node.GetCount() == 0 ||
            node.GetHeadsEnd() > bytes.Size()) {
            isDamaged = true;
            continue;
        }
        if (onNode)
            onNode(block);
        if (node.IsLeaf()) {
            const eListing ended =
                SearchLeaf({bytes.begin(), bytes.end()}, nodesWithBadSectors_.contains(block), block, first,
                           last, onItem);
            if (ended == eListing::Stopped)
                return ended;
            isDamaged |= ended == eListing::Damaged;
            continue;
        }
        for (uint32_t i = node.GetCount() + 1; i-- > 0;) {
            if ((i == 0 || node.GetKey(i - 1).object <= last) &&
                (i == node.GetCount() || node.GetKey(i) > sKey{first, 0}))
                ahead.push_back({node.GetChild(i), level - 1});
        }
    }
    return isDamaged ? eListing::Damaged : eListing::Complete;
}

} // namespace tessaro::reiser
