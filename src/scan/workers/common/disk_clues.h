// What the disk itself says of where a volume may begin, for one that has lost its own description.

#pragma once

#include "storage/part_record.h"

#include <vector>

namespace tessaro {

// The sectors of the range at which its partitions begin, and its own first one if it is a partition itself.
std::vector<uint64_t> FindPartitionStarts(const sPartRecord &source);

// Drivers fill the rest of a file's last sector with zeros; that data stops at this very byte by chance is
// rare. A file that fills its last sector, or nearly, cannot tell.
bool CanTellItsEnd(uint64_t size);

// Whether the data of a file that can tell ends in this sector of the range. It errs towards no, for files
// that end in a zero.
bool EndsInSector(const sPartRecord &source, uint64_t size, uint64_t sector);

} // namespace tessaro
