// Finds JFS volumes by their superblocks and by the inode of their inode table, and puts their files and
// folders together from the inodes. A deleted inode keeps its size and its extents, but not its name.
//
// The fileset f is the folder 0x100000000 + f of the root; all other ids are those of the reader.
//
//   inode_record.h     what is noted of an inode
//   saved_state.cpp    what was seen, for a later session

#pragma once

#include "base/containers/arena.h"
#include "base/text/code_pages.h"
#include "scan/workers/common/volume_list_worker.h"
#include "scan/workers/jfs/inode_record.h"

#include <map>

namespace tessaro {

class cVRFSUniScanWorkerJFS : public cVolumeListWorker {
public:
    cVRFSUniScanWorkerJFS() : cVolumeListWorker(eFsType::LinuxJfs, jfs::kRootId) {}

    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;
    void ScanSectors(const cScanChunk &chunk) override;
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;
    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    struct sLandmark {
        uint64_t value; // of a superblock the aggregate's blocks, of an aggregate inode its own extent
        uint32_t blockSize;
    };
    using cLandmarks = std::map<int64_t, sLandmark>;
    using cInodes = std::vector<const jfs_scan::sInodeRec *>;

    void ClearRecords();
    void TestAggregateInode(cByteView bytes, int64_t sector);
    bool AddInode(int64_t sector, jfs_scan::sInodeRec inode);

    void AddVolumesOfAggregateInodes();
    void AddVolumesOfSuperblocks();
    void AddVolumesOfInodes();
    // For each volume of the list.
    std::vector<cInodes> ShareOutInodes() const;

    int namesCodePage_ = kUtf8CodePage;
    // All by their sectors.
    cLandmarks superblocks_;
    cLandmarks aggregateInodes_;
    std::map<int64_t, jfs_scan::sInodeRec> inodes_;
    cArena descriptions_;
};

} // namespace tessaro
