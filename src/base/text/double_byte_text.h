// The encodings of East Asia: one or two bytes a character, three in places.

#pragma once

#include "base/text/text.h"

namespace tessaro {

// Serves MultiByteToWideText for the code pages 932, 936, 949, 950, 50221, 50227, 51932, 51936 and 51949.
_guardchar<char16_t> DoubleByteToWideText(std::string_view bytes, int codePage);

} // namespace tessaro
