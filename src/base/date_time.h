// Dates and times. The time of a file travels as Unix seconds in 32 bits, from 1970 to 2106; 0 and kNoTime
// mean that it is unknown, and stay so in every conversion. What falls outside these years is unknown too.

#pragma once

#include "base/text/text.h"
#include "platform/machine.h"

#include <compare>
#include <cstdint>

namespace tessaro {

constexpr uint32_t kNoTime = 0xFFFFFFFF;

// What a calendar and a clock show; of which zone, its user knows.
struct cDateTime {
    uint16_t year = 0;
    uint8_t month = 0;
    uint8_t day = 0;
    uint8_t hour = 0;
    uint8_t minute = 0;
    uint8_t second = 0;

    auto operator<=>(const cDateTime &) const = default;
};

cDateTime GetLocalDateTimeNow();

// The fields may come from a damaged disk: months beyond December are the next January, month 0 is January,
// and day 0 is the day before the first.
uint32_t DateTimeToUnixTime(const cDateTime &dateTime);
cDateTime UnixTimeToDateTime(uint32_t unixTime);

// Windows counts 100 nanoseconds since 1601.
uint32_t FileTimeToUnixTime(uint64_t fileTime);
cDateTime FileTimeToDateTime(uint64_t fileTime);
// Of a time that is known: 0 is the beginning of 1970 here.
uint64_t FileTimeFromSeconds(uint32_t unixSeconds);

// For file systems that count seconds in more than 32 bits.
uint32_t UnixTimeFromSeconds(int64_t seconds);

// By the rules of the moment in question, daylight saving included.
uint32_t UnixTimeUtcToLocal(uint32_t utc);
uint32_t UnixTimeLocalToUtc(uint32_t local);

// FAT and its family store what the clock on the wall showed. Windows reads that with the offset in force
// now, whatever the season of the file; to do the same, a stored time goes through here and then through
// UnixTimeLocalToUtc.
uint32_t UnixTimeUtcToLocalFileBased(uint32_t stored, int64_t now = platform::UnixTimeNow());

// "29.02.2004 23:59:00"
_guardchar<char16_t> FormatDateTimeText(const cDateTime &dateTime);
// The same, or "-" when the time is unknown. Shows what it is given: local time goes in as local time.
_guardchar<char16_t> FormatUnixTimeText(uint32_t unixTime);

} // namespace tessaro
