// Reading the bitmaps and tables in which a volume notes its used units.

#pragma once

#include "fs/core/space/free_space.h"
#include "io/base_io.h"

namespace tessaro {

// A piece of the allocation metadata. What cannot be read becomes what the options say; false when they say
// that it must be read.
bool ReadAllocation(cBaseIO &volume, uint64_t offset, std::span<uint8_t> bytes,
                    const sFreeSpaceOptions &options);

} // namespace tessaro
