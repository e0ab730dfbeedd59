#include "base/date_time.h"

#include "base/text/format.h"

#include <algorithm>
#include <chrono>

namespace tessaro {
namespace {

constexpr int64_t kFileTimesPerSecond = 10'000'000;
constexpr int64_t kSecondsFrom1601To1970 = 11'644'473'600;

bool IsUnknown(uint32_t unixTime) { return unixTime == 0 || unixTime == kNoTime; }

cDateTime DateTimeOf(int64_t seconds)
{
    const std::chrono::sys_seconds moment{std::chrono::seconds(seconds)};
    const auto midnight = std::chrono::floor<std::chrono::days>(moment);
    const std::chrono::year_month_day date = midnight;
    const std::chrono::hh_mm_ss clock(moment - midnight);
    return {static_cast<uint16_t>(static_cast<int>(date.year())),
            static_cast<uint8_t>(static_cast<unsigned>(date.month())),
            static_cast<uint8_t>(static_cast<unsigned>(date.day())),
            static_cast<uint8_t>(clock.hours().count()),
            static_cast<uint8_t>(clock.minutes().count()),
            static_cast<uint8_t>(clock.seconds().count())};
}

int64_t SecondsOfFileTime(uint64_t fileTime)
{
    return static_cast<int64_t>(fileTime / kFileTimesPerSecond) - kSecondsFrom1601To1970;
}

} // namespace

cDateTime GetLocalDateTimeNow()
{
    const int64_t now = platform::UnixTimeNow();
    return DateTimeOf(now + platform::UtcOffsetAt(now));
}

uint32_t DateTimeToUnixTime(const cDateTime &dateTime)
{
    using namespace std::chrono;
    const months sinceJanuary{std::clamp<int>(dateTime.month, 1, 13) - 1};
    const sys_days firstOfMonth = (year(dateTime.year) / January + sinceJanuary) / 1;
    const sys_seconds moment = firstOfMonth + days(dateTime.day - 1) + hours(dateTime.hour) +
                               minutes(dateTime.minute) + seconds(dateTime.second);
    return UnixTimeFromSeconds(moment.time_since_epoch().count());
}

cDateTime UnixTimeToDateTime(uint32_t unixTime) { return DateTimeOf(unixTime); }

uint32_t FileTimeToUnixTime(uint64_t fileTime) { return UnixTimeFromSeconds(SecondsOfFileTime(fileTime)); }

cDateTime FileTimeToDateTime(uint64_t fileTime)
{
    return fileTime >> 63 != 0 ? cDateTime() : DateTimeOf(SecondsOfFileTime(fileTime));
}

uint64_t FileTimeFromSeconds(uint32_t unixSeconds)
{
    return static_cast<uint64_t>((unixSeconds + kSecondsFrom1601To1970) * kFileTimesPerSecond);
}

uint32_t UnixTimeFromSeconds(int64_t seconds)
{
    return seconds >= 0 && seconds < kNoTime ? static_cast<uint32_t>(seconds) : 0;
}

uint32_t UnixTimeUtcToLocal(uint32_t utc)
{
    return IsUnknown(utc) ? utc : UnixTimeFromSeconds(utc + int64_t{platform::UtcOffsetAt(utc)});
}

uint32_t UnixTimeLocalToUtc(uint32_t local)
{
    return IsUnknown(local) ? local : UnixTimeFromSeconds(platform::LocalToUtc(local));
}

uint32_t UnixTimeUtcToLocalFileBased(uint32_t stored, int64_t now)
{
    if (IsUnknown(stored))
        return stored;
    return UnixTimeFromSeconds(stored + int64_t{platform::UtcOffsetAt(stored)} - platform::UtcOffsetAt(now));
}

_guardchar<char16_t> FormatDateTimeText(const cDateTime &dateTime)
{
    return FormatWideText(u"%02d.%02d.%04d %02d:%02d:%02d", dateTime.day, dateTime.month, dateTime.year,
                          dateTime.hour, dateTime.minute, dateTime.second);
}

_guardchar<char16_t> FormatUnixTimeText(uint32_t unixTime)
{
    return IsUnknown(unixTime) ? u"-" : FormatDateTimeText(UnixTimeToDateTime(unixTime));
}

} // namespace tessaro
