// The journal holds copies of the nodes that were written last, among them those of files that were deleted
// since. Old transactions are overwritten in part, so it is searched for single records at every even byte.

#pragma once

#include "fs/hfsplus/records.h"

namespace tessaro::hfs_scan {

// The records live for the call.
struct sJournalFinds {
    std::function<void(const sCatalogRecord &)> onObject; // a folder, a file or a symbolic link
    std::function<void(const sAttributeRecord &)> onAttribute;
};

// Goes on behind what cannot be read. False when the progress target asked to stop.
bool ScanJournalForDeleted(cObjectHandle &journal, sKeyFormat catalogKeys, uint32_t blockSize,
                           const sJournalFinds &finds, cProgressNotifyTarget &progress);

} // namespace tessaro::hfs_scan
