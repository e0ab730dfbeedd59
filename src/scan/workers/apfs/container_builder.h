// Fills the result of a container: from its mounted reader, and from what the scan found.

#pragma once

#include "fs/apfs/vapfs.h"
#include "scan/workers/apfs/notes.h"

namespace tessaro::apfs_scan {

// Takes over the volumes, and the snapshots when asked to. Answers the blocks of their leaves and their data;
// nothing when the progress target asked to stop. The container has a result.
std::optional<sFreeSpaceHolder> ImportContainer(cVAPFS &mounted, bool readsSnapshots, const sSource &source,
                                                const sNotes &notes, sContainerRec &container,
                                                cProgressNotifyTarget &progress);

// Puts the newest version of each volume, then its snapshots, its older versions and the leaves that are left
// over, and links the tree. What was imported is not put again, and whatever joins it counts as deleted.
// False when the progress target asked to stop.
bool BuildContainer(const sSource &source, sNotes &notes, const sOwnLeaves &leaves, sContainerRec &container,
                    cProgressNotifyTarget &progress);

} // namespace tessaro::apfs_scan
