// Names of folders whose records are lost, from the indexes in which they are listed.

#pragma once

#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/volume.h"

#include <cstdint>
#include <vector>

namespace tessaro::ntfs_scan {

class cFolderNames {
public:
    // Takes the folders over and puts them into an order of its own.
    explicit cFolderNames(std::vector<sFoundFolder> &folders);

    // What is known of the folder of the volume that the reference means; null when that is nothing.
    const sFoundFolder *Find(uint64_t reference, const sVolumeCandidate &volume) const;

private:
    const std::vector<sFoundFolder> &folders_;
};

} // namespace tessaro::ntfs_scan
