// Finds NTFS volumes that were deleted, formatted over or damaged, and puts them together again.
//
//   found_record.h, found_structures.h   what is recognised in the sectors, and what is kept of it
//   volume_finder.h                      to which volumes that belongs
//   volume_builder.h, file_parts.h       folders and files of a volume
//   log_evidence.h                       what its journal still tells of files without a record
//   mounted_volume.h, hidden_tables.h    taking over a volume that is whole, and what may lie below it
//   saved_state.cpp                      what was seen, for a later session

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/workers/common/occupied_space.h"
#include "scan/workers/ntfs/found_structures.h"
#include "scan/workers/ntfs/volume.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace tessaro {

namespace ntfs_scan {
class cVolumeBuilder;
} // namespace ntfs_scan

class cVRFSUniScanWorkerNTFS : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    void ScanSectors(const cScanChunk &chunk) override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;
    std::vector<sScanResultEntry> CollectResults() override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    struct sEvidence;

    // An empty one on the scanned range, or null.
    std::unique_ptr<cVirtualRFS> MakeResult() const;
    // With such a result; null without.
    ntfs_scan::sVolumeCandidate *AddMountedVolume();
    bool BuildVolumes(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress);
    bool BuildVolume(ntfs_scan::sVolumeCandidate &volume, std::vector<uint32_t> members, sEvidence &evidence,
                     cProgressNotifyTarget &progress);
    bool AddLogEvidence(ntfs_scan::cVolumeBuilder &builder, const ntfs_scan::sVolumeCandidate &volume,
                        cProgressNotifyTarget &progress);
    // Looks at sectors that did not pass in the scan, which are in ascending order.
    void ReadAgain(std::span<const uint64_t> sectors);

    sPartRecord *source_ = nullptr;
    std::shared_ptr<cBaseIO> disk_; // from the first sector of the range on
    bool readsLog_ = true;
    bool readsIndexes_ = false;
    bool keepsVolumesWithoutFiles_ = false;
    ntfs_scan::cFoundStructures found_;
    std::vector<ntfs_scan::sVolumeCandidate> volumes_;
    std::optional<cOccupiedSpace> occupied_;
};

} // namespace tessaro
