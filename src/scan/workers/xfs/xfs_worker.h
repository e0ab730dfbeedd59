// Finds XFS volumes by any copy of their superblock, and their files, deleted ones too, by their inodes.
//
//   findings.h        inodes, folder blocks and bmap blocks, as they are met
//   rebuild.h         the objects of one volume, made of those
//   import.cpp        a volume that still mounts
//   saved_state.cpp   what was seen, for a later session
//
// A deleted inode has lost its size. The log still knows it for some time; after that, a file ends with its
// last block.

#pragma once

#include "base/text/code_pages.h"
#include "scan/core/scan_worker.h"
#include "scan/workers/xfs/rebuild.h"

namespace tessaro {

class cVRFSUniScanWorkerXFS : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    void ScanSectors(const cScanChunk &chunk) override;
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;
    std::vector<sScanResultEntry> CollectResults() override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    bool RecordBlock(cByteView bytes, uint64_t sector);
    bool RecordSuperblock(cByteView bytes, uint64_t sector);
    // Null when the source cannot be opened once more.
    std::unique_ptr<cVirtualRFS> NewResult(uint64_t root) const;

    sPartRecord *source_ = nullptr;
    int codePage_ = kUtf8CodePage;
    xfs_scan::cFindings found_;
    std::vector<xfs_scan::sVolumeRec> volumes_;
    std::unique_ptr<cVirtualRFS> imported_;
    uint32_t rebuildCount_ = 0;
};

} // namespace tessaro
