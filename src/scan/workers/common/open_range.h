// A worker's own way to the disk, for what it reads besides the sectors that the scan hands it.

#pragma once

#include "storage/part_record.h"

#include <memory>

namespace tessaro {

// Block 0 is the first one of the range. The view goes on to the end of the device, because a lost volume may
// reach beyond the range. Null when the device cannot be opened once more.
std::unique_ptr<cBaseIO> OpenRange(const sPartRecord &range);
// The same with a cache, for who reads a little here and there, and comes back to it. Without one each sector
// would be a seek of the disk.
std::unique_ptr<cBaseIO> OpenCachedRange(const sPartRecord &range);

} // namespace tessaro
