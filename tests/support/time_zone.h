// Lets a test live in a time zone, written as TZ takes it: with its rules, so that no zone files are needed.

#pragma once

#include "platform/machine.h"

#include <cstdlib>
#include <string>

namespace tessaro {

constexpr const char *kBerlin = "CET-1CEST,M3.5.0,M10.5.0/3";
constexpr const char *kNewYork = "EST5EDT,M3.2.0,M11.1.0";
constexpr const char *kKolkata = "IST-5:30";

class cInTimeZone {
public:
    explicit cInTimeZone(const char *zone) : previous_(platform::Environment("TZ"))
    {
        setenv("TZ", zone, 1);
        platform::ReadTimeZone();
    }
    cInTimeZone(const cInTimeZone &) = delete;
    cInTimeZone &operator=(const cInTimeZone &) = delete;
    ~cInTimeZone()
    {
        previous_ ? setenv("TZ", previous_->c_str(), 1) : unsetenv("TZ");
        platform::ReadTimeZone();
    }

private:
    const std::optional<std::string> previous_;
};

} // namespace tessaro
