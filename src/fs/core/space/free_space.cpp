/*
 * Builds the map of used units in two steps: MakeFreeSpace sizes it with no unit in use, then
 * MarkUsed turns runs of bytes into units and sets them.
 */
#include "fs/core/space/free_space.h"

#include "base/rounding.h"
#include "fs/core/vfs.h"
#include "io/base_io.h"

#include <algorithm>

namespace tessaro {

void sFreeSpaceHolder::MarkUsed(std::span<const sExtent> runs)
{
    const uint64_t origin = firstSector * kBlockSize;
    const uint64_t unitSize = sectorsPerUnit * kBlockSize;
    for (const sExtent &run : runs) {
        const auto start = static_cast<uint64_t>(run.volumeOffset);
        if (run.IsSparse() || start + run.length <= origin)
            continue;
        const uint64_t first = (std::max(start, origin) - origin) / unitSize;
        // Rounding up takes in a unit that the run only begins. With an origin of 1024 and units
        // of 4096 bytes, 5000 bytes from 5000 on give first 0 and end 3.
        const uint64_t end = DivideUp(start + run.length - origin, unitSize);
        used.SetRange(first, end - first, true);
    }
}

std::optional<sFreeSpaceHolder> MakeFreeSpace(const cVFS &volume, uint64_t sectorCount)
{
    sFreeSpaceHolder space{{}, volume.GetDataStartSector(), volume.GetBlockSize() / kBlockSize};
    // A unit smaller than a sector gives 0 here and has to be caught before the division.
    if (space.sectorsPerUnit == 0 ||
        !space.used.Create(std::min(volume.GetBlockCount(), sectorCount / space.sectorsPerUnit), false))
        return std::nullopt;
    return space;
}

} // namespace tessaro
