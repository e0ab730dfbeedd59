// Finds NTFS volumes that were deleted, formatted over or damaged, and puts them together again.
//
//   found/      MFT records, index blocks and boot sectors: how they are recognised, and what is kept of them
//   volumes/    where the volumes lie, and to which of them each record belongs
//   tree/       the folders and files of a volume: from its records, its $LogFile, or its mounted reader
//   saved_state.cpp, state_notes.h    what was seen, for a later session

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/store/occupied_space.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/volume.h"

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
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;
    std::vector<sScanResultEntry> CollectResults() override;

    // False once results were built without keeping the imported volume: that uses up what was seen.
    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    struct sEvidence;
    struct sVolume {
        ntfs_scan::sVolumeCandidate candidate;
        std::unique_ptr<cVirtualRFS> result;
    };
    enum class eStage { Scanning, Built, UsedUp };

    // An empty one on the scanned range, or null.
    std::unique_ptr<cVirtualRFS> MakeResult() const;
    // Makes an empty imported volume; false when that cannot be done.
    bool BeginImport();
    void ResetOccupiedSpace();
    bool FindVolumes(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress);
    bool BuildVolumes(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress);
    bool BuildVolume(sVolume &volume, std::vector<uint32_t> members, sEvidence &evidence,
                     cProgressNotifyTarget &progress);
    bool AddLogEvidence(ntfs_scan::cVolumeBuilder &builder, const sVolume &volume,
                        cProgressNotifyTarget &progress);
    // Looks at sectors that did not pass in the scan, which are in ascending order.
    void ReadAgain(std::span<const uint64_t> sectors);

    sPartRecord *source_ = nullptr;
    std::shared_ptr<cBaseIO> disk_; // from the first sector of the range on
    bool readsLog_ = true;
    bool readsIndexes_ = false;
    bool keepsVolumesWithoutFiles_ = false;
    ntfs_scan::cFoundStructures found_;
    eStage stage_ = eStage::Scanning;
    std::optional<sVolume> imported_; // as the mounted volume has it
    std::vector<sVolume> volumes_;    // of the last build; the imported one is the first
    std::optional<cOccupiedSpace> occupied_;
};

} // namespace tessaro
