// What all push buttons do. Posts kPressed when it is clicked, or when Enter or Space is pressed while it has
// the focus; the looks are up to each button.

#pragma once

#include "gui/controls/click.h"

namespace tessaro {

class cGenButtonChild : public cChildElement {
public:
    // Keeps it down, where it takes no clicks: among several buttons the one whose page is shown.
    void SetToggle(bool isOn) { Change(isToggled_, isOn); }
    bool IsToggled() const { return isToggled_; }

protected:
    enum class eState { Normal, Focused, Hovered, Pressed, Disabled };
    static constexpr size_t kStates = 5;

    cGenButtonChild();

    virtual eState GetState() const;

    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseEnter() override { Change(isHovered_, true); }
    void OnMouseLeave() override { Change(isHovered_, false); }
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }

private:
    cClick click_;
    bool isHovered_ = false;
    bool isToggled_ = false;
};

// The width of a button that has its text beside a round picture; 0 without a text or a font.
int QueryElementTextLength(const cChildElement &element, const cFont *font);

} // namespace tessaro
