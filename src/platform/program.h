// The running program itself.

#pragma once

#include <cstdint>

namespace tessaro::platform {

// Where it was loaded. An address less this is one that its symbols explain.
uint64_t ProgramBase();

} // namespace tessaro::platform
