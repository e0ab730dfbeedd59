// For what is asked for all the time but done only every so often: telling people of progress, or looking
// whether a disk is back.

#pragma once

#include "platform/machine.h"

#include <chrono>
#include <cstdint>

namespace tessaro {

// Whether so much time has passed since the last one, which is counted as platform::MonotonicMicroseconds
// does; then it becomes now. With 0 the time has always passed.
inline bool IsTimeAgain(uint64_t &last, std::chrono::milliseconds interval)
{
    const uint64_t now = platform::MonotonicMicroseconds();
    if (now - last < static_cast<uint64_t>(std::chrono::microseconds(interval).count()))
        return false;
    last = now;
    return true;
}

} // namespace tessaro
