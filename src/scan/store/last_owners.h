// Who had the blocks of a volume, one after the other. The deleted files whose blocks somebody had after them
// get vrfs_flag::kOverwritten.
//
//   cOccupiedSpace occupied(sectorCount, start, blockSize);
//   occupied.Mark(runs);                                    for all that exists
//   cLastOwners owners(occupied);
//   owners.Add({.file = id, .lastChange = changed}, runs);  for each deleted file
//   owners.Flag(store);

#pragma once

#include "scan/store/occupied_space.h"
#include "scan/store/vrfs_storage.h"

#include <cstdint>
#include <vector>

namespace tessaro {

class cLastOwners {
public:
    struct sUse {
        // In the store. None for what took room and is no file: nodes, a log, what a formatting wrote.
        uint64_t file = kNoObject;
        // Any number of the worker's. The versions and clones of a file have the same one, for they share
        // their blocks by right. Without it a use stands for itself.
        uint64_t owner = file;
        // It grows with each change of the volume: a transaction, a position in the log, the time at which an
        // inode was changed. A date that a copy keeps, or that a program can set, would tell lies.
        uint64_t lastChange = 0;
    };

    // What exists has its blocks, whatever the times say. The space outlives this.
    explicit cLastOwners(cOccupiedSpace &live) : live_(live) {}

    void Add(const sUse &use, const cExtentMap &blocks);
    // Marks the blocks of an existing file that has deleted versions. Those it does not overwrite.
    void AddLive(uint64_t owner, const cExtentMap &blocks);

    // All uses of an owner count from its latest change. Where two owners of a block have the same, nothing
    // tells who came last, and neither is trusted.
    void Flag(cVFSRSharedMemoryStorageV4 &store);

private:
    struct sKept {
        sUse use;
        bool isLive;
        size_t firstRun, runCount;
    };

    void Keep(sUse use, bool isLive, const cExtentMap &blocks);
    std::span<const sExtent> RunsOf(const sKept &kept) const;
    void CountFromLatestChanges();
    void FlagInOrder(cVFSRSharedMemoryStorageV4 &store);

    cOccupiedSpace &live_;
    std::vector<sKept> uses_;
    std::vector<sExtent> runs_; // of all uses
};

} // namespace tessaro
