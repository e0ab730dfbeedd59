#include "scan/workers/common/volume_list_worker.h"

#include "base/guards/exception.h"
#include "base/rounding.h"
#include "scan/workers/common/empty_folders.h"
#include "scan/workers/common/result_trees.h"

#include <algorithm>
#include <tuple>

namespace tessaro {
namespace {

// The blocks of one volume that files have taken so far.
class cTakenBlocks {
public:
    cTakenBlocks(const cVolumeListWorker::sVolumeRec &volume, uint64_t sourceSectors)
        : blockSize_(volume.blockSize),
          // The volume's grid, moved so that every byte of the source lies behind its origin.
          shift_(blockSize_ - static_cast<uint64_t>(volume.start) * kBlockSize % blockSize_)
    {
        blocks_.Create(sourceSectors * kBlockSize / blockSize_ + 2, false);
    }

    // False for holes, and for bytes inside a tree node, which several files share.
    bool HasOwnBlocks(const sExtent &run) const { return !run.IsSparse() && PlaceOf(run) % blockSize_ == 0; }

    // False when a block of the file had been taken before.
    bool Take(const cExtentMap &file)
    {
        bool wasFree = true;
        for (const sExtent &run : file.GetExtents()) {
            if (run.IsSparse())
                continue;
            const uint64_t first = PlaceOf(run) / blockSize_, count = DivideUp(run.length, blockSize_);
            wasFree &= !HasOwnBlocks(run) || !blocks_.AnySet(first, count);
            blocks_.SetRange(first, count, true);
        }
        return wasFree;
    }

private:
    uint64_t PlaceOf(const sExtent &run) const { return static_cast<uint64_t>(run.volumeOffset) + shift_; }

    uint64_t blockSize_;
    uint64_t shift_;
    cBitMap blocks_;
};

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

// A block that several files name belongs to the live one, else to the one that was changed last. Where that
// does not decide, none of them is to be trusted: so equals take their blocks in both orders.
void cVolumeListWorker::FlagOverwrittenFiles(const sVolumeRec &volume, const cIsLive &isLive) const
{
    struct sFile {
        const cVRFSObjPtr *object;
        bool isLive;
        uint32_t changed;
    };
    cVFSRSharedMemoryStorageV4 &store = volume.tree->GetStore();
    std::vector<sFile> files;
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        if (object->IsFile())
            files.push_back({object, (object->flags & vrfs_flag::kDeleted) == 0 && isLive(object->GetId()),
                             object->GetCreateTime()});
    }
    for (int pass = 0; pass < 2; ++pass) {
        std::ranges::reverse(files);
        std::ranges::stable_sort(files, std::greater(),
                                 [](const sFile &file) { return std::tuple(file.isLive, file.changed); });
        cTakenBlocks taken(volume, source_->GetBlockCount());
        const auto holdsMetadata = [&](const sExtent &run) {
            return taken.HasOwnBlocks(run) &&
                   IsRangeClaimed(static_cast<uint64_t>(run.volumeOffset) / kBlockSize,
                                  DivideUp(run.length, kBlockSize));
        };
        for (const sFile &file : files) {
            const cExtentMap runs = file.object->GetRunList();
            const bool isOverwritten =
                !taken.Take(runs) || (!file.isLive && std::ranges::any_of(runs.GetExtents(), holdsMetadata));
            if (isOverwritten && !(file.isLive && volume.IsImported()))
                store.AddFlags(file.object->GetId(), vrfs_flag::kOverwritten);
        }
    }
}

void cVolumeListWorker::FinishTree(sVolumeRec &volume, const cIsLive &isLive) const
{
    if (!volume.tree)
        return;
    cVFSRSharedMemoryStorageV4 &store = volume.tree->GetStore();
    FlagOverwrittenFiles(volume, isLive);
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
