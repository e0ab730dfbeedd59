// The colours and size texts that the parts of the explorer have in common.

#pragma once

#include "base/text/format.h"
#include "gui/core/child_element.h"

namespace tessaro {

namespace palette { // 0x00BBGGRR

constexpr uint32_t kName = 0x654724;
constexpr uint32_t kLostName = 0x45577E;
constexpr uint32_t kSelectedRow = 0xF1EBE5;
constexpr uint32_t kHoveredRow = 0xF8F8F8;

} // namespace palette

// In KB, MB or GB, rounded down. The element is the explorer or lies in it.
inline _guardchar<char16_t> FormatExplorerSize(const cChildElement &element, uint64_t bytes)
{
    if (bytes < 1 << 20)
        return FormatWideText(element.LangText(9), bytes >> 10);
    if (bytes < 1 << 30)
        return FormatWideText(element.LangText(10), bytes >> 20);
    constexpr uint64_t kTenth = (1 << 30) / 10;
    return FormatWideText(element.LangText(11), static_cast<double>(bytes / kTenth) / 10);
}

} // namespace tessaro
