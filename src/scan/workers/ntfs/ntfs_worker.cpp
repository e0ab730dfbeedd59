#include "scan/workers/ntfs/ntfs_worker.h"

#include "io/subrange_io.h"
#include "scan/workers/ntfs/log_evidence.h"
#include "scan/workers/ntfs/mounted_volume.h"
#include "scan/workers/ntfs/volume_finder.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace tessaro {

using namespace ntfs_scan;

bool cVRFSUniScanWorkerNTFS::Attach(sPartRecord &source, const sScanSettings &settings)
{
    std::unique_ptr<cBaseIO> device = source.GetIO() ? source.GetIO()->Clone() : nullptr;
    if (!device)
        return false;
    source_ = &source;
    disk_ = std::make_shared<cSubrangeIO>(std::move(device), static_cast<int64_t>(source.GetFirstBlock()));
    readsLog_ = settings.readsNtfsLog;
    readsIndexes_ = settings.readsMountedIndexes;
    keepsVolumesWithoutFiles_ = settings.keepsVolumesWithoutFiles;
    occupied_.emplace(source.GetBlockCount());
    return true;
}

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerNTFS::MapIntactVolume(cVFS &mounted,
                                                                        cProgressNotifyTarget &progress)
{
    auto *volume = dynamic_cast<cVNTFS *>(&mounted);
    sVolumeCandidate *candidate = volume ? AddMountedVolume() : nullptr;
    if (!candidate)
        return std::nullopt;
    return cMountedVolume(*volume, *candidate, {disk_, nullptr, progress, *occupied_}).Import(readsIndexes_);
}

sVolumeCandidate *cVRFSUniScanWorkerNTFS::AddMountedVolume()
{
    sVolumeCandidate &volume = volumes_.emplace_back();
    volume.origin = eOrigin::Mounted;
    volume.score = UINT64_MAX;
    volume.result = std::make_unique<cVirtualRFS>(eFsType::Ntfs, kRootNumber);
    return volume.result->Mount(*source_) ? &volume : nullptr;
}

void cVRFSUniScanWorkerNTFS::ScanSectors(const cScanChunk &chunk)
{
    const cByteView bytes = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount();)
        i += found_.Examine(chunk.GetFirstSector() + i, bytes.Sub(uint64_t{i} * kBlockSize));
}

void cVRFSUniScanWorkerNTFS::BuildResults(const cFileByTypeInfoProvider *fileTypes,
                                          cProgressNotifyTarget &progress)
{
    if (!cVolumeFinder(found_, source_->GetBlockCount(), fileTypes, volumes_).Find(progress))
        return;
    std::vector<std::vector<uint32_t>> members(volumes_.size());
    for (uint32_t i = 0; i < found_.records.GetCount(); ++i) {
        if (const uint16_t volume = found_.records[i].volume; volume != sFoundRecord::kNoVolume)
            members[volume].push_back(i);
    }

    // The last one first: what it uses is lost for those that lay there before.
    std::vector<size_t> order(volumes_.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [this](size_t i) { return volumes_[i].formatted; });
    const cFolderNames folderNames(found_.folders);
    cFileParts files(found_.records);
    const sBuildContext context{disk_, fileTypes, progress, *occupied_};
    for (const size_t i : order) {
        sVolumeCandidate &volume = volumes_[i];
        if (!volume.result) {
            if (members[i].empty())
                continue;
            volume.result = std::make_unique<cVirtualRFS>(eFsType::Ntfs, kRootNumber);
            volume.result->Mount(*source_);
        }
        cVolumeBuilder builder(found_.records, files, volume, context);
        if (!builder.Build(std::move(members[i])))
            return;
        if (readsLog_ && !AddLogEvidence(builder, volume, progress))
            return;
        builder.NameLostFolders(folderNames);
        builder.LinkTree();
        if (!keepsVolumesWithoutFiles_ && !volume.result->GetStore().HasUserFiles())
            volume.result.reset();
    }
}

bool cVRFSUniScanWorkerNTFS::AddLogEvidence(cVolumeBuilder &builder, const sVolumeCandidate &volume,
                                            cProgressNotifyTarget &progress)
{
    constexpr uint64_t kLogRecord = 2;
    const std::unique_ptr<cObjectHandle> log = volume.result->OpenStoredObject(kLogRecord);
    if (!log)
        return true;
    cLogEvidence evidence(builder, volume, found_.indexes);
    if (!evidence.Read(*log, progress))
        return false;
    evidence.MakeFiles();
    builder.NameLostFolders(cFolderNames(evidence.GetFolders()));
    return true;
}

std::vector<sScanResultEntry> cVRFSUniScanWorkerNTFS::CollectResults()
{
    std::ranges::stable_sort(volumes_, std::greater(), &sVolumeCandidate::score);
    std::vector<sScanResultEntry> results;
    for (sVolumeCandidate &volume : volumes_) {
        if (!volume.result)
            continue;
        cVFSRSharedMemoryStorageV4 &store = volume.result->GetStore();
        if (!store.RootHasChildren()) // as when building failed before its end
            store.LinkObjectsIntoTree(nullptr);
        if (!store.RootHasChildren())
            continue;
        results.push_back({.fileSystem = std::move(volume.result),
                           .name = volume.label,
                           .firstSector = volume.start,
                           .sectorCount = volume.sectorCount,
                           .blockSize = volume.clusterSize,
                           .type = eFsType::Ntfs,
                           .rating = static_cast<uint32_t>(volume.origin)});
    }
    volumes_.clear();
    return results;
}

} // namespace tessaro
