// Times as disks keep them, made into seconds since 1970 in UTC. What is no time that a person knows, before
// 1970 or after 2106, gives kNoTime.

#pragma once

#include "base/date_time.h"

#include <cstdint>

namespace tessaro {

constexpr uint32_t TimeFromUnix(int64_t seconds)
{
    return seconds > 0 && seconds < kNoTime ? static_cast<uint32_t>(seconds) : kNoTime;
}

// Windows: tenths of a microsecond since 1601.
constexpr uint32_t TimeFromWindows(uint64_t fileTime)
{
    return TimeFromUnix(static_cast<int64_t>(fileTime / 10'000'000) - 11'644'473'600);
}

// HFS and HFS+: seconds since 1904.
constexpr uint32_t TimeFromHfs(uint32_t seconds) { return TimeFromUnix(int64_t{seconds} - 2'082'844'800); }

} // namespace tessaro
