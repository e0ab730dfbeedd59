#include "fs/fat/dos_time.h"

#include "fs/core/fs_time.h"

namespace tessaro {
namespace {

// Seconds since 1970 as if the clock showed UTC.
uint32_t WallTime(const sDosTime &stamp)
{
    const int month = stamp.date >> 5 & 15;
    if (month < 1 || month > 12)
        return kNoTime;
    return DateTimeToUnixTime(
        {.year = static_cast<uint16_t>(1980 + (stamp.date >> 9)),
         .month = static_cast<uint8_t>(month),
         .day = static_cast<uint8_t>(stamp.date & 31),
         .hour = static_cast<uint8_t>(stamp.time >> 11),
         .minute = static_cast<uint8_t>(stamp.time >> 5 & 63),
         .second = static_cast<uint8_t>(2 * (stamp.time & 31) + stamp.hundredths / 100)});
}

} // namespace

uint32_t TimeFromDos(const sDosTime &stamp)
{
    return TimeFromDos(stamp, platform::UtcOffsetAt(platform::UnixTimeNow()));
}

uint32_t TimeFromDos(const sDosTime &stamp, int32_t offsetSeconds)
{
    const uint32_t wallTime = WallTime(stamp);
    return wallTime == kNoTime ? kNoTime : TimeFromUnix(int64_t{wallTime} - offsetSeconds);
}

uint32_t TimeFromDosDay(uint16_t date)
{
    const uint32_t wallTime = WallTime({.date = date});
    return wallTime == kNoTime ? kNoTime : TimeFromUnix(platform::LocalToUtc(wallTime));
}

uint32_t DosFromTime(uint32_t time)
{
    const cDateTime wall = UnixTimeToDateTime(
        UnixTimeFromSeconds(int64_t{time} + platform::UtcOffsetAt(platform::UnixTimeNow())));
    if (time == kNoTime || wall.year < 1980)
        return 0;
    return (wall.year - 1980u) << 25 | uint32_t{wall.month} << 21 | uint32_t{wall.day} << 16 |
           uint32_t{wall.hour} << 11 | uint32_t{wall.minute} << 5 | wall.second / 2u;
}

} // namespace tessaro
