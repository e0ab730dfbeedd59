#pragma once

#include <future>

namespace tessaro::platform {

// Keeps the computer from falling asleep as long as it lives, for work that goes on when the person has left.
// Whoever makes it waits for nobody, and a machine where nobody can be asked does without.
class cAwake {
public:
    cAwake();

private:
    std::promise<void> isOver_; // its end is what the locks wait for
};

} // namespace tessaro::platform
