// The last resort of a program that is to end. A thread that hangs in the read of a dying disk can neither be
// stopped nor joined, and would keep the process for hours.

#pragma once

#include <thread>

namespace tessaro {

// Ends the process, without any destructor, unless it is destroyed itself within some seconds: more than a
// job takes that can still hear the request to stop.
class cExitDeadline {
public:
    static constexpr int kExitCode = 3;

    cExitDeadline();

private:
    std::jthread watch_;
};

} // namespace tessaro
