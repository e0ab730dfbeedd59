#include "fs/ntfs/sector_ends.h"

#include "base/zeros.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kSectorSize = 512;

// Empty when it does not lie inside the record.
cByteView FindArray(cByteView record)
{
    const size_t sectors = std::min<size_t>(record.U16(6), record.Size() / kSectorSize);
    const size_t size = 2 * (1 + sectors);
    return record.Has(record.U16(4), size) ? record.Sub(record.U16(4), size) : cByteView();
}

} // namespace

bool RestoreSectorEnds(std::span<uint8_t> record)
{
    const cByteView array = FindArray(record);
    for (size_t i = 1; i < array.Size() / 2; ++i)
        std::copy_n(array.begin() + 2 * i, 2, record.begin() + static_cast<ptrdiff_t>(i * kSectorSize - 2));
    return !array.IsEmpty();
}

size_t CountWholeBytes(cByteView record)
{
    const cByteView array = FindArray(record);
    for (size_t i = 1; i < array.Size() / 2; ++i) {
        const cByteView sector = record.Sub((i - 1) * kSectorSize, kSectorSize);
        const uint16_t end = sector.U16(kSectorSize - 2);
        const bool isFromMemory = end == array.U16(2 * i) && !IsZeroFilled(sector);
        if (end != array.U16(0) && !isFromMemory)
            return (i - 1) * kSectorSize;
    }
    return record.Size();
}

} // namespace tessaro
