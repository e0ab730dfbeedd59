// Finds ReiserFS volumes by the nodes of their trees, and puts their objects together from the leaves.
// Deleted files come from the earlier forms of leaves that the journal and the free blocks hold.
//
//   found_nodes.h      what is noted of the sectors; saved_state.cpp keeps it for a later session
//   volume_finder.h    where volumes begin, and which leaves are theirs

#pragma once

#include "scan/workers/common/volume_list_worker.h"
#include "scan/workers/reiser/found_nodes.h"

namespace tessaro {

class cVRFSUniScanWorkerReiserFS : public cVolumeListWorker {
public:
    cVRFSUniScanWorkerReiserFS() : cVolumeListWorker(eFsType::ReiserFs, reiser::kRootId) {}

    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    void ScanSectors(const cScanChunk &chunk) override { found_.Scan(chunk); }
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    reiser_scan::cFoundNodes found_;
};

} // namespace tessaro
