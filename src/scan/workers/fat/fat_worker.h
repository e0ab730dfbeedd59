// Finds FAT12, FAT16 and FAT32 volumes that were emptied, formatted over or damaged, and puts them together.
//
//   fat_format.h, table_runs.h   what is recognised in the sectors besides boot sectors: folders and FATs
//   inferred_volumes.cpp         the volumes that have no boot sector any more
//   family/                      the rebuild, which exFAT shares
//   saved_state.cpp              what was seen, for a later session

#pragma once

#include "scan/workers/fat/family/family_worker.h"
#include "scan/workers/fat/fat_format.h"
#include "scan/workers/fat/table_runs.h"

namespace tessaro {

class cVRFSUniScanWorkerFAT : public fat_scan::cFamilyWorker {
public:
    cVRFSUniScanWorkerFAT();

    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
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
    void InferVolumesByRoots(fat_scan::sBuildContext &context, const fat_scan::cOnVolume &onVolume);
    std::vector<uint64_t> FindRootsBehindFats(fat_scan::sBuildContext &context) const;
    std::optional<fat_scan::sShape> FindShapeByRoot(uint64_t root, fat_scan::sBuildContext &context) const;
    void AddInferredVolume(fat_scan::sShape shape, fat_scan::sBuildContext &context,
                           const fat_scan::cOnVolume &onVolume) override;
    bool IsWanted(const fat_scan::sVolumeRec &volume) const override;
    cMetadataFiles GetMetadataFiles(uint64_t key, const fat_scan::cVolumeBuilder &built) const override;

    fat_scan::sVolumeGeometry InferVolume(uint64_t dataStart, uint32_t clusterSectors,
                                          const fat_scan::cEvidence &evidence) const;
    std::optional<fat_scan::sVolumeGeometry> FindFat12(fat_scan::sVolumeGeometry geometry) const;
    std::optional<fat_scan::sVolumeGeometry> FindFat(fat_scan::sVolumeGeometry geometry, int entryBits,
                                                     const fat_scan::cEvidence &evidence) const;

    uint32_t FindRootCluster(uint64_t bootSector, const fat_scan::sVolumeGeometry &geometry) const;
    bool LoadDirSectorList(cScanStateReader &in, uint64_t first, std::optional<fat_scan::sFolderHead> head);

    fat_scan::cFatFormat format_;
    fat_scan::cTableRuns fat16Runs_{16};
    fat_scan::cTableRuns fat32Runs_{28};
    bool findsFat12_ = false;
};

} // namespace tessaro
