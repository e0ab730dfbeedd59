// Numbers as controls show them.

#pragma once

#include "base/text/text.h"

#include <cstdint>

namespace tessaro {

// 1234567 or, in hexadecimal, 0x12D687. A separator stands between groups of three digits: 1,234,567.
_guardchar<char16_t> NumberText(int64_t value, bool isHex = false, char16_t separator = 0);

// What a person typed: decimal, or hexadecimal after "0x". -1 when it is no number.
int64_t NumberOfText(std::u16string_view text);

} // namespace tessaro
