#pragma once

#include <memory>

namespace tessaro::platform {

// Keeps the machine awake as long as it lives; null when there is nobody to ask.
std::shared_ptr<void> HoldAwake();

} // namespace tessaro::platform
