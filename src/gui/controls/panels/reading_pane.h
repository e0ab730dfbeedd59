// A scrollable element that is only read. It has the focus itself, so that the keys scroll it: by a click,
// and by Tab as long as there is more than shows.

#pragma once

#include "gui/controls/focus_outline.h"
#include "gui/controls/panels/scrollable_element.h"

namespace tessaro {

class cReadingPane : public cScrollableElement {
protected:
    cReadingPane() { SetConsumesArrowKeys(true); }

    bool FocusNextTabStop(bool isForward) override
    {
        SetFocusable(GetVScrollWidth() > 0);
        return cScrollableElement::FocusNextTabStop(isForward);
    }
    bool ShowsFocus() const { return HasFocus() && GetVScrollWidth() > 0; }
    void OnPaint(cCanvas &canvas) override
    {
        cScrollableElement::OnPaint(canvas);
        if (ShowsFocus())
            DrawFocusOutline(canvas, GetClientRect());
    }
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }
};

} // namespace tessaro
