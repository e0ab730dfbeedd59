#include "fs/ntfs/sector_ends.h"

#include "base/byte_view.h"

#include <algorithm>

namespace tessaro {

bool RestoreSectorEnds(std::span<uint8_t> record)
{
    constexpr size_t kSectorSize = 512;
    const cByteView bytes = record;
    const size_t array = bytes.U16(4);
    const size_t sectors = std::min<size_t>(bytes.U16(6), record.size() / kSectorSize);
    if (!bytes.Has(array, 2 * (1 + sectors)))
        return false;
    for (size_t i = 0; i < sectors; ++i)
        std::copy_n(record.begin() + static_cast<ptrdiff_t>(array + 2 * (i + 1)), 2,
                    record.begin() + static_cast<ptrdiff_t>((i + 1) * kSectorSize - 2));
    return true;
}

} // namespace tessaro
