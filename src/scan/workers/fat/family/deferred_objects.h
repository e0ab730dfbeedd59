// Gives a place to the files and folders that have lost their chain, by being deleted or by a format.
//
// A file is taken to have the free clusters from its first one on. It gets the flag for "overwritten" where
// live data lies among them, or a newer file that is deleted too, or where its last sector shows that it does
// not end there.
//
// After a repair of the volume the clusters of deleted files may be those of FILE0000.CHK and the like. They
// are given back to the files that fit into them.

#pragma once

#include "scan/workers/fat/family/evidence.h"
#include "scan/workers/fat/family/fat_wrapper.h"
#include "scan/workers/fat/family/former_names.h"
#include "scan/workers/fat/family/object_writer.h"
#include "scan/workers/fat/family/upper_halves.h"
#include "scan/workers/fat/family/writer_habits.h"

namespace tessaro::fat_scan {

class cDeferredObjects {
public:
    cDeferredObjects(cDeferredEntries entries, const sVolumeGeometry &geometry, cEvidence &evidence,
                     cFATWrapper &fat, cObjectWriter &writer);

    // False when the progress target asks to stop.
    bool Place(cProgressNotifyTarget &progress);

private:
    bool ReadEndings(const cUpperHalves &upperHalves, cProgressNotifyTarget &progress);

    struct sFit {
        uint32_t number; // of the entry
        cClusterRuns runs;
    };
    std::vector<sFit> FindFilesIn(const cClusterRuns &saved) const;
    void GiveBackSavedClusters();

    std::vector<bool> FindIntactFiles();
    eEnding CheckEnding(const sDirEntry &file, const cClusterRuns &runs) const;
    bool BeginsOtherwise(const sDirEntry &file) const;
    bool IsSeenToBeOther(const sDirEntry &file, const cClusterRuns &runs) const;
    std::optional<cClusterRuns> GoAroundOthers(sDirEntry file, uint64_t guessedEnd);
    bool LiesInPieces(const sEntryFacts &file) const;
    bool HasLostItsPieces(const sEntryFacts &file);
    bool PutDeletedFile(sDirEntry file, bool isIntact, bool mayWait);
    cClusterRuns GuessClusters(sEntryFacts &file);

    cDeferredEntries entries_;
    const sVolumeGeometry &geometry_;
    cEvidence &evidence_;
    cFATWrapper &fat_;
    cObjectWriter &writer_;
    cClusterMap &used_;
    cClusterMap guessed_;
    cClusterMap waiting_;             // the first clusters of files that are tried again
    std::vector<uint32_t> byCluster_; // the numbers of the entries in the order of sFilePlace
    std::vector<bool> isPlaced_;
    cWriterHabits habits_;
};

} // namespace tessaro::fat_scan
