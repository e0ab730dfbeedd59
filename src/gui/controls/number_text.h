// Numbers as controls show them.

#pragma once

#include "base/text/text.h"

#include <cstdint>

namespace tessaro {

// 1234567 or, in hexadecimal, 0x12D687. A separator stands between groups of three digits: 1,234,567.
_guardchar<char16_t> NumberText(int64_t value, bool isHex = false, char16_t separator = 0);

} // namespace tessaro
