/*
 * Reads allocation metadata whole or, in tolerant mode, fills unreadable sectors with all ones or
 * all zeros as the options choose. The volume overload wraps its reads in a function and shares
 * the loop.
 */
#include "fs/core/reading/allocation_read.h"

#include "fs/core/reading/tolerant_read.h"

#include <algorithm>

namespace tessaro {

bool ReadAllocation(cBaseIO &volume, uint64_t offset, std::span<uint8_t> bytes,
                    const sFreeSpaceOptions &options)
{
    const auto readAt = [&volume](uint64_t at, std::span<uint8_t> buffer) {
        return ReadBytesTolerant(volume, at, buffer);
    };
    return ReadAllocation(readAt, offset, bytes, options);
}

bool ReadAllocation(const cReadAt &readAt, uint64_t offset, std::span<uint8_t> bytes,
                    const sFreeSpaceOptions &options)
{
    const cEndAtBadSectors unmarked; // the marker would pass for used units
    while (true) {
        const size_t came = readAt(offset, bytes);
        if (came == bytes.size())
            return true;
        if (!options.isTolerant)
            return false;
        offset += came;
        // Gives up the rest of one sector, then asks for everything behind it again. With 512-byte
        // sectors, a stop at 700 loses 324 bytes. When nothing remains, the empty read matches its
        // size and ends the loop.
        const std::span<uint8_t> lost =
            bytes.subspan(came, std::min<size_t>(bytes.size() - came, kBlockSize - offset % kBlockSize));
        std::ranges::fill(lost, options.unreadableIsUsed ? uint8_t{0xFF} : uint8_t{0});
        offset += lost.size();
        bytes = bytes.subspan(came + lost.size());
    }
}

} // namespace tessaro
