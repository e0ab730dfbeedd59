// Gives a place to the files and folders that have lost their chain, by being deleted or by a format.
//
// A file is taken to have the free clusters from its first one on. It gets the flag for "overwritten" where
// live data lies among them, or a newer file that is deleted too, or where its last sector shows that it does
// not end there. FAT32 also loses the upper half of the first cluster when Windows deletes: that is looked
// for.
//
// After a repair of the volume the clusters of deleted files may be those of FILE0000.CHK and the like. They
// are given back to the files that fit into them.

#pragma once

#include "scan/workers/fat/family/evidence.h"
#include "scan/workers/fat/family/fat_wrapper.h"
#include "scan/workers/fat/family/object_writer.h"

namespace tessaro::fat_scan {

class cDeferredObjects {
public:
    cDeferredObjects(cDeferredEntries entries, const sVolumeGeometry &geometry, cEvidence &evidence,
                     cFATWrapper &fat, cObjectWriter &writer);

    // False when the progress target asks to stop.
    bool Place(cProgressNotifyTarget &progress);

private:
    bool MayHaveLostHighWord(const sEntryFacts &entry) const;
    std::vector<uint32_t> GetCandidates(const sEntryFacts &entry, uint32_t near) const;
    uint32_t GetLikeliestCluster(const sEntryFacts &file) const;
    bool IsEndingChecked(const sEntryFacts &file) const;
    bool ReadEndings(cProgressNotifyTarget &progress);
    bool FindHighWords(cProgressNotifyTarget &progress);
    void FindHighWordOfFile(uint32_t number, uint32_t near);
    void FindHighWordOfFolder(sEntryFacts &folder, uint32_t near) const;
    bool IsChildOfItsParent(const sEntryFacts &folder) const;

    struct sFit {
        uint32_t number; // of the entry
        cClusterRuns runs;
    };
    std::vector<sFit> FindFilesIn(const cClusterRuns &saved) const;
    void GiveBackSavedClusters();

    std::vector<bool> FindIntactFiles();
    std::vector<bool> FindFinalNames() const;
    bool ShowsEndings() const;
    bool HasChainsForAll() const;
    std::set<std::string_view> FindForeignKinds() const;
    eEnding CheckEnding(const cClusterRuns &runs, uint64_t size) const;
    bool EndsElsewhere(const sDirEntry &file, const cClusterRuns &runs) const;
    bool BeginsOtherwise(const sDirEntry &file) const;
    bool IsSeenToBeOther(const sDirEntry &file, const cClusterRuns &runs) const;
    std::optional<cClusterRuns> GoAroundOthers(sEntryFacts file, uint64_t guessedEnd);
    void PutDeletedFile(sDirEntry file, bool isIntact);
    cClusterRuns GuessClusters(sEntryFacts &file);

    cDeferredEntries entries_;
    const sVolumeGeometry &geometry_;
    cEvidence &evidence_;
    cFATWrapper &fat_;
    cObjectWriter &writer_;
    cClusterMap &used_;
    cClusterMap guessed_;
    std::vector<uint32_t> byCluster_; // the numbers of the entries; the larger file first
    std::vector<bool> isPlaced_;
    bool showsEndings_ = false;
    std::set<std::string_view> foreignKinds_; // of files of which endings tell nothing
    bool hasChainsForAll_ = false;            // so that having one says nothing of pieces
};

} // namespace tessaro::fat_scan
