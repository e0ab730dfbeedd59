/*
 * Checks conversions between calendar dates, 32-bit Unix seconds, Windows file times and local
 * time. Dates outside the 32-bit range become 0, which the local conversions then pass through as
 * unknown. The zone tests set a time zone for a scope and compare winter with summer.
 */
#include "base/date_time.h"

#include "support/time_zone.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

uint32_t At(int year, int month, int day, int hour = 0, int minute = 0, int second = 0)
{
    return DateTimeToUnixTime({static_cast<uint16_t>(year), static_cast<uint8_t>(month),
                               static_cast<uint8_t>(day), static_cast<uint8_t>(hour),
                               static_cast<uint8_t>(minute), static_cast<uint8_t>(second)});
}

TEST(DateTime, CountsTheSecondsOfADate)
{
    EXPECT_EQ(At(2004, 2, 29), 1078012800u);
    EXPECT_EQ(At(2100, 3, 1), 4107542400u);
    EXPECT_EQ(At(2106, 2, 7, 6, 28, 14), 0xFFFFFFFEu);
    EXPECT_EQ(At(1969, 12, 31), 0u);
    EXPECT_EQ(At(2107, 1, 1), 0u) << "FAT can say so, 32 bits cannot";
}

TEST(DateTime, MakesTheBestOfADamagedDate)
{
    EXPECT_EQ(At(2010, 13, 1), At(2011, 1, 1));
    EXPECT_EQ(At(2010, 15, 1), At(2011, 1, 1));
    EXPECT_EQ(At(2010, 0, 5), At(2010, 1, 5));
    // Day 0 is the day before the first, here the last of February; a month above 12 becomes
    // January of the next year, whatever its number.
    EXPECT_EQ(At(2010, 3, 0), At(2010, 2, 28));
    EXPECT_EQ(At(1970, 0, 0), 0u);
}

TEST(DateTime, GivesBackTheDateOfEverySecond)
{
    // Steps are 7 seconds short of a week, so the time of day shifts with each one. The 64-bit
    // counter can pass the end without wrapping.
    for (uint64_t time = 0; time <= 0xFFFFFFFE; time += 86399 * 7)
        ASSERT_EQ(DateTimeToUnixTime(UnixTimeToDateTime(static_cast<uint32_t>(time))), time);
    EXPECT_EQ(UnixTimeToDateTime(0xFFFFFFFF), (cDateTime{2106, 2, 7, 6, 28, 15}));
}

TEST(DateTime, ReadsWindowsFileTimes)
{
    // File times count units of 100 ns from 1601, and the long constant is the start of 1970. The
    // 9999999 units are just short of another second and are dropped.
    EXPECT_EQ(FileTimeToUnixTime(116444736000000000 + 15 * 10000000ull + 9999999), 15u);
    EXPECT_EQ(FileTimeToUnixTime(0), 0u);
    EXPECT_EQ(FileTimeToUnixTime(UINT64_MAX), 0u);
    EXPECT_EQ(FileTimeToDateTime(0), (cDateTime{1601, 1, 1}));
    EXPECT_EQ(FileTimeToDateTime(INT64_MAX), (cDateTime{30828, 9, 14, 2, 48, 5}));
    EXPECT_EQ(FileTimeToDateTime(UINT64_MAX), cDateTime());
    EXPECT_EQ(FileTimeFromSeconds(15), 116444736000000000 + 15 * 10000000ull);
}

TEST(DateTime, ShowsTheTimeOfTheZoneAndItsSeason)
{
    const uint32_t winter = 1425374430; // 2015-03-03 09:20:30 UTC
    const uint32_t summer = At(2015, 7, 1, 12);
    const struct {
        const char *zone;
        int winterHours;
        int summerHours;
    } cases[] = {{"UTC0", 0, 0}, {kBerlin, 1, 2}, {kNewYork, -5, -4}};
    for (const auto &[zone, winterHours, summerHours] : cases) {
        const cInTimeZone here(zone);
        // A negative offset is added modulo 2^32, which comes out as the intended subtraction.
        EXPECT_EQ(UnixTimeUtcToLocal(winter), winter + 3600 * winterHours) << zone;
        EXPECT_EQ(UnixTimeUtcToLocal(summer), summer + 3600 * summerHours) << zone;
        EXPECT_EQ(UnixTimeLocalToUtc(UnixTimeUtcToLocal(summer)), summer) << zone;
    }
    const cInTimeZone kolkata(kKolkata);
    EXPECT_EQ(FormatUnixTimeText(UnixTimeUtcToLocal(winter)), u"03.03.2015 14:50:30");
}

TEST(DateTime, ReadsTheClockOfAFatVolumeWithTheOffsetOfNow)
{
    const cInTimeZone berlin(kBerlin);
    const uint32_t summer = At(2015, 7, 1, 12);
    const uint32_t winter = At(2015, 12, 1, 12);
    // The round trip takes off the offset of the second argument, not that of the time itself.
    // Here UnixTimeLocalToUtc subtracts 2 hours for July, so the file-based step must have added
    // 1: two for summer less one for winter.
    EXPECT_EQ(UnixTimeLocalToUtc(UnixTimeUtcToLocalFileBased(summer, winter)), summer - 3600);
    EXPECT_EQ(UnixTimeLocalToUtc(UnixTimeUtcToLocalFileBased(summer, summer)), summer - 7200);
    EXPECT_EQ(UnixTimeLocalToUtc(UnixTimeUtcToLocalFileBased(winter, summer)), winter - 7200);
}

TEST(DateTime, KeepsAnUnknownTimeUnknown)
{
    const cInTimeZone newYork(kNewYork);
    for (const uint32_t unknown : {0u, kNoTime}) {
        EXPECT_EQ(UnixTimeUtcToLocal(unknown), unknown);
        EXPECT_EQ(UnixTimeLocalToUtc(unknown), unknown);
        EXPECT_EQ(UnixTimeUtcToLocalFileBased(unknown), unknown);
        EXPECT_EQ(FormatUnixTimeText(unknown), u"-");
    }
    // Five hours less would be negative; wrapped to 32 bits it would turn into a date in 2106.
    EXPECT_EQ(UnixTimeUtcToLocal(3600), 0u) << "still 1969 there, which is not 2106";
    EXPECT_EQ(UnixTimeLocalToUtc(0xFFFFFFF0), 0u);
    // Formatting applies no zone: New York is set, yet the text shows midnight.
    EXPECT_EQ(FormatUnixTimeText(86400), u"02.01.1970 00:00:00");
}

} // namespace
} // namespace tessaro
