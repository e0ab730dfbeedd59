// Which allocation units of a volume are in use.

#pragma once

#include "base/bit_map.h"
#include "fs/core/reading/extent_map.h"

#include <cstdint>
#include <optional>
#include <span>

namespace tessaro {

class cVFS;

// The answer of a file system: a bit for each allocation unit, set where it is used, and where unit 0 lies.
struct sFreeSpaceHolder {
    cBitMap used;
    uint64_t firstSector = 0; // of unit 0, from the volume's first sector
    uint64_t sectorsPerUnit = 1;

    // Every unit in which a part of the runs lies.
    void MarkUsed(std::span<const sExtent> runs);
};

// For a mounted volume, with no unit in use. It ends with the volume's units, or after so many sectors: a
// damaged count is not worth memory for more.
std::optional<sFreeSpaceHolder> MakeFreeSpace(const cVFS &volume, uint64_t sectorCount);

struct sFreeSpaceOptions {
    uint32_t metadataCopy = 0; // which copy of the allocation metadata, where the volume keeps several
    bool isTolerant = false;   // go on where that metadata cannot be read
    bool unreadableIsUsed = false;
    bool unwrittenIsFree = false; // what is reserved for metadata but was never written: old data is there
};

} // namespace tessaro
