// A small window with an edit field and a button, to change a value where it stands. Enter or the button
// accept; Escape, a click elsewhere and going to another window leave the value as it was.

#pragma once

#include "gui/controls/buttons/button_child.h"
#include "gui/controls/fields/edit_child.h"

namespace tessaro {

class cPopupEditMaster : public cChildElement {
public:
    // At a point of the screen, with a field so wide. Whether the person accepted.
    static bool Show(cChildElement &form, sPoint at, int width, _guardchar<char16_t> &text, uint32_t back);
    // The same with a field as wide as the maximum. False at once for a value outside the bounds. What the
    // person types is not held to them, and is -1 when it is no number: the caller checks it.
    static bool EditNumber(cChildElement &form, sPoint at, int64_t &value, int64_t minimum, int64_t maximum,
                           uint32_t back);

    // The text is borrowed.
    cPopupEditMaster(int width, _guardchar<char16_t> &text, uint32_t back);

    bool KeyDown(int key, platform::sModifiers held) override;

protected:
    // Hands the text over. False lets the person go on.
    virtual bool Accept();

    void OnPaint(cCanvas &canvas) override;
    void OnHostFocus() override { StartMouseCapture(true); }
    void OnHostKillFocus() override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    _guardchar<char16_t> &text_;
    cEditChild &edit_;
    cButtonChild &button_;
};

} // namespace tessaro
