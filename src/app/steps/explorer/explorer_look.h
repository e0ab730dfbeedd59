// The colours and size texts that the parts of the explorer have in common.

#pragma once

#include "app/steps/common/step_look.h"

namespace tessaro {

namespace palette { // 0x00BBGGRR

constexpr uint32_t kName = 0x654724;
constexpr uint32_t kLostName = 0x45577E;
constexpr uint32_t kSelectedRow = 0xF1EBE5;
constexpr uint32_t kHoveredRow = 0xF8F8F8;

} // namespace palette

inline _guardchar<char16_t> FormatExplorerSize(uint64_t bytes)
{
    return FormatCopySize(bytes, "nvw::explorer", 9);
}

} // namespace tessaro
