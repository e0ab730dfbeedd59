// Finds exFAT volumes that were emptied, formatted over or damaged, and puts them together again.
//
//   exfat_format.h     how the rebuild, which is that of FAT, reads the folders
//   volume_finder.h    the volumes that have no boot sector any more
//   saved_state.cpp    what was seen, for a later session

#pragma once

#include "scan/workers/exfat/exfat_format.h"
#include "scan/workers/exfat/volume_finder.h"
#include "scan/workers/fat/family/family_worker.h"

namespace tessaro {

class cVRFSUniScanWorkerExFAT : public fat_scan::cFamilyWorker {
public:
    cVRFSUniScanWorkerExFAT();

    void ScanSectors(const cScanChunk &chunk) override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    const fat_scan::cFolderFormat &GetFormat() const override { return format_; }
    std::optional<fat_scan::sVolumeGeometry> GetMountedGeometry(const cVFS &mounted) const override;
    uint64_t GetBackupDistance(cByteView bootSector) const override;
    int WeighBootSector(const fat_scan::sVolumeGeometry &geometry,
                        const fat_scan::cEvidence &evidence) override;
    void InferVolumes(fat_scan::sBuildContext &context, const fat_scan::cOnVolume &onVolume,
                      cProgressNotifyTarget &progress) override;
    void AddInferredVolume(fat_scan::sShape shape, fat_scan::sBuildContext &context,
                           const fat_scan::cOnVolume &onVolume) override;
    cMetadataFiles GetMetadataFiles(uint64_t key, const fat_scan::cVolumeBuilder &built) const override;

    bool TestDirSector(cByteView sector) const;

    exfat_scan::cExFatFormat format_;
    exfat_scan::sLandmarks landmarks_;
};

} // namespace tessaro
