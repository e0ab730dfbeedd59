// Rounding up to whole units.

#pragma once

#include <cstdint>

namespace tessaro {

// How many units hold that many things.
constexpr uint64_t DivideUp(uint64_t number, uint64_t unit) { return number / unit + (number % unit != 0); }
// The next multiple of the unit.
constexpr uint64_t RoundUp(uint64_t number, uint64_t unit) { return DivideUp(number, unit) * unit; }

} // namespace tessaro
