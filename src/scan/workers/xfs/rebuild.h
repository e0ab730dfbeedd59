// Makes the objects of one volume from what the scan found, the best evidence first:
//
//   1. the tree from the root
//   2. folders that look alive, but to which the root does not lead
//   3. deleted folders
//   4. the names that were salvaged in all of these, where they do not contradict each other
//   5. folder blocks that no folder has, and then inodes that no entry names
//
// An inode is often not written again when its whole chunk is freed, so it looks alive for ever. Where there
// is a root, whatever it does not lead to therefore counts as deleted; and no later step changes a live
// object.

#pragma once

#include "scan/core/scan_settings.h"
#include "scan/store/last_owners.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/open_ended_progress.h"
#include "scan/workers/xfs/findings.h"

#include <deque>
#include <map>
#include <memory>
#include <set>
#include <vector>

namespace tessaro::xfs_scan {

// Ids of the files that show the metadata of a mounted volume. No inode has such a number.
constexpr uint64_t kSuperblocksId = 0;
constexpr uint64_t kInodesId = 1;
constexpr uint16_t kMetadataFlags = vrfs_flag::kIncomplete | vrfs_flag::kHidden | vrfs_flag::kSystem;

// Also the rating of the result.
enum class eOrigin : uint8_t { Mounted = 0, WithAgf = 2, SuperblockAlone = 3, Geometry = 100 };

struct sVolumeRec {
    sXfsSuperblock superblock;
    eOrigin origin = eOrigin::Geometry;
    uint32_t copies = 1;      // of the superblock that say it starts here
    bool isDisplaced = false; // an earlier copy with its UUID says that it starts elsewhere
    bool isRootEstimated = false;
    std::unique_ptr<cVirtualRFS> result = {};

    const sXfsGeometry &Geometry() const { return superblock.geometry; }
    bool IsConfirmed() const { return copies > 1; }
};

struct sRebuildContext {
    cFindings &found;
    cXfsRead read;
    uint64_t sourceSectors;
    cOpenEndedProgress &progress;
    // Before version 5: the rebuild whose tree has inodes in a cluster, by the cluster's position.
    cTreeMap<uint64_t, uint32_t> &clusterOwners;
    const cFileByTypeInfoProvider *fileTypes; // may be null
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

    // These fill the volume's result, and answer false when nobody wants it any more. Volumes may overlap, so
    // each step is taken for all of them before the next.
    bool PutTree();
    bool PutFolders();
    bool PutOrphans();

private:
    // Entries of one folder that are still to be put.
    struct sEntries {
        uint64_t folder;
        cByteView packed;
        eDirEntry trust;
        bool isOfLiveFolder = false;
        uint32_t changed = UINT32_MAX; // no entry was made or removed later
    };
    // What an old entry says of a file.
    struct sClaim {
        uint64_t inode;
        uint64_t folder;
        std::string_view name;
    };
    struct sInode {
        uint64_t number;
        uint64_t position;
        sInodeRec &record;
    };

    std::optional<sInode> Accept(uint64_t position, sInodeRec &record) const;
    bool IsForeign(uint64_t position) const;
    bool Accepts(uint64_t sector, const sDirBlockRec &block) const;
    std::optional<sInode> FindInode(uint64_t number) const;
    void ForEachInode(const std::function<void(const sInode &)> &visit);
    std::optional<cExtentMap> MapData(const sInode &inode, std::optional<uint64_t> size) const;
    const sLoggedFileRec *FindInLog(const sInodeRec &deleted) const;
    sDirBlockRec *FindFirstDirBlock(const cExtentMap &runs) const;
    std::vector<const sVolumeRec *> FindScatteredImages(const std::vector<sVolumeRec> &volumes);
    bool IsImageOf(const cExtentMap &file, const sVolumeRec &volume) const;
    bool CountsAsDeleted(const sInode &inode) const;

    void PutOwnFiles();
    void EmitFolder(const sInode &folder);
    void EmitEntries();
    void EmitEntry(const sXfsDirEntry &entry, const sEntries &from);
    void EmitSalvaged();
    void EmitClaims();
    bool IsNameOfAnother(const sClaim &claim) const;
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
    void FindSharedBlocks(std::span<const cVRFSObjPtr *const> objects);
    void FlagObjects(std::span<const cVRFSObjPtr *const> objects);
    void FlagOverwritten(std::span<const cVRFSObjPtr *const> objects, cOccupiedSpace &occupied);
    uint64_t OwnerOf(uint64_t number, uint32_t generation) const;
    void AddLoggedFiles(uint32_t uuid, cLastOwners &owners) const;
    void AddFormatting(cLastOwners &owners) const;

    cVFSRSharedMemoryStorageV4 &Store() const { return volume_.result->GetStore(); }

    const sRebuildContext &context_;
    cFindings &found_;
    sVolumeRec &volume_;
    const sXfsGeometry &geometry_;
    const uint32_t stamp_;

    cTreeMap<uint64_t, uint64_t> imageEnds_; // by their starts, of the runs of disk images
    cTreeMap<uint64_t, uint64_t> chunkEnds_; // the same for the inode chunks in use, where they are known
    std::vector<const sXfsGeometry *> scattered_; // images whose runs are not known
    std::vector<sExtent> folderRuns_;             // of live folders
    // By inode, the pieces of deleted files that existing copies of them have kept.
    std::map<uint64_t, std::vector<sExtent>> sharedBlocks_;
    std::deque<sEntries> ahead_;
    std::vector<sEntries> salvaged_;
    std::vector<sClaim> claims_;
    std::set<uint64_t> contested_; // inodes whose claims contradict each other
    bool isInTree_ = false;
    bool hasWalkedTree_ = false;
    bool isStopped_ = false;
};

} // namespace tessaro::xfs_scan
