// Which allocation units of a volume are in use.

#pragma once

#include "base/bit_map.h"

#include <cstdint>

namespace tessaro {

// The answer of a file system: a bit for each allocation unit, set where it is used, and where unit 0 lies.
struct sFreeSpaceHolder {
    cBitMap used;
    uint64_t firstSector = 0; // of unit 0, from the volume's first sector
    uint64_t sectorsPerUnit = 1;
};

struct sFreeSpaceOptions {
    uint32_t metadataCopy = 0; // which copy of the allocation metadata, where the volume keeps several
    bool isTolerant = false;   // go on where that metadata cannot be read
    bool unreadableIsUsed = false;
};

} // namespace tessaro
