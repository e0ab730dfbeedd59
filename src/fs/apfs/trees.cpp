#include "fs/apfs/trees.h"

#include <algorithm>
#include <unordered_set>

namespace tessaro::apfs {
namespace {

// What an index node says of a node below it.
struct sChild {
    uint64_t id;
    std::optional<int> level = {}; // a root may have any
    uint64_t firstKey = 0;

    bool Is(const std::optional<cNode> &node, bool isPhysical) const
    {
        return node && node->GetId() == id && node->IsPhysical() == isPhysical &&
               node->GetLevel() == level.value_or(node->GetLevel());
    }
};

// So that the first of them is on top. A record that cannot be read stands for a child that nobody finds.
void PushChildren(const cNode &node, uint64_t firstKey, std::vector<sChild> &pending)
{
    const auto before = std::ssize(pending);
    for (uint32_t i = 0; i < node.GetCount(); ++i) {
        const std::optional<sRecord> record = node.GetRecord(i);
        firstKey = record ? KeyOf(*record) : firstKey;
        pending.push_back({record ? record->value.U64(0) : 0, node.GetLevel() - 1, firstKey});
    }
    std::reverse(pending.begin() + before, pending.end());
}

sChild Pop(std::vector<sChild> &pending)
{
    const sChild child = pending.back();
    pending.pop_back();
    return child;
}

// Whether the record after that one has the key, or a lower one.
bool IsFollowedBy(const cNode &leaf, uint32_t index, uint64_t key)
{
    const std::optional<sRecord> next =
        index + 1 < leaf.GetCount() ? leaf.GetRecord(index + 1) : std::nullopt;
    return next && KeyOf(*next) <= key;
}

std::pair<uint64_t, uint64_t> IdAndXid(const sMapping &mapping) { return {mapping.id, mapping.xid}; }

} // namespace

std::vector<uint8_t> sBlockSource::ReadBlock(uint64_t block) const
{
    std::vector<uint8_t> bytes(blockSize);
    if (!read(block, bytes))
        bytes.clear();
    return bytes;
}

std::vector<uint8_t> sBlockSource::ReadObject(uint64_t block) const
{
    std::vector<uint8_t> bytes = ReadBlock(block);
    if (cObject(bytes).GetId() != block)
        bytes.clear();
    return bytes;
}

bool WalkPhysicalTree(const sBlockSource &blocks, uint64_t root,
                      const std::function<void(const sRecord &)> &onRecord)
{
    bool isWhole = true;
    std::unordered_set<uint64_t> visited{0};
    for (std::vector<sChild> pending{{root}}; !pending.empty();) {
        const sChild child = Pop(pending);
        if (!visited.insert(child.id).second)
            continue;
        const std::vector<uint8_t> bytes = blocks.ReadBlock(child.id);
        const std::optional<cNode> node = cNode::From(bytes);
        isWhole &= child.Is(node, true) && VerifyObjectChecksum(bytes);
        if (!child.Is(node, true))
            continue;
        if (!node->IsLeaf()) {
            PushChildren(*node, 0, pending);
            continue;
        }
        for (uint32_t i = 0; i < node->GetCount(); ++i) {
            if (const std::optional<sRecord> record = node->GetRecord(i))
                onRecord(*record);
        }
    }
    return isWhole;
}

cObjectMap cObjectMap::ReadObjectMap(const sBlockSource &blocks, uint64_t tree)
{
    cObjectMap map;
    map.isWhole_ = WalkPhysicalTree(
        blocks, tree, [&](const sRecord &record) { map.mappings_.push_back(sMapping::From(record)); });
    if (!std::ranges::is_sorted(map.mappings_, {}, IdAndXid))
        std::ranges::stable_sort(map.mappings_, {}, IdAndXid);
    return map;
}

std::optional<uint64_t> cObjectMap::Find(uint64_t id, uint64_t xid) const
{
    const auto next = std::ranges::upper_bound(mappings_, std::pair(id, xid), {}, IdAndXid);
    if (next == mappings_.begin() || next[-1].id != id)
        return std::nullopt;
    return next[-1].block;
}

cLeafIndex BuildLeafIndex(const sBlockSource &blocks, const cObjectMap &objects, uint64_t rootId,
                          uint64_t xid)
{
    cLeafIndex leaves;
    std::unordered_set<uint64_t> visited;
    for (std::vector<sChild> pending{{rootId}}; !pending.empty();) {
        const sChild child = Pop(pending);
        const std::optional<uint64_t> block = objects.Find(child.id, xid);
        if (!block || child.level == 0) {
            leaves.push_back({child.firstKey, child.id, block});
            continue;
        }
        const bool isNew = visited.insert(child.id).second;
        const std::vector<uint8_t> bytes = isNew ? blocks.ReadBlock(*block) : std::vector<uint8_t>();
        const std::optional<cNode> node = cNode::From(bytes);
        if (child.Is(node, false) && node->IsLeaf())
            leaves.push_back({child.firstKey, child.id, block});
        else if (child.Is(node, false) && node->GetCount() > 0)
            PushChildren(*node, child.firstKey, pending);
        else
            leaves.push_back({child.firstKey, child.id, std::nullopt});
    }
    if (!std::ranges::is_sorted(leaves, {}, &sLeaf::firstKey))
        std::ranges::stable_sort(leaves, {}, &sLeaf::firstKey);
    return leaves;
}

std::shared_ptr<const sLoadedLeaf> cFileTree::ReadLeaf(const sLeaf &leaf)
{
    if (!leaf.block)
        return nullptr;
    if (!lastLeaf_ || lastLeaf_->block != *leaf.block) {
        auto loaded =
            std::make_shared<sLoadedLeaf>(*leaf.block, blocks_.ReadBlock(*leaf.block), std::nullopt);
        loaded->node = cNode::From(loaded->bytes);
        lastLeaf_ = std::move(loaded);
    }
    return sChild{leaf.id, 0}.Is(lastLeaf_->node, false) ? lastLeaf_ : nullptr;
}

bool cFileTree::WalkObjectRecords(uint64_t key, const cOnRecord &onRecord)
{
    // The records may begin in the leaf before the first that begins with their key.
    auto first = std::ranges::lower_bound(leaves_, key, {}, &sLeaf::firstKey);
    if (first != leaves_.begin())
        --first;

    // Damage that a lower key follows lies before the records. A key that is out of order among them is
    // damage itself.
    bool isWhole = true;
    bool hasBegun = false;
    for (auto at = first; at != leaves_.end() && (at == first || at->firstKey <= key); ++at) {
        const std::shared_ptr<const sLoadedLeaf> leaf = ReadLeaf(*at);
        isWhole &= leaf != nullptr;
        for (uint32_t i = 0; leaf && i < leaf->node->GetCount(); ++i) {
            const std::optional<sRecord> record = leaf->node->GetRecord(i);
            const uint64_t found = record ? KeyOf(*record) : 0;
            hasBegun |= found == key;
            if (found == key) {
                isWhole &= !record->value.IsEmpty();
                if (!onRecord(*record, leaf->block))
                    return isWhole;
            } else if (found < key) {
                isWhole = record && !hasBegun;
            } else if (IsFollowedBy(*leaf->node, i, key)) {
                isWhole = false;
            } else {
                break;
            }
        }
    }
    return isWhole;
}

} // namespace tessaro::apfs
