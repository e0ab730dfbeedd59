// Where deleted files of FAT32 begin: Windows clears the upper half of their first cluster.
//
// So a file may begin in each cluster with the same lower half, up to 4,096 of them. It is looked for where
// its neighbours in the folder lie, and where its type, its ending or its chain shows it. Of files that show
// nothing the nearest place is taken, which errs where a folder's files were written far from each other.

#pragma once

#include "scan/workers/fat/family/evidence.h"
#include "scan/workers/fat/family/fat_wrapper.h"
#include "scan/workers/fat/family/object_writer.h"

namespace tessaro::fat_scan {

class cUpperHalves {
public:
    // All of these have to outlive it.
    cUpperHalves(cDeferredEntries &entries, const sVolumeGeometry &geometry, const cEvidence &evidence,
                 cFATWrapper &fat, cObjectWriter &writer)
        : entries_(entries), geometry_(geometry), evidence_(evidence), fat_(fat), writer_(writer)
    {
    }

    // The entry's own cluster, unless that has lost its upper half; 0 when there is no such place.
    uint32_t GetLikeliestCluster(const sEntryFacts &entry) const;
    // The sectors that Restore will ask for, where the likeliest places do not show the files.
    std::vector<uint64_t> GetSectorsToRead() const;
    // Completes the clusters of the entries. False when the progress target asks to stop.
    bool Restore(cProgressNotifyTarget &progress);

private:
    bool MayBeLost(const sEntryFacts &entry) const;
    std::vector<uint32_t> GetCandidates(const sEntryFacts &entry, uint32_t near) const;
    void RestoreFile(uint32_t number, uint32_t near);
    void RestoreFolder(sEntryFacts &folder, uint32_t near) const;

    cDeferredEntries &entries_;
    const sVolumeGeometry &geometry_;
    const cEvidence &evidence_;
    cFATWrapper &fat_;
    cObjectWriter &writer_;
};

} // namespace tessaro::fat_scan
