// Finds ext2, ext3, ext4 and UFS volumes that were damaged or formatted over, and files that were deleted on
// them.
//
//   found_structures.h   what is noted of the sectors
//   inode_converter.h    from an inode to an object
//   leftovers.h          the inodes that a formatting left in the tables
//   import.cpp           a mounted volume, table by table
//   ext_worker.cpp       the rebuild: which inodes lie in the tables of which volume
//   journal_recovery.h   deleted files, from the copies in the journal (journal_blocks.h)
//   saved_state.cpp      what was seen, for a later session

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/ext/found_structures.h"
#include "scan/workers/ext/inode_converter.h"
#include "scan/workers/ext/journal_recovery.h"

#include <list>
#include <map>

namespace tessaro {

class cVExt23;
class cVUFS;

class cVRFSUniScanWorkerExtFS : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    void ScanSectors(const cScanChunk &chunk) override { found_->Scan(chunk); }
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override
    {
        return found_ && found_->IsRangeClaimed(firstSector, sectorCount);
    }
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;
    std::vector<sScanResultEntry> CollectResults() override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    // Volumes that agree in all of this end in one result.
    struct sShape {
        eFsType type = eFsType::Ext;
        uint32_t version = 0; // of UFS
        int64_t start = 0;    // sector
        uint32_t unitSize = 0;
        uint32_t blockSize = 0;

        friend bool operator==(const sShape &, const sShape &) = default;
    };

    // A result in the making.
    struct sVolumeCandidate {
        sShape shape;
        std::unique_ptr<cVirtualRFS> result;
        bool isImported = false;
        // The store does not keep the runs of folders.
        std::vector<ext_scan::cInodeConverter::sFolder> liveFolders = {};
        std::vector<sExtent> liveMetadata = {};      // of inodes; runs of the range
        ext_scan::cLeftoverNumbering numbering = {}; // of the import
        uint64_t volumeCount = 0;                    // found ones that have put objects into it
        // The inode tables that were converted: by the offset of each, the id of its first inode.
        std::map<uint64_t, uint64_t> tables = {};
        std::vector<ext_scan::sVersion> versions = {};           // from the journal
        std::unordered_map<uint64_t, uint64_t> lastChanges = {}; // of deleted objects

        ext_scan::sTarget MakeTarget(const sUnixFormat &format, uint32_t inodesPerGroup, bool isFormer) const;
        void TakeNotes(const ext_scan::cInodeConverter &converter);
    };

    // The inode bitmap that goes with a table.
    using cReadBitmap = std::function<std::vector<uint8_t>(const ext_scan::sIGrpInfo::sTable &)>;

    static ext_scan::sIGrpInfo ListTables(const ext_scan::sExtVolumeRec &volume);
    ext_scan::sIGrpInfo ListTables(const ext_scan::sUFSVolumeRec &volume) const;
    // Null when the source cannot be opened once more.
    std::unique_ptr<cVirtualRFS> MakeResult(eFsType type) const;

    bool ImportExt(const cVExt23 &mounted, ext_scan::cInodeConverter &converter,
                   cProgressNotifyTarget &progress);
    bool ImportUfs(const cVUFS &mounted, ext_scan::cInodeConverter &converter,
                   cProgressNotifyTarget &progress);

    void TakeImport(eImported imported);
    sVolumeCandidate *FindOrAddCandidate(const sShape &shape);
    void RebuildExt(const ext_scan::cVolumeKey &uuid, ext_scan::sExtVolumeRec &volume,
                    cProgressNotifyTarget &progress);
    static void JudgeLargerFormer(const sVolumeCandidate &candidate,
                                  const ext_scan::cInodeConverter &converter,
                                  const ext_scan::sExtVolumeRec &former, uint32_t lastCheck);
    void RebuildUfs(const ext_scan::sUFSVolumeRec &volume, cProgressNotifyTarget &progress);
    std::optional<sExtSuperblock> ReadSuperblockAgain(const ext_scan::cVolumeKey &uuid,
                                                      const ext_scan::sExtVolumeRec &volume) const;
    // The copy at a sector, if it is one of this volume.
    std::optional<sExtSuperblock> ReadSuperblock(const ext_scan::cVolumeKey &uuid, uint32_t blockSize,
                                                 uint64_t sector) const;
    std::vector<ext_scan::sExtVolumeRec> FindClones(const ext_scan::cVolumeKey &uuid,
                                                    const ext_scan::sExtVolumeRec &volume) const;
    std::optional<ext_scan::sExtVolumeRec> FindLargerFormer(const ext_scan::cVolumeKey &uuid,
                                                            const ext_scan::sExtVolumeRec &volume) const;
    ext_scan::sExtVolumeRec ReadVolumeAt(const ext_scan::cVolumeKey &uuid, uint32_t blockSize, int64_t start,
                                         std::span<const uint64_t> superblocks) const;
    void ReadMetaGroups(const sExtSuperblock &superblock, ext_scan::sExtVolumeRec &volume) const;
    void PlaceFormerVolume(const ext_scan::cVolumeKey &uuid, ext_scan::sExtVolumeRec &volume) const;
    bool ConvertTables(sVolumeCandidate &candidate, ext_scan::cInodeConverter &converter,
                       ext_scan::sIGrpInfo &geometry, std::span<const ext_scan::eInodeMap> maps,
                       const cReadBitmap &readBitmap, bool isMounted, cProgressNotifyTarget &progress) const;
    std::vector<const ext_scan::sDirBlockRec *> FindStrayDirBlocks(const sVolumeCandidate &candidate,
                                                                   uint64_t volumeBytes) const;
    static void DropNamelessTwins(cVFSRSharedMemoryStorageV4 &store);
    static void FlagHidden(cVFSRSharedMemoryStorageV4 &store);
    void FlagOverwritten(const sVolumeCandidate &candidate) const;

    sPartRecord *range_ = nullptr;
    int codePage_ = 0;
    std::optional<ext_scan::cSource> source_;
    std::optional<ext_scan::cFoundStructures> found_;
    std::optional<sVolumeCandidate> import_;
    std::list<sVolumeCandidate> candidates_;
};

} // namespace tessaro
