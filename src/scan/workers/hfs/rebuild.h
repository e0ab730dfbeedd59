// Fills the results of volumes with the leaves that the scan saw.
//
// A leaf that lies in a tree of a volume is alive, and belongs to that volume alone: a disk image among the
// files does not spill into the volume that holds it. Any other leaf is stray: it was freed, journaled or
// formatted over. It goes to each volume in whose range it lies, and what only such leaves know is deleted.

#pragma once

#include "scan/workers/hfs/result_builder.h"
#include "scan/workers/hfs/volume_finder.h"

#include <unordered_set>

namespace tessaro::hfs_scan {

class cRebuild {
public:
    cRebuild(const cNotes &notes, const sPartRecord &source, std::span<const sVolumeRec> volumes);

    // Adds to what the store has, and answers the volume's label. Nothing when the progress target asked to
    // stop.
    std::optional<_guardchar<char16_t>> Fill(const sVolumeRec &volume, cVFSRSharedMemoryStorageV4 &store,
                                             cProgressNotifyTarget &progress) const;

private:
    class cVolumeLeaves;

    const cNotes &notes_;
    const sPartRecord &source_;
    std::unordered_set<int64_t> inTrees_; // the leaves of all volumes, by their sectors
};

} // namespace tessaro::hfs_scan
