/*
 * Reads as many bytes as the device gives and, under the Mark policy, steps over bad sectors by
 * filling them with the marker. The policy is settled first: a named one is taken as it is, while
 * AsSet means Short on a thread with a living cEndAtBadSectors and otherwise the policy set for
 * the whole process.
 */
#include "fs/core/tolerant_read.h"

#include <algorithm>
#include <atomic>
#include <cstring>

namespace tessaro {
namespace {

std::atomic<eBadSectors> policyAsSet = eBadSectors::Short;
// A count and not a flag, so that guards can be nested; each has to end on the thread that made
// it.
thread_local int t_endsAtBadSectors = 0;

// Reads as far as it goes. A single request of a device is at most 4 GiB long.
size_t ReadPlainly(cBaseIO &io, uint64_t offset, std::span<uint8_t> buffer)
{
    // Keeps each length within the 32 bits that ReadBytes takes.
    constexpr size_t kMost = size_t{1} << 30;
    size_t done = 0;
    while (done < buffer.size()) {
        const auto length = static_cast<uint32_t>(std::min(buffer.size() - done, kMost));
        const uint32_t came = io.ReadBytes(buffer.data() + done, offset + done, length);
        done += came;
        if (came < length)
            break;
    }
    return done;
}

} // namespace

void SetBadSectorReadPolicy(eBadSectors policy) { policyAsSet = policy; }

cEndAtBadSectors::cEndAtBadSectors() { ++t_endsAtBadSectors; }

cEndAtBadSectors::~cEndAtBadSectors() { --t_endsAtBadSectors; }

size_t ReadBytesTolerant(cBaseIO &io, uint64_t offset, std::span<uint8_t> buffer, eBadSectors policy)
{
    if (policy == eBadSectors::AsSet)
        policy = t_endsAtBadSectors > 0 ? eBadSectors::Short : policyAsSet.load();

    size_t done = ReadPlainly(io, offset, buffer);
    const auto deviceSize = static_cast<uint64_t>(io.GetByteSize());
    // A short read at the device's end is no bad sector, and a device that is gone would only
    // yield markers, so both end the loop.
    while (policy == eBadSectors::Mark && done < buffer.size() && offset + done < deviceSize &&
           !io.IsGone()) {
        // One sector alone, because a device may fail a whole request for it.
        const uint64_t at = offset + done;
        // Goes no further than the sector's end, so that the next piece begins on a boundary: with
        // sectors of 512 bytes, position 1000 gives 24 bytes.
        const size_t piece = std::min<size_t>(buffer.size() - done, kBlockSize - at % kBlockSize);
        const std::span<uint8_t> sector = buffer.subspan(done, piece);
        if (ReadPlainly(io, at, sector) < piece)
            std::fill(sector.begin(), sector.end(), kBadSectorMarker);
        done += piece;
        done += ReadPlainly(io, offset + done, buffer.subspan(done));
    }
    return done;
}

} // namespace tessaro
