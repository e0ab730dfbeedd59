#include "gui/controls/selectable_element.h"

#include "gui/draw/theme.h"

namespace tessaro {

cSelectableElement::cSelectableElement(std::u16string_view text) : cStaticElement(text)
{
    const auto colours = [](int ofText, int ofBack, int ofFrame) {
        const cWYTheme &theme = GetUiTheme();
        return sColours{theme.GetColour(ofText), theme.GetColour(ofBack), theme.GetColour(ofFrame)};
    };
    looks_ = {colours(kText, kFill, kLabelFrame), colours(kText, kHoveredFill, kHoveredFrame),
              colours(kSelectedRowText, kSelectedFill, kSelectedFrame)};
    SetFocusOnClick(true);
    SetConsumesEnterKey(true);
    UpdateLook();
}

void cSelectableElement::SetLook(eLook which, const sColours &colours)
{
    looks_[which] = colours;
    UpdateLook();
}

void cSelectableElement::SetAllTextColours(uint32_t colour)
{
    for (sColours &look : looks_)
        look.text = colour;
    UpdateLook();
}

void cSelectableElement::SetActive(bool isActive)
{
    isActive_ = isActive;
    isSelected_ = isSelected_ && isActive;
    SetFocusOnClick(isActive);
    UpdateLook();
}

void cSelectableElement::UpdateLook()
{
    ApplyColours(looks_[isSelected_ ? Selected : isHovered_ && isActive_ ? Hovered : Normal]);
    if (hoverPicture_ || selectedPicture_)
        Invalidate();
}

cPictureRef cSelectableElement::GetPicture() const
{
    if (isSelected_ && selectedPicture_)
        return selectedPicture_;
    return isHovered_ && isActive_ && hoverPicture_ ? hoverPicture_ : cStaticElement::GetPicture();
}

void cSelectableElement::Select(bool notify)
{
    if (!isActive_)
        return;
    if (notify && !isSelected_)
        PostAction(std::make_shared<cSelectableSelectAction>(platform::sModifiers{}));
    isSelected_ = true;
    UpdateLook();
    if (notify)
        FocusSelfOrParent();
}

void cSelectableElement::OnMouseEnter()
{
    isHovered_ = true;
    UpdateLook();
}

void cSelectableElement::OnMouseLeave()
{
    isHovered_ = false;
    UpdateLook();
}

void cSelectableElement::OnDoubleClick(sPoint /*at*/)
{
    if (isActive_)
        PostActionKind(kActivated);
}

bool cSelectableElement::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    return isActive_ && (key == platform::kKeyEnter || key == platform::kKeySpace) &&
           PostActionKind(kActivated);
}

void cSelectableElement::OnFocusChanged(eFocusReason reason, platform::sModifiers held)
{
    if (!isActive_)
        return;
    isSelected_ = true;
    UpdateLook();
    if (reason != eFocusReason::Program)
        PostAction(std::make_shared<cSelectableSelectAction>(held));
}

void cSelectableElement::OnFocusLost()
{
    isSelected_ = false;
    UpdateLook();
}

} // namespace tessaro
