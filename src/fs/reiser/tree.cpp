#include "fs/reiser/tree.h"

#include <unordered_set>
#include <vector>

namespace tessaro::reiser {
namespace {

constexpr uint32_t kMostLevels = 8;
constexpr uint32_t kCacheBytes = 4 << 20;

// A copy, because the callback may push the leaf out of the cache.
eListing SearchLeaf(const std::vector<uint8_t> &bytes, uint32_t block, uint64_t first, uint64_t last,
                    const cTree::cOnItem &onItem)
{
    const cNode leaf(bytes);
    eListing ended = eListing::Complete;
    for (uint32_t i = 0; i < leaf.GetCount(); ++i) {
        const uint64_t object = leaf.GetKey(i).object;
        if (object < first || object > last)
            continue;
        const std::optional<sItem> item = leaf.GetItem(i);
        if (!item)
            ended = eListing::Damaged;
        else if (!onItem(*item, block))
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
        return ReadBytesTolerant(*volume_, uint64_t{block} * blockSize_, buffer, eBadSectors::Short) ==
               buffer.size();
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
            const eListing ended = SearchLeaf({bytes.begin(), bytes.end()}, block, first, last, onItem);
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
