#include "scan/workers/apfs/orphan_leaves.h"

#include <algorithm>

namespace tessaro::apfs_scan {

using namespace apfs;

namespace {

// Leaves of many ages, seen from one of them.
class cLooseLeaves : public cRecordSource {
public:
    cLooseLeaves(const sBlockSource &blocks, const cLeafIndex &newest)
        : blocks_(blocks), newest_(newest, blocks, lastOfNewest_)
    {
    }

    // Null when the block does not hold that leaf, or not whole.
    std::shared_ptr<const sLoadedLeaf> Load(const sOrphan &orphan) const
    {
        auto leaf =
            std::make_shared<sLoadedLeaf>(orphan.block, blocks_.ReadBlock(orphan.block), std::nullopt);
        leaf->node = cNode::From(leaf->bytes);
        const bool isIt = leaf->node && leaf->node->GetId() == orphan.id && leaf->node->IsLeaf() &&
                          !leaf->node->IsPhysical() && leaf->node->IsSoundButForLostSectors();
        return isIt ? leaf : nullptr;
    }

    // Notes the records that another leaf may need: all extents, which a clone may share, and the attributes
    // whose inode stands in the leaf before. The orphan must outlive this.
    void Add(const sOrphan &orphan, const cNode &node)
    {
        uint64_t lastKey = 0;
        uint64_t lastInode = 0;
        for (uint32_t i = 0; i < node.GetCount(); ++i) {
            const std::optional<sRecord> record = node.GetRecord(i);
            const uint64_t key = record ? KeyOf(*record) : lastKey;
            if (std::exchange(lastKey, key) == key)
                continue;
            if (TypeOf(key) == eRecord::Inode)
                lastInode = NumberOf(key);
            else if (TypeOf(key) == eRecord::Extent ||
                     (TypeOf(key) == eRecord::Attribute && NumberOf(key) != lastInode))
                holders_.emplace_back(key, &orphan);
        }
    }
    void FinishAdding() { std::ranges::sort(holders_); }

    void SeeFrom(std::shared_ptr<const sLoadedLeaf> leaf) { own_ = std::move(leaf); }

    // The records of the leaves that are most likely to belong together with the own one come first.
    bool WalkObjectRecords(uint64_t key, const cOnRecord &onRecord) override
    {
        const sWalked own = Walk(*own_, key, onRecord);
        if (own.isEnclosed)
            return true;
        bool isFound = own.isFound;
        for (const sOrphan *orphan : FindHolders(key)) {
            const std::shared_ptr<const sLoadedLeaf> leaf = Load(*orphan);
            const sWalked other = leaf ? Walk(*leaf, key, onRecord) : sWalked();
            if (other.isEnclosed)
                return true;
            isFound |= other.isFound;
        }
        return !isFound && newest_.WalkObjectRecords(key, onRecord);
    }

private:
    struct sWalked {
        bool isFound = false;
        bool isEnclosed = false; // between a lower and a higher key, so there are no more
    };

    static sWalked Walk(const sLoadedLeaf &leaf, uint64_t key, const cOnRecord &onRecord)
    {
        sWalked walked;
        bool hasLower = false;
        for (uint32_t i = 0; i < leaf.node->GetCount(); ++i) {
            const std::optional<sRecord> record = leaf.node->GetRecord(i);
            if (!record)
                continue;
            const uint64_t found = KeyOf(*record);
            if (found > key || (found == key && !onRecord(*record, leaf.block)))
                return {walked.isFound, hasLower || found == key};
            hasLower |= found < key;
            walked.isFound |= found == key;
        }
        return walked;
    }

    // Those that are not newer than the own leaf, the newest first; then the others, the oldest first.
    std::vector<const sOrphan *> FindHolders(uint64_t key) const
    {
        std::vector<const sOrphan *> found;
        for (const auto &[held, orphan] : std::ranges::equal_range(holders_, key, {}, &cHolder::first)) {
            if (orphan->block != own_->block)
                found.push_back(orphan);
        }
        std::ranges::sort(found, {}, [xid = own_->node->GetXid()](const sOrphan *orphan) {
            return std::pair(orphan->xid > xid, orphan->xid > xid ? orphan->xid - xid : xid - orphan->xid);
        });
        return found;
    }

    using cHolder = std::pair<uint64_t, const sOrphan *>; // a key, and a leaf with records of it

    const sBlockSource &blocks_;
    std::shared_ptr<const sLoadedLeaf> lastOfNewest_;
    cFileTree newest_;
    std::vector<cHolder> holders_;
    std::shared_ptr<const sLoadedLeaf> own_;
};

} // namespace

bool ParseOrphanLeaves(std::vector<sOrphan> orphans, const sBlockSource &blocks, const cLeafIndex &newest,
                       cRecordReader &reader, cProgressNotifyTarget &progress)
{
    double done = 0;
    const auto step = [&] {
        return progress.ReportPercent(++done * 50 / static_cast<double>(orphans.size()));
    };

    cLooseLeaves leaves(blocks, newest);
    std::ranges::sort(orphans, {}, &sOrphan::block);
    std::vector<const sOrphan *> whole;
    for (const sOrphan &orphan : orphans) {
        if (const std::shared_ptr<const sLoadedLeaf> leaf = leaves.Load(orphan)) {
            leaves.Add(orphan, *leaf->node);
            whole.push_back(&orphan);
        }
        if (!step())
            return false;
    }
    leaves.FinishAdding();

    std::ranges::stable_sort(whole, std::greater(), &sOrphan::xid);
    for (const sOrphan *orphan : whole) {
        if (const std::shared_ptr<const sLoadedLeaf> leaf = leaves.Load(*orphan)) {
            leaves.SeeFrom(leaf);
            reader.ParseLeafNode(*leaf->node, leaves);
        }
        if (!step())
            return false;
    }
    return true;
}

} // namespace tessaro::apfs_scan
