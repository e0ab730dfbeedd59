#include "scan/workers/hfs/rebuild.h"

#include <algorithm>
#include <ranges>

namespace tessaro::hfs_scan {
namespace {

template <class Note> auto NotesIn(const cBySector<Note> &notes, int64_t first, int64_t end)
{
    return std::ranges::subrange(notes.lower_bound(first), notes.lower_bound(std::max(first, end)));
}

using cExtentsRecords = std::vector<const sExtentsRecord *>;

// Copies of one record keep the order of their leaves.
cExtentsRecords InOrderOfForks(const std::vector<const sExtentsNodeRec *> &leaves)
{
    cExtentsRecords records;
    for (const sExtentsNodeRec *leaf : leaves) {
        for (const sExtentsRecord &record : leaf->records)
            records.push_back(&record);
    }
    std::ranges::stable_sort(
        records, {}, [](const sExtentsRecord *record) { return std::pair(record->file, record->forkBlock); });
    return records;
}

std::span<const sExtentsRecord *const> RecordsOf(const cExtentsRecords &records, uint32_t file)
{
    return std::ranges::equal_range(records, file, {}, &sExtentsRecord::file);
}

// Whether a tree lies where a volume header says, and has not grown since that was written.
bool IsWholeTree(const cNotes &notes, const cExtentMap &runs)
{
    const auto header = notes.headerNodes.find(runs.MapOffset(0) / kBlockSize);
    return header != notes.headerNodes.end() &&
           uint64_t{header->second.nodeSize} * header->second.nodeCount == runs.GetEnd();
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

    // Stray records get only the blocks of the fork that are still missing. They may be of any file that ever
    // had the id, so one counts only if it begins where the extents before it end.
    cExtentMap MapFork(uint32_t file, eFork type, const sHfsFork &fork, eOwner owner) const
    {
        return blocks_.Map(fork, [&](cExtentMap &runs) {
            std::set<uint64_t> ends{CountBlocks(fork.extents)};
            const auto place = [&](const sExtentsRecord &record) {
                blocks_.Place(runs, record.forkBlock, record.extents);
                ends.insert(record.forkBlock + CountBlocks(record.extents));
            };
            for (const sExtentsRecord *record : RecordsOf(overflow_.inTree, file)) {
                if (record->fork == type && owner == eOwner::Present)
                    place(*record);
            }
            for (const sExtentsRecord *record : RecordsOf(overflow_.stray, file)) {
                if (record->fork == type && ends.contains(record->forkBlock))
                    place(*record);
            }
        });
    }

    cExtentMap MapTree(uint32_t tree) const
    {
        return MapFork(tree, eFork::Data, cHfsVolumeHeader(volume_.header).GetFork(tree), eOwner::Present);
    }

    sLeaves<std::vector<sCatalogRecord>> catalog;
    sLeaves<std::vector<sAttributeRecord>> attributes;
    std::vector<int64_t> ownSectors;

private:
    template <class Note> std::set<int64_t> FindSectorsIn(const cBySector<Note> &nodes, uint32_t tree) const
    {
        const cExtentMap runs = MapTree(tree);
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
        overflow_ = {InOrderOfForks(leaves.inTree), InOrderOfForks(leaves.stray)};
    }

    const sVolumeRec &volume_;
    const sHfsBlocks blocks_;
    const std::unordered_set<int64_t> &inTrees_;
    sLeaves<sExtentsRecord> overflow_;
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
                           std::bind_front(&cVolumeLeaves::MapFork, &leaves));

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
    offer(leaves.attributes.stray,
          IsWholeTree(notes_, leaves.MapTree(hfs_id::kAttributes)) ? eStanding::Stray : eStanding::Unknown);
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
    const cExtentMap trees[] = {leaves.MapTree(hfs_id::kAttributes), leaves.MapTree(hfs_id::kCatalog),
                                leaves.MapTree(hfs_id::kExtents), leaves.MapTree(hfs_id::kAllocation)};
    builder.PutDeleted(std::move(stray), eTakenId::MoveOn, trees);
    return progress.ReportPercent(100) ? std::optional(builder.GetLabel()) : std::nullopt;
}

} // namespace tessaro::hfs_scan
