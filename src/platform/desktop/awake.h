#pragma once

namespace tessaro::platform {

// A descriptor that keeps the machine awake until it is closed; -1 when there is nobody to ask.
int HoldAwake();

} // namespace tessaro::platform
