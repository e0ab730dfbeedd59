// A label that is selected while it has the focus: an item of a list or a tree. Posts cSelectAction when the
// person chooses it, and kActivated when they want what stands behind it.

#pragma once

#include "gui/controls/static_element.h"

#include <array>

namespace tessaro {

class cSelectableElement : public cStaticElement {
public:
    static constexpr int kSelected = 6; // cSelectAction
    static constexpr int kActivated = 7;

    enum class eLook { Normal, Hovered, Selected };
    struct sLook {
        uint32_t text;
        uint32_t back;
        uint32_t frame;
    };

    explicit cSelectableElement(std::u16string_view text = {});

    // These colours hold over those of the label.
    void SetLook(eLook which, const sLook &look);
    const sLook &GetLook(eLook which) const { return looks_[size_t(which)]; }

    bool IsSelected() const { return isSelected_; }
    // Gives it the focus too, if wanted, and posts cSelectAction unless it was selected already.
    void Select(bool notify);

protected:
    void OnMouseEnter() override;
    void OnMouseLeave() override;
    void OnDoubleClick(sPoint at) override;
    void OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    void OnFocusLost() override;

private:
    void UpdateLook();

    std::array<sLook, 3> looks_;
    bool isSelected_ = false;
    bool isHovered_ = false;
};

class cSelectAction : public cChildAction {
public:
    explicit cSelectAction(platform::sModifiers modifiers)
        : cChildAction(cSelectableElement::kSelected), held(modifiers)
    {
    }

    const platform::sModifiers held;
};

} // namespace tessaro
