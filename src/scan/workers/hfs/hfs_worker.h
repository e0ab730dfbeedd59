// Finds HFS+ and HFSX volumes that were emptied, formatted over or damaged, and puts them together again.
//
//   notes.h            what is seen in the sectors
//   volume_finder.h    where the volumes began
//   rebuild.h          which leaves belong to them
//   import.h           a volume that is still mounted, and journal_search.h its journal
//   result_builder.h   from records to objects, for all of these
//   saved_state.cpp    what was seen, for a later session

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/hfs/volume_finder.h"

namespace tessaro {

class cVRFSUniScanWorkerHFSP : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;

    void ScanSectors(const cScanChunk &chunk) override { notes_.ScanSectors(chunk); }
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;

    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;
    std::vector<sScanResultEntry> CollectResults() override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    // Null when the source has no further view to give.
    std::unique_ptr<cVirtualRFS> MakeResult() const;
    std::unique_ptr<cVirtualRFS> BeginResult(const hfs_scan::sVolumeRec &volume, eImported imported);

    sPartRecord *source_ = nullptr;
    hfs_scan::cNotes notes_;
    std::vector<hfs_scan::sVolumeRec> volumes_; // but for the mounted one they are found anew by each build
    std::unique_ptr<cVirtualRFS> imported_;
    std::vector<sScanResultEntry> results_;
};

} // namespace tessaro
