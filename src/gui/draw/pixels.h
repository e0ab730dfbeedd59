// What all drawing is made of.

#pragma once

#include "platform/surface.h"
#include "platform/surface/blend.h"

namespace tessaro {

using platform::cRegion;
using platform::cSurface;
using platform::sFontRequest;
using platform::sPoint;
using platform::sRect;
using platform::sSize;

// Colours are 0x00BBGGRR, the pixels of pictures 0xAARRGGBB. This leads from one to the other.
using platform::WithRedAndBlueSwapped;

class cFont;

// To the left and the right of a line of text; the last one also stretches lines to the full width.
enum class eAlign { Left, Centre, Right, Justified };

} // namespace tessaro
