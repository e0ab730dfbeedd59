// What the disk itself says of where a volume may begin, for an MFT that has lost its own description, its
// boot sectors and the indexes of its folders.

#pragma once

#include "scan/workers/ntfs/found/found_record.h"
#include "storage/part_record.h"

#include <optional>
#include <vector>

namespace tessaro::ntfs_scan {

// The sectors of the range at which its partitions begin, and its own first one if it is a partition itself.
std::vector<uint64_t> FindPartitionStarts(const sPartRecord &source);

// Whether the file's data ends where its record says, in a volume of this start and cluster size. Drivers
// fill the rest of a file's last sector with zeros; that data stops at this very byte by chance is rare. It
// errs towards no, for files that end in a zero. Nothing when the file cannot tell: it fills its last sector,
// or is resident or compressed.
std::optional<bool> EndsInPlace(const sPartRecord &source, const sFoundPart &data, uint64_t start,
                                uint32_t clusterSize);

} // namespace tessaro::ntfs_scan
