#include "scan/workers/hfs/rebuild.h"

#include <algorithm>
#include <ranges>

namespace tessaro::hfs_scan {
namespace {

template <class Note> auto NotesIn(const cBySector<Note> &notes, int64_t first, int64_t end)
{
    return std::ranges::subrange(notes.lower_bound(first), notes.lower_bound(std::max(first, end)));
}

} // namespace

// The leaves in the range of one volume, sorted into those of its trees and the stray ones.
class cRebuild::cVolumeLeaves {
public:
    template <class Note> struct sLeaves {
        std::vector<const Note *> inTree;
        std::vector<const Note *> stray;
    };

    // Leaves that lie in the trees of other volumes are left out.
    cVolumeLeaves(const cNotes &notes, const sVolumeRec &volume, const std::unordered_set<int64_t> &inTrees)
        : volume_(volume), blocks_(volume.GetBlocks()), inTrees_(inTrees)
    {
        SortExtents(notes.extentsNodes);
        Sort(notes.attributeNodes, FindSectorsIn(notes.attributeNodes, hfs_id::kAttributes), attributes);
        for (const auto &[layout, nodes] : notes.catalogLayouts) {
            if (layout % cNotes::kPaddedKeys == volume.nodeSize)
                Sort(nodes, FindCatalogSectors(nodes), catalog);
        }
    }

    // Records that are trusted less come later, and get only the blocks of the fork that are still missing.
    void AddOverflow(cExtentMap &runs, uint32_t file, eFork fork) const
    {
        for (const sExtentsRecord *record :
             std::ranges::equal_range(overflow_, file, {}, &sExtentsRecord::file)) {
            if (record->fork == fork)
                blocks_.Place(runs, record->forkBlock, record->extents);
        }
    }

    sLeaves<std::vector<sCatalogRecord>> catalog;
    sLeaves<std::vector<sAttributeRecord>> attributes;
    std::vector<int64_t> ownSectors;

private:
    template <class Note> std::set<int64_t> FindSectorsIn(const cBySector<Note> &nodes, uint32_t tree) const
    {
        const cExtentMap runs = blocks_.Map(cHfsVolumeHeader(volume_.header).GetFork(tree),
                                            [&](cExtentMap &more) { AddOverflow(more, tree, eFork::Data); });
        std::set<int64_t> sectors;
        for (const sExtent &run : runs.GetExtents()) {
            const int64_t first = run.volumeOffset / kBlockSize;
            for (const auto &node :
                 NotesIn(nodes, first, first + static_cast<int64_t>(run.length / kBlockSize)))
                sectors.insert(node.first);
        }
        return sectors;
    }

    // Without a header every leaf is taken for live. So is every one near the beginning of a source that
    // begins within the volume.
    std::set<int64_t> FindCatalogSectors(const cBySector<std::vector<sCatalogRecord>> &nodes) const
    {
        std::set<int64_t> sectors = FindSectorsIn(nodes, hfs_id::kCatalog);
        const int64_t end = volume_.rank >= rank::kLeavesOnly ? volume_.GetEnd() : volume_.catalogOffset;
        for (const auto &node : NotesIn(nodes, volume_.start + volume_.catalogOffset, end))
            sectors.insert(node.first);
        return sectors;
    }

    template <class Note>
    void Sort(const cBySector<Note> &nodes, const std::set<int64_t> &inTree, sLeaves<Note> &leaves)
    {
        for (const auto &[sector, node] : NotesIn(nodes, volume_.start, volume_.GetEnd())) {
            if (inTree.contains(sector))
                leaves.inTree.push_back(&node);
            else if (!inTrees_.contains(sector))
                leaves.stray.push_back(&node);
        }
        ownSectors.insert(ownSectors.end(), inTree.begin(), inTree.end());
    }

    // First the tree, then what was freed, then the journal from its last copy back.
    void SortExtents(const cBySector<sExtentsNodeRec> &nodes)
    {
        sLeaves<sExtentsNodeRec> leaves;
        Sort(nodes, FindSectorsIn(nodes, hfs_id::kExtents), leaves);
        std::ranges::reverse(
            std::ranges::stable_partition(leaves.stray, std::logical_not(), &sExtentsNodeRec::isInJournal));
        for (const auto *list : {&leaves.inTree, &leaves.stray}) {
            for (const sExtentsNodeRec *node : *list) {
                for (const sExtentsRecord &record : node->records)
                    overflow_.push_back(&record);
            }
        }
        std::ranges::stable_sort(overflow_, {}, &sExtentsRecord::file);
    }

    const sVolumeRec &volume_;
    const sHfsBlocks blocks_;
    const std::unordered_set<int64_t> &inTrees_;
    std::vector<const sExtentsRecord *> overflow_; // by file
};

cRebuild::cRebuild(const cNotes &notes, const sPartRecord &source, std::span<const sVolumeRec> volumes)
    : notes_(notes), source_(source)
{
    for (const sVolumeRec &volume : volumes) {
        const cVolumeLeaves leaves(notes, volume, inTrees_);
        inTrees_.insert(leaves.ownSectors.begin(), leaves.ownSectors.end());
    }
}

std::optional<_guardchar<char16_t>> cRebuild::Fill(const sVolumeRec &volume,
                                                   cVFSRSharedMemoryStorageV4 &store,
                                                   cProgressNotifyTarget &progress) const
{
    const cVolumeLeaves leaves(notes_, volume, inTrees_);
    cResultBuilder builder(store, source_, volume.GetBlocks(),
                           std::bind_front(&cVolumeLeaves::AddOverflow, &leaves));

    // Of two copies the one further back on the disk, or in the journal, is taken for the later.
    const auto offer = [&](const std::vector<const std::vector<sAttributeRecord> *> &nodes,
                           eStanding standing) {
        for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {
            for (auto attribute = (*node)->rbegin(); attribute != (*node)->rend(); ++attribute)
                builder.OfferAttribute(*attribute, standing);
        }
    };
    offer(leaves.attributes.inTree, eStanding::InTree);
    if (volume.rank == rank::kMounted)
        offer({&notes_.journalAttributes}, eStanding::Stray);
    offer(leaves.attributes.stray, eStanding::Stray);
    builder.CompleteDeletedObjects();

    const auto all = static_cast<double>(leaves.catalog.inTree.size() + leaves.catalog.stray.size());
    double done = 0;
    for (const std::vector<sCatalogRecord> *node : leaves.catalog.inTree) {
        for (const sCatalogRecord &record : *node)
            builder.PutLive(record);
        if (!progress.ReportPercent(++done * 100 / all))
            return std::nullopt;
    }
    // Before the deleted files, which could else take the ids of the links.
    builder.PutHardLinks();

    std::vector<const sCatalogRecord *> stray;
    for (const std::vector<sCatalogRecord> *node : leaves.catalog.stray) {
        for (const sCatalogRecord &record : *node)
            stray.push_back(&record);
    }
    builder.PutDeleted(std::move(stray), eTakenId::MoveOn);
    return progress.ReportPercent(100) ? std::optional(builder.GetLabel()) : std::nullopt;
}

} // namespace tessaro::hfs_scan
