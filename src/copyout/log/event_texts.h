// What the log writes about an event.

#pragma once

#include "base/events.h"

#include <functional>

namespace tessaro {

// The texts of the section "qrnl::log" by their numbers, in the language of the person; nothing for a number
// that has none. Any thread asks.
using cLogTexts = std::function<std::u16string_view(int number)>;

// Empty for an event that the log says nothing about.
_guardchar<char16_t> FormatEvent(const sEvent &event, const cLogTexts &texts);

} // namespace tessaro
