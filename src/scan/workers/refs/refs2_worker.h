// Finds volumes of ReFS versions 2 and 3 by their pages, also by the old ones that changes left behind.
//
// The scan only notes where leaves of folders and of the container table lie. For the results, the container
// table tells where the volume begins and what its virtual clusters mean; then the leaves of the folders are
// read again, the newest first.

#pragma once

#include "fs/refs/tables3.h"
#include "scan/workers/refs/family_worker.h"

#include <map>

namespace tessaro {

class cVRFSUniScanWorkerReFS2 : public refs_scan::cFamilyWorker {
public:
    cVRFSUniScanWorkerReFS2() : cFamilyWorker(eFsType::ReFs3) {}

    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    void ScanSectors(const cScanChunk &chunk) override;
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    static constexpr uint8_t kScannedOrigin = 1;

    struct sPageRef {
        uint64_t sector;
        cReFsPageRef clusters;
        uint64_t version;
    };

    struct sPages {
        const std::vector<sPageRef> &Of(uint32_t size) const
        {
            return size == cReFs3Tables::kLargeCluster ? large : small;
        }

        std::vector<sPageRef> large; // of one cluster of 64 KiB
        std::vector<sPageRef> small; // of four clusters of 4 KiB
    };

    struct sGeometry {
        uint64_t firstSector = UINT64_MAX;
        uint32_t clusterSize = 0; // until it is known
        cContainerMap containers = {};
    };

    // Copies of a volume have its signature too, and share this record.
    struct sVolumeRec {
        sGeometry geometry; // of the mounted copy, or else of the first
        uint8_t origin = kScannedOrigin;
        sPages folderPages;
        sPages containerPages;
    };

    // What becomes one result.
    struct sCopy {
        uint32_t signature;
        sGeometry geometry;
        bool isImported;
        std::vector<const sPageRef *> pages; // of its folders, the newest first
    };

    void NotePage(uint64_t sector, cByteView page);

    cReFs3Tables TablesOf(uint32_t signature, const sGeometry &geometry) const;
    std::vector<sGeometry> FindGeometries(uint32_t signature, const sPages &containerPages) const;
    static std::vector<const sPageRef *> FindPagesOf(const sGeometry &geometry, const sPages &folderPages);
    bool BuildVolume(const sCopy &copy, eImported imported, const std::function<bool()> &step);

    static void SavePages(const sPages &pages, cScanStateWriter &out);
    static bool LoadPages(sPages &pages, cScanStateReader &in);
    static bool LoadVolume(sVolumeRec &volume, cScanStateReader &in);

    std::map<uint32_t, sVolumeRec> volumes_; // by their signature
};

} // namespace tessaro
