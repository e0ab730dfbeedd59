// Where ReiserFS volumes begin, and which leaves are theirs.
//
// An internal node names its leaves by their blocks and tells their keys. So a leaf with the keys of one of
// them says where block 0 lies, and the node's other leaves confirm it. The journal holds earlier forms of
// nodes and leaves, often in the same order as on the volume; those must not found a volume of their own.

#pragma once

#include "scan/workers/common/volume_list_worker.h"
#include "scan/workers/reiser/found_nodes.h"

#include <deque>
#include <functional>
#include <vector>

namespace tessaro::reiser_scan {

using sVolumeHypRec = cVolumeListWorker::sVolumeRec;

struct sAttachedLeaf {
    int64_t sector;
    const sLeafRec *leaf;
    bool isReferred; // a node names it, so it was part of the tree and is no earlier form of a leaf
};

// Finds a volume in the list, or adds it.
using cGetOrAddHyp = std::function<sVolumeHypRec &(int64_t start, uint32_t blockSize, uint8_t rating)>;

// Adds the volumes to the list, and answers the leaves of each one in it, the referred ones first. Nothing
// when the progress target asked to stop.
std::optional<std::vector<std::vector<sAttachedLeaf>>> FindVolumes(const cFoundNodes &found,
                                                                   const std::deque<sVolumeHypRec> &volumes,
                                                                   const cGetOrAddHyp &getOrAddHyp,
                                                                   cProgressNotifyTarget &progress);

} // namespace tessaro::reiser_scan
