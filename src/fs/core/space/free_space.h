// Which allocation units of a volume are in use.

#pragma once

#include "base/bit_map.h"
#include "fs/core/reading/extent_map.h"

#include <cstdint>
#include <span>

namespace tessaro {

// The answer of a file system: a bit for each allocation unit, set where it is used, and where unit 0 lies.
struct sFreeSpaceHolder {
    cBitMap used;
    uint64_t firstSector = 0; // of unit 0, from the volume's first sector
    uint64_t sectorsPerUnit = 1;

    // Every unit in which a part of the runs lies.
    void MarkUsed(std::span<const sExtent> runs);
};

struct sFreeSpaceOptions {
    uint32_t metadataCopy = 0; // which copy of the allocation metadata, where the volume keeps several
    bool isTolerant = false;   // go on where that metadata cannot be read
    bool unreadableIsUsed = false;
};

} // namespace tessaro
