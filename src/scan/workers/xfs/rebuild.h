// Makes the objects of one volume from what the scan found, the best evidence first:
//
//   1. the tree from the root
//   2. folders that look alive, but to which the root does not lead
//   3. deleted folders
//   4. the names that were salvaged in all of these
//   5. folder blocks that no folder has, and then inodes that no entry names
//
// An inode is often not written again when its whole chunk is freed, so it looks alive for ever. Where there
// is a root, whatever it does not lead to therefore counts as deleted; and no later step changes a live
// object.

#pragma once

#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/occupied_space.h"
#include "scan/workers/common/open_ended_progress.h"
#include "scan/workers/xfs/findings.h"

#include <deque>
#include <memory>
#include <vector>

namespace tessaro::xfs_scan {

// Ids of the files that show the metadata of a mounted volume. No inode has such a number.
constexpr uint64_t kSuperblocksId = 0;
constexpr uint64_t kInodesId = 1;
constexpr uint16_t kMetadataFlags = vrfs_flag::kMadeUp | vrfs_flag::kHidden | vrfs_flag::kSystem;

// Also the rating of the result.
enum class eOrigin : uint8_t { Mounted = 0, WithAgf = 2, SuperblockAlone = 3, Geometry = 100 };

struct sVolumeRec {
    sXfsSuperblock superblock;
    eOrigin origin = eOrigin::Geometry;
    bool isConfirmed = false; // a second copy of the superblock stands where the first one says
    bool isRootEstimated = false;
    std::unique_ptr<cVirtualRFS> result = {};

    const sXfsGeometry &Geometry() const { return superblock.geometry; }
};

struct sRebuildContext {
    cFindings &found;
    cXfsRead read;
    uint64_t sourceSectors;
    cOpenEndedProgress &progress;
};

class cVolumeRebuild {
public:
    // The stamp is one that no inode record has as `emittedBy`.
    cVolumeRebuild(const sRebuildContext &context, sVolumeRec &volume, uint32_t stamp);

    // Which of the volumes are nothing but disk images in files of this one. What lies in those files is not
    // taken for this volume's from then on.
    std::vector<const sVolumeRec *> FindImages(const std::vector<sVolumeRec> &volumes);
    // What the superblock says, unless another folder is its own parent and that one is not.
    uint64_t FindRoot();

    // These fill the volume's result, and answer false when nobody wants it any more. The orphans of all
    // volumes come after the folders of all, since volumes may overlap.
    bool PutFolders();
    bool PutOrphans();

private:
    // Entries of one folder that are still to be put.
    struct sEntries {
        uint64_t folder;
        cByteView packed;
        eDirEntry trust;
        bool isOfLiveFolder = false;
    };
    struct sInode {
        uint64_t number;
        uint64_t position;
        sInodeRec &record;
    };

    std::optional<sInode> Accept(uint64_t position, sInodeRec &record) const;
    bool Accepts(uint64_t sector, const sDirBlockRec &block) const;
    std::optional<sInode> FindInode(uint64_t number) const;
    void ForEachInode(const std::function<void(const sInode &)> &visit);
    std::optional<cExtentMap> MapData(const sInode &inode, std::optional<uint64_t> size) const;
    sDirBlockRec *FindFirstDirBlock(const cExtentMap &runs) const;
    bool CountsAsDeleted(const sInode &inode) const;

    void PutOwnFiles();
    void EmitEntries();
    void EmitSalvaged();
    bool AddDirEntry(const sXfsDirEntry &entry, const sEntries &from);
    void EmitInode(const sInode &inode, const sVRFSEntry &entry = {});

    // These answer whether the inode has an object now.
    bool PutObject(const sInode &inode, sVRFSEntry entry);
    bool PutFile(const sInode &inode, const sVRFSEntry &entry);
    bool PutLocalFolder(const sInode &inode, sVRFSEntry entry);
    bool PutFolder(const sInode &inode, sVRFSEntry entry, const cExtentMap &runs);
    bool PutDeletedObject(const sInode &inode, const sVRFSEntry &entry);
    bool PutLink(const sInode &inode, const sVRFSEntry &entry, std::string_view target);
    void TakeEntries(const sInode &folder, cByteView live, cByteView salvaged);
    void PutInodeAttrs(const sInode &inode);
    void FlagObjects();

    cVFSRSharedMemoryStorageV4 &Store() const { return volume_.result->GetStore(); }

    const sRebuildContext &context_;
    cFindings &found_;
    sVolumeRec &volume_;
    const sXfsGeometry &geometry_;
    const uint32_t stamp_;

    cTreeMap<uint64_t, uint64_t> imageEnds_; // by their starts, of the runs of disk images
    cTreeMap<uint64_t, uint64_t> chunkEnds_; // the same for the inode chunks in use, where they are known
    std::vector<sExtent> folderRuns_;        // of live folders
    std::deque<sEntries> ahead_;
    std::vector<sEntries> salvaged_;
    bool hasWalkedTree_ = false;
    bool isStopped_ = false;
};

} // namespace tessaro::xfs_scan
