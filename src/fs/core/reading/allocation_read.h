// Reading the bitmaps and tables in which a volume notes its used units.

#pragma once

#include "fs/core/obj_handle_io_target.h"
#include "fs/core/space/free_space.h"

namespace tessaro {

// A piece of the allocation metadata. What cannot be read becomes what the options say; false when they say
// that it must be read.
bool ReadAllocation(cBaseIO &volume, uint64_t offset, std::span<uint8_t> bytes,
                    const sFreeSpaceOptions &options);
// The same for metadata that is a file of the volume.
bool ReadAllocation(const cReadAt &readAt, uint64_t offset, std::span<uint8_t> bytes,
                    const sFreeSpaceOptions &options);

} // namespace tessaro
