// Finds volumes of ReFS version 1 by the pages of their folders, also by the old ones that changes left
// behind.
//
// Such a page has no signature, but it carries its own number, and so says where its volume begins. Its rows
// are noted while the scan passes; only pages of extents are read again for the results. Pages of the other
// tables only show which deleted files they have overwritten.

#pragma once

#include "scan/workers/refs/family_worker.h"

#include <deque>
#include <map>
#include <span>
#include <string>

namespace tessaro {

class cVRFSUniScanWorkerReFS : public refs_scan::cFamilyWorker {
public:
    cVRFSUniScanWorkerReFS() : cFamilyWorker(eFsType::ReFs) {}

    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    void ScanSectors(const cScanChunk &chunk) override;
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    static constexpr uint32_t kPageSize = 16384;
    // A run entry with this bit is a page of extents. Others come in pairs: pages, and the first or 0 for a
    // hole.
    static constexpr uint64_t kIsChildPage = uint64_t{1} << 63;

    // What the own record of a folder says, without times, or its entry in the parent.
    struct sFolderRec {
        uint64_t version = 0;
        uint64_t parent = 0;
        sVRFSTimes times = {};
        _guardchar<char> name = {};
    };
    using cFolders = std::map<uint64_t, sFolderRec>;

    // There is one for each copy of the row, so name and run entries stand in the volume's arenas.
    struct sFileRec {
        uint64_t version = 0;
        uint64_t parent = 0;
        uint64_t size = 0;
        sVRFSTimes times = {};
        size_t name = 0;
        size_t runs = 0;
        uint32_t nameLength = 0;
        uint32_t runCount = 0;
    };

    struct sVolumeRec {
        void AddFile(sFileRec file, std::string_view name, std::span<const uint64_t> runs);
        std::string_view NameOf(const sFileRec &file) const;
        std::span<const uint64_t> RunsOf(const sFileRec &file) const;

        uint64_t firstSector = 0; // wraps around when it lies before the range
        uint32_t pageSize = 0;
        uint64_t pageCount = 0;
        uint8_t origin = 100;
        cFolders folderInfos = {};
        cFolders folderEntries = {};
        std::deque<sFileRec> files = {};
        std::string names = {};
        std::vector<uint64_t> runEntries = {};
    };

    struct sClaimedPage {
        uint64_t sector;
    };

    sVolumeRec &FindOrAddVolume(uint64_t firstSector, uint32_t pageSize);
    void ParseDirectoryPage(cByteView page, const cReFsNode &node, sVolumeRec &volume) const;
    std::optional<std::vector<uint64_t>> ParseRunTable(const sReFsEntry &record) const;
    void NoteLivePage(const sReFsPage &page) override;

    // Whether a page of the volume lies where the data should be. A file may hold those of another volume.
    bool HoldsPageOf(const sVolumeRec &volume, const cExtentMap &runs) const;
    sReFsData MapFile(const sVolumeRec &volume, const sFileRec &file) const;
    bool BuildVolume(const sVolumeRec &volume, cVFSRSharedMemoryStorageV4 &store, bool isImported,
                     const std::function<bool()> &step) const;

    static bool SaveVolume(const sVolumeRec &volume, cScanStateWriter &out);
    static bool LoadVolume(sVolumeRec &volume, cScanStateReader &in);

    std::deque<sVolumeRec> volumes_; // in the order in which they were found
    std::map<std::pair<uint64_t, uint32_t>, size_t> volumeAt_;
    std::vector<sClaimedPage> claimed_; // those of the scan, and of the mounted volume
};

} // namespace tessaro
