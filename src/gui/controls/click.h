// A click with the left button: pressed on an element and let go there. The element has the mouse meanwhile,
// so letting go anywhere else means that the person thought better of it.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class cClick {
public:
    // For OnMouseButton. True for the release that makes it a click.
    bool Follow(cChildElement &element, sPoint at, platform::eMouseButton button, bool isDown)
    {
        if (button != platform::eMouseButton::Left || isDown == isHeld_)
            return false;
        isHeld_ = isDown;
        if (isDown) {
            element.StartMouseCapture();
            return false;
        }
        element.ReleaseMouseCapture();
        return sRect::At({}, element.GetSize()).Contains(at);
    }
    bool IsHeld() const { return isHeld_; }

private:
    bool isHeld_ = false;
};

} // namespace tessaro
