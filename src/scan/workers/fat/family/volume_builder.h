// Builds the tree of one volume, from what is certain to what is guessed:
//
//   AddLiveTree      what the root leads to by whole chains
//   AddLostFolders   the other folder sectors that were given to this volume
//   Finish           the deleted and the lost files, around all that is known by then
//
// The three answer false when the progress target asks to stop.

#pragma once

#include "scan/workers/fat/family/evidence.h"
#include "scan/workers/fat/family/fat_wrapper.h"
#include "scan/workers/fat/family/object_writer.h"

#include <map>
#include <memory>

namespace tessaro::fat_scan {

// What all volumes of a rebuild have in common.
struct sBuildContext {
    std::shared_ptr<cBaseIO> disk;
    const cFolderFormat &format;
    cFolderSectors &sectors;
    cEvidence evidence;
    cOccupiedSpace occupied;
};

class cVolumeBuilder {
public:
    // The number is that by which sectors know their owner.
    cVolumeBuilder(sVolumeRec &volume, uint32_t number, cVFSRSharedMemoryStorageV4 &store,
                   sBuildContext &context);

    // The folders of a mounted volume are read from the disk, all others from what the scan has seen.
    bool AddLiveTree(cProgressNotifyTarget &progress);
    // Leaves in the volume's record what a later builder needs to go on from here, and answers the clusters
    // that are used.
    const cBitMap &EndImport();

    // How well sectors that nobody uses, and their entries, fit the volume; nothing when they cannot be its.
    std::optional<int> Weigh(uint64_t sector, std::span<const sDirEntry> entries) const;
    // The entries are those that they hold.
    void TakeSectors(const cFolderSectors::cRange &sectors, std::span<const sDirEntry> entries);
    bool AddLostFolders(cProgressNotifyTarget &progress);
    bool Finish(cProgressNotifyTarget &progress);

    sVolumeRec &GetVolume() const { return volume_; }
    uint32_t GetNumber() const { return number_; }
    cObjectWriter &GetWriter() { return writer_; }
    const cExtentMap &GetFolderRuns() const { return folderRuns_; }

private:
    // Where a folder begins; the size is 0 when nobody tells it.
    struct sFolder {
        uint32_t cluster = 0;
        uint64_t size = 0;
        bool isOnePiece = false;
    };

    bool IsMounted() const { return volume_.origin == eOrigin::Mounted; }
    uint64_t GetMostClusters(const sFolder &folder) const;
    sChain FindClusters(uint32_t first, uint64_t length, bool isOnePiece);

    std::vector<uint8_t> ReadRootArea();
    std::vector<uint8_t> ReadLiveFolder(const sFolder &folder);
    std::vector<uint8_t> ImportFolder(const sChain &chain);
    std::vector<uint8_t> CollectFolderSectors(const sFolder &folder, const sChain &chain);
    bool AppendSectors(uint64_t first, uint64_t count, std::vector<uint8_t> &bytes);
    // Answers the number of entries.
    size_t AddLiveEntries(cByteView bytes, uint32_t id, std::vector<sFolder> &subfolders);
    std::vector<sDirEntry> ReadEntries(cByteView bytes, uint32_t id, uint32_t cluster,
                                       cFolderFormat::eStart start);
    bool TryPutLiveFile(const sDirEntry &entry);

    void ContinueCutFolders(std::span<const uint32_t> folders);
    void AddLostFolder(const sFolder &folder, uint64_t sector, uint32_t id);
    const sDirSectorRec *FindFreeContinuation(uint32_t cluster) const;
    uint32_t GuessNextCluster(cByteView bytes, uint32_t cluster) const;
    void Defer(const sDirEntry &entry);

    sVolumeRec &volume_;
    const sVolumeGeometry &geometry_;
    const uint32_t number_;
    sBuildContext &context_;
    cFATWrapper fat_;
    cObjectWriter writer_;
    cClusterMap walked_; // clusters of live folders
    cExtentMap folderRuns_;
    cDeferredEntries deferred_;
    std::map<uint32_t, sFolder> lostFolders_; // by their first cluster
};

} // namespace tessaro::fat_scan
