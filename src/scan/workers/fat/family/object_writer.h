// Puts the objects of a volume into its store, and knows which clusters they have.
//
// The id of an object is its first cluster. Those that come later with the same one get multiples of 2^32
// added; the ids from 2^32 to 2^33 are for the metadata files and for objects without a cluster of their own.

#pragma once

#include "scan/store/occupied_space.h"
#include "scan/workers/fat/family/volume.h"

namespace tessaro::fat_scan {

constexpr uint64_t kFirstMetadataId = uint64_t{1} << 32;

// A bit for each cluster number.
class cClusterMap : public cBitMap {
public:
    explicit cClusterMap(uint64_t size) { cBitMap::Create(size, false); }

    void Mark(std::span<const sClusterRun> runs);
    bool HasAnyOf(std::span<const sClusterRun> runs) const;
};

// A live file as which a repair of the volume has saved clusters that no folder leads to.
struct sSavedClusters {
    uint64_t id;
    cClusterRuns runs;
};

class cObjectWriter {
public:
    // The store may hold the live files already.
    cObjectWriter(const sVolumeRec &volume, uint64_t mapSize, cVFSRSharedMemoryStorageV4 &store,
                  cOccupiedSpace &occupied);

    // A file whose place is certain; one that is only a guess, and may be overwritten.
    void PutLiveFile(const sDirEntry &entry, const cClusterRuns &runs);
    void PutGuessedFile(const sDirEntry &entry, const cClusterRuns &runs);
    // Whether the entry is another one of a file that is there: it was moved, or renamed.
    bool HasFile(const sEntryFacts &entry) const { return FindFile(entry) != nullptr; }
    // Such a file that was deleted is listed where the better known of its folders has it.
    void PutInBetterFolder(const sDirEntry &other);
    // Nobody uses these until it is known whose they were.
    std::vector<sSavedClusters> GetSavedClusters() const;
    // Ends that: the repair's file goes when others have all of it, and else keeps the rest.
    void SettleSavedClusters(const sSavedClusters &saved);
    // The bytes of the range before which the first so many files end.
    std::vector<uint64_t> GetFileEnds(size_t most) const;

    // A folder keeps the first name that it gets.
    void PutFolder(const sDirEntry &entry);
    void PutNamelessFolder(uint32_t cluster, uint32_t parent);
    // The first clusters of those that are known.
    std::vector<uint32_t> GetFolders() const;
    void NoteLostEntries(uint32_t cluster);
    // Also gives named folders without a file their place.
    void LinkTree(cProgressNotifyTarget *progress);
    // For a tree that is linked.
    void AddMetadataFile(uint32_t number, std::u16string_view name, const cExtentMap &runs);

    // The clusters of live files and of all folders.
    cClusterMap &GetUsedClusters() { return used_; }
    const cClusterMap &GetUsedClusters() const { return used_; }
    bool IsUsed(uint32_t cluster) const { return used_.TestBit(cluster); }
    const cVFSRSharedMemoryStorageV4 &GetStore() const { return store_; }

private:
    cVRFSObjPtr *FindFile(const sEntryFacts &entry) const;
    // How well a folder tells where a person had a file, from the worst on. InRoot: its whole path is known.
    enum class eFolder { LostBin, Nameless, Bin, Named, InRoot };
    eFolder RateFolder(uint64_t id) const;
    void PutFile(const sDirEntry &entry, const cExtentMap &extents, bool isOverwritten);
    void MarkUsed(const cExtentMap &extents);
    cClusterRuns ToClusters(const cExtentMap &extents) const;
    uint64_t FolderIdOf(uint32_t cluster) const;
    uint64_t MakeFileId(uint32_t cluster);
    uint64_t MakeSpareId();

    const sVolumeRec &volume_;
    cVFSRSharedMemoryStorageV4 &store_;
    cOccupiedSpace &occupied_; // by the live files of all volumes
    cClusterMap used_;
    uint64_t nextSpareId_;
};

} // namespace tessaro::fat_scan
