// Deleted files from the journal. The driver empties a deleted inode and wipes its name, so the older copies
// of inode tables and folders that the journal still holds are all that is left of such a file.
//
// The copies of inodes are taken from the newest to the oldest. One that shows a file which is not known yet
// becomes a deleted object, a version: under the inode's own number where that is free, else under
// number + n x 2^32. Each version then takes the name that a folder gave its inode at that time.

#pragma once

#include "scan/workers/ext/found_structures.h"
#include "scan/workers/ext/inode_converter.h"

namespace tessaro::ext_scan {

// Puts the journal's file where its inode is lost: the superblock repeats its block map. Nothing is put when
// something else has taken the blocks.
void RestoreJournalFile(cInodeConverter &converter, const sExtSuperblock &superblock);

struct sVersion {
    uint64_t id = 0;    // in the store
    int64_t time = 0;   // the last transaction in which it was there
    cExtentMap nodes{}; // extent nodes and indirect blocks, as runs of the range
};

// The inodes on the disk have been converted, and these, their folders, read. The extent leaves in the
// journal are recorded.
std::vector<sVersion> RecoverFromJournal(cInodeConverter &converter, uint32_t journalInode,
                                         const sIGrpInfo &geometry,
                                         std::span<const cInodeConverter::sFolder> folders,
                                         cFoundStructures &found, cProgressNotifyTarget &progress);

} // namespace tessaro::ext_scan
