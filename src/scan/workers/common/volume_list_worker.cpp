#include "scan/workers/common/volume_list_worker.h"

#include "base/exception.h"
#include "scan/workers/common/empty_folders.h"
#include "scan/workers/common/occupied_space.h"

#include <algorithm>

namespace tessaro {
namespace {

void FlagOverwrittenFiles(cVFSRSharedMemoryStorageV4 &store, uint64_t sectorCount)
{
    const auto isDeleted = [](const cVRFSObjPtr *object) {
        return (object->flags & vrfs_flag::kDeleted) != 0;
    };
    const std::vector<const cVRFSObjPtr *> objects = store.GetObjects();
    cOccupiedSpace occupied(sectorCount);
    for (const cVRFSObjPtr *object : objects) {
        if (object->IsFile() && !isDeleted(object))
            occupied.Mark(object->GetRunList());
    }
    for (const cVRFSObjPtr *object : objects) {
        if (object->IsFile() && isDeleted(object) && occupied.HasAnyOf(object->GetRunList()))
            store.AddFlags(object->GetId(), vrfs_flag::kOverwritten);
    }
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
    auto tree = std::make_unique<cVirtualRFS>(type_, rootId_);
    if (!tree->Mount(*source_))
        throw cException("cVolumeListWorker::No view of the source");
    tree->SetCodePage(treeCodePage_);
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
    if (!imported_ || mounted == volumes_.end())
        return;
    if (imported == eImported::Keep)
        StoreOf(*mounted).CopyFrom(imported_->GetStore());
    else
        mounted->tree = std::move(imported_);
}

cVFSRSharedMemoryStorageV4 &cVolumeListWorker::StoreOf(sVolumeRec &volume) const
{
    if (!volume.tree)
        volume.tree = MakeTree();
    return volume.tree->GetStore();
}

void cVolumeListWorker::FinishTree(sVolumeRec &volume) const
{
    if (!volume.tree)
        return;
    cVFSRSharedMemoryStorageV4 &store = volume.tree->GetStore();
    store.LinkObjectsIntoTree(nullptr);
    if (volume.IsImported()) {
        LinkLiveFolders(store);
        FlagOverwrittenFiles(store, source_->GetBlockCount());
    }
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
    out.Number(volumes_.size(), 4);
    for (const sVolumeRec &volume : volumes_) {
        out.Number(static_cast<uint64_t>(volume.start), 8);
        out.Number(volume.blockSize, 4);
        out.Number(volume.rating, 1);
    }
    return true;
}

bool cVolumeListWorker::LoadVolumes(cScanStateReader &in, bool (*isBlockSize)(uint64_t))
{
    imported_ = in.Number(1) != 0 ? MakeTree() : nullptr;
    if (imported_ && VRFSLoadState(imported_->GetStore(), in) != eScanState::Done)
        return false;
    volumes_.clear();
    for (uint64_t left = in.Number(4); left > 0; --left) {
        const uint64_t start = in.Number(8), blockSize = in.Number(4), rating = in.Number(1);
        if (!IsPossibleSector(std::min(start, -start)) || !isBlockSize(blockSize))
            return false;
        volumes_.push_back(
            {static_cast<int64_t>(start), static_cast<uint32_t>(blockSize), static_cast<uint8_t>(rating)});
    }
    return !in.HasFailed();
}

} // namespace tessaro
