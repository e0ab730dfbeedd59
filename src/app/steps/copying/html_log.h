// The list of the last step as a page that a browser shows.

#pragma once

#include "base/text/text.h"

#include <cstdint>

namespace tessaro {

class cSimpleListViewElement;

// Names from a disk stay text in it, whatever they hold. The time is local.
_guardchar<char16_t> FormatHtmlLog(const cSimpleListViewElement &lines, std::u16string_view productName,
                                   uint32_t time);

} // namespace tessaro
