// A label that is selected while it has the focus: an item of a list or a tree. Posts cSelectableSelectAction
// when the person chooses it, and kActivated when they want what stands behind it.

#pragma once

#include "gui/controls/labels/static_element.h"

#include <array>

namespace tessaro {

class cSelectableElement : public cStaticElement {
public:
    static constexpr int kSelected = 6; // cSelectableSelectAction
    static constexpr int kActivated = 7;

    struct sColours {
        uint32_t text;
        uint32_t back;
        uint32_t frame;
    };

    explicit cSelectableElement(std::u16string_view text = {});

    // These colours hold over those of the label.
    void SetNormalColours(const sColours &colours) { SetLook(Normal, colours); }
    void SetHoverColours(const sColours &colours) { SetLook(Hovered, colours); }
    void SetSelectedColours(const sColours &colours) { SetLook(Selected, colours); }
    const sColours &GetNormalColours() const { return looks_[Normal]; }
    void SetAllTextColours(uint32_t colour);
    // In place of the label's picture; null for none of their own.
    void SetHoverPicture(cPictureRef picture) { Change(hoverPicture_, std::move(picture)); }
    void SetSelectedPicture(cPictureRef picture) { Change(selectedPicture_, std::move(picture)); }
    // One that is not active is a label like any other.
    void SetActive(bool isActive);

    bool IsSelected() const { return isSelected_; }
    // Gives it the focus too, if wanted, and posts cSelectableSelectAction unless it was selected already.
    void Select(bool notify);

protected:
    void OnMouseEnter() override;
    void OnMouseLeave() override;
    void OnDoubleClick(sPoint at) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    void OnFocusLost() override;
    cPictureRef GetPicture() const override;

    virtual void ApplyColours(const sColours &colours)
    {
        SetColours(colours.text, colours.back, colours.frame);
    }
    void UpdateLook();

private:
    enum eLook { Normal, Hovered, Selected };
    void SetLook(eLook which, const sColours &colours);

    std::array<sColours, 3> looks_;
    cPictureRef hoverPicture_;
    cPictureRef selectedPicture_;
    bool isActive_ = true;
    bool isSelected_ = false;
    bool isHovered_ = false;
};

// The same without a frame.
class cSISelectableElement : public cSelectableElement {
public:
    explicit cSISelectableElement(std::u16string_view text = {}) : cSelectableElement(text) { UpdateLook(); }

private:
    void ApplyColours(const sColours &colours) override
    {
        SetColours(colours.text, colours.back, colours.back);
    }
};

class cSelectableSelectAction : public cChildAction {
public:
    explicit cSelectableSelectAction(platform::sModifiers modifiers)
        : cChildAction(cSelectableElement::kSelected), held(modifiers)
    {
    }

    const platform::sModifiers held;
};

} // namespace tessaro
