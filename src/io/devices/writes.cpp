#include "io/devices/writes.h"

#include "io/devices/physical_dev.h"

#include <algorithm>

namespace tessaro {

platform::sWriteCount CountWrites(const cBaseIO &device, int64_t first, int64_t count)
{
    platform::sWriteCount writes;
    const auto *disk = dynamic_cast<const cIOPhysicalDev *>(&device);
    if (const platform::cDrive *drive = disk ? disk->GetHandle() : nullptr)
        writes = platform::CountWrites(*drive, static_cast<uint64_t>(first) * kBlockSize,
                                       static_cast<uint64_t>(std::min(count, device.GetBlockCount())) *
                                           kBlockSize);
    for (const cBaseIO::sPart &part : device.GetPartsOf(first, count))
        if (part.device)
            writes += CountWrites(*part.device, part.first, part.count);
    return writes;
}

} // namespace tessaro
