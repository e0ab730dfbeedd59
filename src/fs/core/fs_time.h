// The times of files, in seconds since 1970 in UTC, as disks keep them. Where base/date_time.h answers 0 for
// a time that it cannot tell, a file's time is kNoTime.

#pragma once

#include "base/date_time.h"

#include <cstdint>

namespace tessaro {

inline uint32_t TimeFromUnix(int64_t seconds)
{
    const uint32_t time = UnixTimeFromSeconds(seconds);
    return time == 0 ? kNoTime : time;
}

// Windows: tenths of a microsecond since 1601.
inline uint32_t TimeFromWindows(uint64_t fileTime) { return TimeFromUnix(FileTimeToUnixTime(fileTime)); }

// HFS and HFS+: seconds since 1904.
inline uint32_t TimeFromHfs(uint32_t seconds) { return TimeFromUnix(int64_t{seconds} - 2'082'844'800); }

} // namespace tessaro
