// How the system provides memory.

#pragma once

#include <cstddef>

namespace tessaro::platform {

constexpr size_t kLargePageSize = 2 << 20;

// Asks for large pages in a block that begins with one and was not written to yet. The system may refuse.
void AskForLargePages(void *block, size_t size);

} // namespace tessaro::platform
