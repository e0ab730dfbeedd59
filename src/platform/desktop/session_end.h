// Hears that the session of the person ends: the system then sends a signal.

#pragma once

#include <array>
#include <csignal>

namespace tessaro::platform {

// One at a time, while the queue of posts is open: the signal wakes the loop through it.
class cSessionEnd {
public:
    cSessionEnd();
    cSessionEnd(const cSessionEnd &) = delete;
    cSessionEnd &operator=(const cSessionEnd &) = delete;
    ~cSessionEnd();

    // True once for each time.
    bool Take();

private:
    static constexpr std::array kSignals{SIGTERM, SIGHUP};
    std::array<struct sigaction, kSignals.size()> former_{};
};

} // namespace tessaro::platform
