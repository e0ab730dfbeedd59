// Locks on bytes of an open file. They keep out only those who ask for a lock too, be it another process or
// another cFile of this one, and last until the file is closed.

#pragma once

#include "platform/files.h"

namespace tessaro::platform {

// The file must be open for writing. The error is resource_unavailable_try_again when another has any of the
// bytes.
std::error_code TryLockRange(const cFile &file, uint64_t offset, uint64_t length);

} // namespace tessaro::platform
