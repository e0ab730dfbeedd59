// Makes a text flash: red at once, and back to its colour within a sixth of a second. One element flashes at
// a time. It posts cErrFadeActions, and its parent gives it their colour.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class cErrFadeAction : public cChildAction {
public:
    static constexpr int kKind = -2;

    explicit cErrFadeAction(uint32_t now) : cChildAction(kKind), colour(now) {}

    const uint32_t colour;
};

// Ends the flash of another element, and begins this one's anew. False when there is no thread for it.
bool StartErrorFade(cChildElement &element, uint32_t finalColour);
// To its final colour at once; has to be called before the element goes. False when it does not flash.
bool StopErrorFade(const cChildElement &element);

} // namespace tessaro
