// Texts and pictures that several steps make in the same way.

#pragma once

#include "base/text/format.h"
#include "gui/draw/artwork.h"

namespace tessaro {

// In whole kilobytes or megabytes, or in tenths of gigabytes; never rounded up. The patterns of these three
// follow each other in the section.
_guardchar<char16_t> FormatCopySize(uint64_t bytes, std::string_view section, int firstText);

// Grey artwork in a colour (0x00BBGGRR): the lighter a pixel, the brighter the colour.
cPicture Tinted(eArt art, uint32_t colour);

} // namespace tessaro
