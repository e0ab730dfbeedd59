// Leaves that no readable version of a volume leads to any more. Their index nodes and superblocks are used
// again long before they are, so most deleted files are found here.

#pragma once

#include "scan/workers/apfs/record_reader.h"

namespace tessaro::apfs_scan {

struct sOrphan {
    uint64_t block;
    uint64_t id;
    uint64_t xid;
};

// Parses the leaves of one volume, the newest first. Records that a leaf lacks are sought in the other
// leaves, and then in the volume's newest tree, where there is one. False when the progress target said so.
bool ParseOrphanLeaves(std::vector<sOrphan> orphans, const apfs::sBlockSource &blocks,
                       const apfs::cLeafIndex &newest, cRecordReader &reader,
                       cProgressNotifyTarget &progress);

} // namespace tessaro::apfs_scan
