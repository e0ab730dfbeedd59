// The inside of a cChildProgram that works on hostile data.

#pragma once

#include <cstdint>
#include <span>

namespace tessaro::platform {

// For good: the process is not root, has 2 GiB of memory and a minute of processor time, leaves no core file,
// and ends with the thread that started it. It may use memory, though not for code, and the descriptors that
// it has; every other call of the system fails. False when any of that cannot be had.
bool ConfineSelf();

// All of the bytes; false when the other side has gone.
bool SendToParent(std::span<const uint8_t> bytes);
bool ReceiveFromParent(std::span<uint8_t> bytes);

} // namespace tessaro::platform
