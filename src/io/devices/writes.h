#pragma once

#include "io/base_io.h"
#include "platform/write_count.h"

namespace tessaro {

// How much the system has written to a range of a device, on all the disks that it is read from. Images count
// nothing.
platform::sWriteCount CountWrites(const cBaseIO &device, int64_t first, int64_t count);

} // namespace tessaro
