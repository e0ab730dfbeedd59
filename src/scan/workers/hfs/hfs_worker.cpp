#include "scan/workers/hfs/hfs_worker.h"

#include "scan/workers/common/empty_folders.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/result_trees.h"
#include "scan/workers/hfs/import.h"
#include "scan/workers/hfs/rebuild.h"

namespace tessaro {

bool cVRFSUniScanWorkerHFSP::Attach(sPartRecord &source, const sScanSettings &)
{
    source_ = &source;
    notes_.SetSourceSectors(source.GetBlockCount());
    return source.GetIO() != nullptr;
}

std::unique_ptr<cVirtualRFS> cVRFSUniScanWorkerHFSP::MakeResult() const
{
    return source_ ? MakeResultTree(*source_, eFsType::HfsPlus, hfs_id::kRoot) : nullptr;
}

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerHFSP::MapIntactVolume(cVFS &mounted,
                                                                        cProgressNotifyTarget &progress)
{
    auto *volume = dynamic_cast<cVHFSx *>(&mounted);
    imported_ = volume ? MakeResult() : nullptr;
    if (!imported_)
        return std::nullopt;
    volumes_ = {hfs_scan::DescribeMounted(*volume)};
    return hfs_scan::ImportMountedFS(*volume, imported_->GetStore(), notes_, progress);
}

bool cVRFSUniScanWorkerHFSP::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    const uint64_t first = std::min(firstSector, cExtentMap::kLongest);
    const uint64_t end = first + std::min(sectorCount, cExtentMap::kLongest - first);
    return notes_.HasAnyIn(static_cast<int64_t>(first), static_cast<int64_t>(end));
}

std::unique_ptr<cVirtualRFS> cVRFSUniScanWorkerHFSP::BeginResult(const hfs_scan::sVolumeRec &volume,
                                                                 eImported imported)
{
    if (volume.rank != hfs_scan::rank::kMounted || !imported_)
        return MakeResult();
    std::unique_ptr<cVirtualRFS> result = TakeImportedTree(imported_, imported);
    // What the import took for lost may still find its folder.
    if (result)
        result->GetStore().RemoveSyntheticFolders();
    return result;
}

void cVRFSUniScanWorkerHFSP::BuildResults(const cFileByTypeInfoProvider *, cProgressNotifyTarget &progress,
                                          eImported imported)
{
    results_.clear();
    std::erase_if(volumes_, [](const auto &volume) { return volume.rank != hfs_scan::rank::kMounted; });
    hfs_scan::FindVolumes(notes_, *source_, volumes_);

    const hfs_scan::cRebuild rebuild(notes_, *source_, volumes_);
    const double share = 100 / static_cast<double>(std::max<size_t>(volumes_.size(), 1));
    double done = 0;
    for (const hfs_scan::sVolumeRec &volume : volumes_) {
        cPartialProgress part(progress, done, done + share);
        done += share;
        std::unique_ptr<cVirtualRFS> result = BeginResult(volume, imported);
        auto label = result ? rebuild.Fill(volume, result->GetStore(), part) : std::nullopt;
        if (!label)
            return;
        if (const auto *name = source_->Find<cPartNameData>();
            name && volume.rank == hfs_scan::rank::kMounted)
            label = name->name;
        result->GetStore().LinkObjectsIntoTree(nullptr);
        if (!result->GetStore().RootHasChildren())
            continue;
        LinkLiveFolders(result->GetStore());
        results_.push_back({.fileSystem = std::move(result),
                            .name = std::move(*label),
                            .firstSector = static_cast<uint64_t>(volume.start),
                            .sectorCount = static_cast<uint64_t>(volume.size),
                            .blockSize = volume.blockSize,
                            .type = eFsType::HfsPlus,
                            .rating = static_cast<uint32_t>(volume.rank)});
    }
}

std::vector<sScanResultEntry> cVRFSUniScanWorkerHFSP::CollectResults() { return std::exchange(results_, {}); }

} // namespace tessaro
