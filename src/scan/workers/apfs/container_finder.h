// Which containers the notes of a scan speak of, and which volumes belong to each.
//
// A physical object carries its own block number, so each one tells where its container begins. The stronger
// signs are tried first: a checkpoint whose object map is where it says, the object map that a volume names,
// two nodes of object maps that agree.

#pragma once

#include "scan/workers/apfs/notes.h"

#include <deque>

namespace tessaro::apfs_scan {

// In the order in which they were found. A container stays where it is.
class cContainers {
public:
    // Its level becomes at least as good as the one given.
    sContainerRec &FindOrAddContainer(uint64_t start, uint32_t blockSize, eLevel level);
    sContainerRec *Find(uint64_t start, uint32_t blockSize);

    auto begin() { return list_.begin(); }
    auto end() { return list_.end(); }

private:
    std::deque<sContainerRec> list_;
    std::map<std::pair<uint64_t, uint32_t>, size_t> byPlace_;
};

// Adds to those that are known.
void FindContainers(const sNotes &notes, const sSource &source, cContainers &containers);

// Gives each leaf of a file tree to the container in which it lies; where one is a file of another, as that
// of a disk image is, to the inner one.
void ShareOutLeaves(const sNotes &notes, const sSource &source, cContainers &containers,
                    std::map<const sContainerRec *, sOwnLeaves> &leaves);

} // namespace tessaro::apfs_scan
