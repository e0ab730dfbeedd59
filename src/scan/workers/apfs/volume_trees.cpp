#include "scan/workers/apfs/volume_trees.h"

#include <algorithm>

namespace tessaro::apfs_scan {

using namespace apfs;

cVolumeTrees::cVolumeTrees(const sSource &source, sContainerRec &container, const sUuid &uuid,
                           bool isEncrypted, const sVolumeKeySet *keys)
    : container_(container), layout_(source.LayoutOf(container)), blocks_(source.BlocksOf(container)),
      isEncrypted_(isEncrypted)
{
    if (!keys || !keys->keys.contains(uuid))
        return;
    const sVolumeKey &key = keys->keys.at(uuid);
    decrypt_.emplace().SetKey(std::span(key.bytes.data(), key.bytes.size()));
    if (key.index >= 0 && key.index < keys->count)
        keyIndex_ = key.index;
}

// While a volume is being encrypted, some of its nodes are and some are not.
bool cVolumeTrees::ReadNode(uint64_t block, std::span<uint8_t> buffer)
{
    if (!blocks_.read(block, buffer))
        return false;
    return !decrypt_ || VerifyObjectChecksum(buffer) ||
           decrypt_->DecryptSectors(buffer, BlockInMember(block) * (layout_.blockSize / kBlockSize));
}

sBlockSource cVolumeTrees::KeptNodes()
{
    return {layout_.blockSize, [this](uint64_t block, std::span<uint8_t> buffer) {
                if (const auto kept = nodes_.find(block); kept != nodes_.end()) {
                    std::ranges::copy(kept->second, buffer.begin());
                    return true;
                }
                if (!ReadNode(block, buffer))
                    return false;
                nodes_[block].assign(buffer.begin(), buffer.end());
                return true;
            }};
}

cObjectMap cVolumeTrees::ReadVolumeOmap(uint64_t block)
{
    return cObjectMap::ReadObjectMap(KeptNodes(), cObjectMapHead(blocks_.ReadObject(block)).GetTree());
}

cLeafIndex cVolumeTrees::CollectTreeLeaves(const cObjectMap &objects, uint64_t rootTreeId, uint64_t xid)
{
    cLeafIndex leaves = BuildLeafIndex(KeptNodes(), objects, rootTreeId, xid);
    if (std::ranges::none_of(leaves, [](const sLeaf &leaf) { return leaf.block.has_value(); }))
        leaves.clear();
    return leaves;
}

cRecordReader cVolumeTrees::MakeReader(const sParse &how)
{
    // A volume is encrypted where its data lies. Trees from before that can still be read, and lead to what
    // is cipher text now.
    const bool hasUnreadableData = IsLocked() && !how.isNewest;
    return {*container_.result,
            {how.volumeFolder, how.tree, layout_, keyIndex_, hasUnreadableData, how.used},
            oldUnclonedFiles_};
}

bool cVolumeTrees::ParseLeafSet(const cLeafIndex &leaves, const sParse &how, cProgressNotifyTarget &progress)
{
    const auto read = [&](uint64_t block, std::span<uint8_t> buffer) {
        if (!ReadNode(block, buffer))
            return false;
        const std::optional<cNode> node = cNode::From(buffer);
        return how.isNewest ||
               (node && node->GetSubtype() == kFileTreeType && node->IsSoundButForLostSectors());
    };
    std::shared_ptr<const sLoadedLeaf> lastLeaf;
    cFileTree tree(leaves, {layout_.blockSize, read}, lastLeaf);
    cRecordReader reader = MakeReader(how);
    for (size_t i = 0; i < leaves.size(); ++i) {
        const std::optional<uint64_t> block = leaves[i].block;
        if (how.tree == eTree::Old && (!block || parsed_.contains(*block)))
            continue;
        const std::optional<uint64_t> position = block ? layout_.PositionOf(*block) : std::nullopt;
        if (position && how.used)
            how.used->used.SetBit(*position / layout_.blockSize, true);
        const std::shared_ptr<const sLoadedLeaf> leaf = tree.ReadLeaf(leaves[i]);
        hasLostLeaves_ |= how.tree == eTree::Live && (!leaf || leaf->node->HasWrongSum());
        if (leaf) {
            parsed_.insert(*block);
            reader.ParseLeafNode(*leaf->node, tree);
        }
        if (!progress.ReportPercent(static_cast<double>(i) * 100 / static_cast<double>(leaves.size())))
            return false;
    }
    return true;
}

void cVolumeTrees::PassOver(const cLeafIndex &leaves)
{
    for (const sLeaf &leaf : leaves) {
        if (leaf.block)
            parsed_.insert(*leaf.block);
    }
}

} // namespace tessaro::apfs_scan
