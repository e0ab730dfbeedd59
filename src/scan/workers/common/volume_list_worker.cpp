#include "scan/workers/common/volume_list_worker.h"

#include "base/guards/exception.h"
#include "base/rounding.h"
#include "scan/store/last_owners.h"
#include "scan/workers/common/empty_folders.h"
#include "scan/workers/common/result_trees.h"

#include <algorithm>

namespace tessaro {
namespace {

// ReiserFS keeps the tails of files in nodes of its tree. A node with one that exists is in use as a whole.
cExtentMap InWholeBlocks(const cExtentMap &runs, const cVolumeListWorker::sVolumeRec &volume)
{
    cExtentMap whole;
    for (const sExtent &run : runs.GetExtents()) {
        const int64_t before = (run.volumeOffset - volume.start * kBlockSize) % volume.blockSize;
        if (!run.IsSparse())
            whole.AppendRun(run.volumeOffset - before, run.length + static_cast<uint64_t>(before));
    }
    return whole;
}

} // namespace

cVolumeListWorker::sVolumeRec &cVolumeListWorker::FindOrAddVolume(int64_t start, uint32_t blockSize,
                                                                  uint8_t rating)
{
    const auto known = std::ranges::find_if(volumes_, [&](const sVolumeRec &volume) {
        return volume.start == start && volume.blockSize == blockSize;
    });
    sVolumeRec &volume =
        known != volumes_.end() ? *known : volumes_.emplace_back(sVolumeRec{start, blockSize});
    volume.rating = std::min(volume.rating, rating);
    return volume;
}

std::unique_ptr<cVirtualRFS> cVolumeListWorker::MakeTree() const
{
    auto tree = MakeResultTree(*source_, type_, rootId_, treeCodePage_);
    if (!tree)
        throw cException("cVolumeListWorker::No view of the source");
    return tree;
}

void cVolumeListWorker::KeepImported(std::unique_ptr<cVirtualRFS> tree, uint32_t blockSize)
{
    FindOrAddVolume(0, blockSize, 0);
    imported_ = std::move(tree);
    imported_->GetStore().LinkObjectsIntoTree(nullptr); // only a linked store can be saved
}

void cVolumeListWorker::ResetTrees(eImported imported)
{
    for (sVolumeRec &volume : volumes_)
        volume.tree.reset();
    const auto mounted = std::ranges::find_if(volumes_, &sVolumeRec::IsImported);
    if (imported_ && mounted != volumes_.end())
        mounted->tree = TakeImportedTree(imported_, imported);
}

cVFSRSharedMemoryStorageV4 &cVolumeListWorker::StoreOf(sVolumeRec &volume) const
{
    if (!volume.tree)
        volume.tree = MakeTree();
    return volume.tree->GetStore();
}

// In a volume that was put together from what is left, nothing is sure to exist: what seems to came last,
// then the metadata, then all else.
void cVolumeListWorker::FlagOverwritten(const sVolumeRec &volume, const cIsLive &isLive) const
{
    constexpr uint64_t kMetadata = uint64_t{1} << 32, kSeemsToExist = uint64_t{2} << 32;
    cVFSRSharedMemoryStorageV4 &store = volume.tree->GetStore();
    cOccupiedSpace occupied(source_->GetBlockCount(), volume.start * kBlockSize, volume.blockSize);
    cLastOwners owners(occupied);
    for (const cVRFSObjPtr *file : store.GetObjects()) {
        if (!file->IsFile())
            continue;
        const cExtentMap runs = file->GetRunList();
        const bool seemsToExist = (file->flags & vrfs_flag::kDeleted) == 0 && isLive(file->GetId());
        if (seemsToExist && volume.IsImported()) {
            occupied.Mark(InWholeBlocks(runs, volume));
            continue;
        }
        const uint64_t changed = file->GetCreateTime(); // these workers put the inode's change there
        owners.Add({.file = file->GetId(), .lastChange = changed | (seemsToExist ? kSeemsToExist : 0)}, runs);
        if (!seemsToExist)
            owners.Add({.lastChange = kMetadata}, FindMetadataIn(runs, volume.blockSize));
    }
    owners.Flag(store);
}

// By halves, down to the blocks that the worker has claimed.
cExtentMap cVolumeListWorker::FindMetadataIn(const cExtentMap &runs, uint32_t blockSize) const
{
    cExtentMap metadata;
    std::vector<sExtent> left(runs.GetExtents().begin(), runs.GetExtents().end());
    while (!left.empty()) {
        const sExtent run = left.back();
        left.pop_back();
        if (run.IsSparse() || !IsRangeClaimed(static_cast<uint64_t>(run.volumeOffset) / kBlockSize,
                                              DivideUp(run.length, kBlockSize)))
            continue;
        const uint64_t half = RoundUp(run.length / 2, blockSize);
        if (run.length <= blockSize) {
            metadata.AppendRun(run.volumeOffset, run.length);
        } else {
            left.push_back({0, run.volumeOffset, half});
            left.push_back({0, run.volumeOffset + static_cast<int64_t>(half), run.length - half});
        }
    }
    return metadata;
}

void cVolumeListWorker::FinishTree(sVolumeRec &volume, const cIsLive &isLive) const
{
    if (!volume.tree)
        return;
    cVFSRSharedMemoryStorageV4 &store = volume.tree->GetStore();
    FlagOverwritten(volume, isLive);
    store.LinkObjectsIntoTree(nullptr);
    LinkLiveFolders(store);
}

std::vector<sScanResultEntry> cVolumeListWorker::CollectResults()
{
    std::vector<sScanResultEntry> results;
    for (sVolumeRec &volume : volumes_) {
        if (!volume.tree || !volume.tree->GetStore().RootHasChildren())
            continue;
        const auto start = static_cast<uint64_t>(volume.start);
        results.push_back({.fileSystem = std::move(volume.tree),
                           .name = {},
                           .firstSector = start,
                           .sectorCount = source_->GetBlockCount() - start,
                           .blockSize = volume.blockSize,
                           .type = type_,
                           .rating = volume.rating});
    }
    return results;
}

bool cVolumeListWorker::SaveVolumes(cScanStateWriter &out) const
{
    out.Number(imported_ != nullptr, 1);
    if (imported_ && VRFSSaveState(imported_->GetStore(), out) != eScanState::Done)
        return false;
    const auto save = [&](const sVolumeRec &volume) {
        out.Fields(volume.start, volume.blockSize, volume.rating);
    };
    out.Records(volumes_, save, 4);
    return true;
}

bool cVolumeListWorker::LoadVolumes(cScanStateReader &in, bool (*isBlockSize)(uint64_t))
{
    imported_ = in.Number(1) != 0 ? MakeTree() : nullptr;
    if (imported_ && VRFSLoadState(imported_->GetStore(), in) != eScanState::Done)
        return false;
    volumes_.clear();
    const auto load = [&] {
        sVolumeRec volume;
        in.Fields(volume.start, volume.blockSize, volume.rating);
        const auto start = static_cast<uint64_t>(volume.start);
        if (!IsPossibleSector(std::min(start, -start)) || !isBlockSize(volume.blockSize))
            return false;
        volumes_.push_back(std::move(volume));
        return true;
    };
    return in.Records(load, 4);
}

} // namespace tessaro
