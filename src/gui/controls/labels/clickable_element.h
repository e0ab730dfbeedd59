// A label that does something when it is clicked, or when Space is pressed while it has the focus: what links
// have in common with all that can be checked.

#pragma once

#include "gui/controls/click.h"
#include "gui/controls/labels/static_element.h"

namespace tessaro {

class cClickableElement : public cStaticElement {
public:
    explicit cClickableElement(std::u16string_view text = {});

protected:
    virtual void OnClick() = 0;
    // Of six pictures of the theme: unchecked and checked, then both focused, then both disabled.
    cPictureRef GetMark(int firstPicture, bool isChecked) const;

    void OnPaint(cCanvas &canvas) override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }

private:
    cClick click_;
};

} // namespace tessaro
