#include "gui/controls/selectable_element.h"

#include "gui/draw/theme.h"

namespace tessaro {

cSelectableElement::cSelectableElement(std::u16string_view text) : cStaticElement(text)
{
    const auto colours = [](int ofText, int ofBack, int ofFrame) {
        const cWYTheme &theme = GetUiTheme();
        return sLook{theme.GetColour(ofText), theme.GetColour(ofBack), theme.GetColour(ofFrame)};
    };
    looks_ = {colours(kText, kFill, kLabelFrame), colours(kText, kHoveredFill, kHoveredFrame),
              colours(kSelectedRowText, kSelectedFill, kSelectedFrame)};
    SetFocusOnClick(true);
    UpdateLook();
}

void cSelectableElement::SetLook(eLook which, const sLook &look)
{
    looks_[size_t(which)] = look;
    UpdateLook();
}

void cSelectableElement::UpdateLook()
{
    const sLook &look = GetLook(isSelected_ ? eLook::Selected : isHovered_ ? eLook::Hovered : eLook::Normal);
    SetColours(look.text, look.back, look.frame);
}

void cSelectableElement::Select(bool notify)
{
    if (notify && !isSelected_)
        PostAction(std::make_shared<cSelectAction>(platform::sModifiers{}));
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

void cSelectableElement::OnDoubleClick(sPoint /*at*/) { PostAction(kActivated); }

void cSelectableElement::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    if (key == platform::kKeyEnter || key == platform::kKeySpace)
        PostAction(kActivated);
}

void cSelectableElement::OnFocusChanged(eFocusReason reason, platform::sModifiers held)
{
    isSelected_ = true;
    UpdateLook();
    if (reason != eFocusReason::Program)
        PostAction(std::make_shared<cSelectAction>(held));
}

void cSelectableElement::OnFocusLost()
{
    isSelected_ = false;
    UpdateLook();
}

} // namespace tessaro
