// The machine and the person in front of it: clocks, local time, language, processors.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tessaro::platform {

// A clock that never goes back, counted from some moment before the program started.
uint64_t MonotonicMicroseconds();

// Seconds since 1970-01-01 00:00:00 UTC, now.
int64_t UnixTimeNow();

// What local time is ahead of UTC at a moment, by the rules of that moment, in seconds.
int32_t UtcOffsetAt(int64_t unixTimeUtc);

// The moment at which the clocks on the wall show `localTime` (seconds since 1970 as if they were UTC). Of
// two such moments it is the later one, in standard time; a time that the clocks skip is read with the offset
// before.
int64_t LocalToUtc(int64_t localTime);

// Reads the time zone anew, after TZ has changed. No other thread may ask for local time meanwhile.
void ReadTimeZone();

// The language of the person's locale, lower case, with its region when there is one: "ru", "zh_CN"; "" for
// none.
std::string Language();

// Processors that this process may run on; at least 1.
int ProcessorCount();

// Of the person, without a '/' at its end.
const std::string &HomeFolder();

// The value of an environment variable, nothing when it is not set or empty.
std::optional<std::string> Environment(const char *name);

// Opens a file, a folder or an address (http, https, mailto) with the person's own program for it. The text
// is one argument and never a command. False when it is neither an address nor the absolute path of something
// that exists, and when no program opens it. May take a second.
bool OpenForPerson(const std::string &pathOrAddress);

} // namespace tessaro::platform
