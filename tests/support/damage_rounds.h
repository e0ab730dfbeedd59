// How often the tests that damage an image do so.

#pragma once

#include <cstdlib>

namespace tessaro {

// As many as DAMAGE_ROUNDS says, where someone wants more than the usual.
inline int DamageRounds(int usual)
{
    const char *const wanted = std::getenv("DAMAGE_ROUNDS");
    return wanted != nullptr ? std::atoi(wanted) : usual;
}

} // namespace tessaro
