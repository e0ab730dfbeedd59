#include "gui/controls/buttons/gen_button_child.h"

namespace tessaro {

cGenButtonChild::cGenButtonChild()
{
    SetWantsFocus(true);
    SetConsumesEnterKey(true);
    SetRedrawsOnResize(true);
}

cGenButtonChild::eState cGenButtonChild::GetState() const
{
    if (isToggled_)
        return eState::Pressed;
    if (!IsEnabledInTree())
        return eState::Disabled;
    if (click_.IsHeld())
        return eState::Pressed;
    return isHovered_ ? eState::Hovered : HasFocus() ? eState::Focused : eState::Normal;
}

void cGenButtonChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                    platform::sModifiers /*held*/)
{
    if (isToggled_ && isDown)
        return;
    const bool isClick = click_.Follow(*this, at, button, isDown);
    Invalidate();
    if (isClick && !isToggled_)
        PostAction();
}

bool cGenButtonChild::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    if (key != platform::kKeyEnter && key != platform::kKeySpace)
        return false;
    if (!isToggled_)
        PostAction();
    return true;
}

int QueryElementTextLength(const cChildElement &element, const cFont *font)
{
    constexpr int kPictureRoom = 38;
    const _guardchar<char16_t> text = element.GetText();
    return font && !text.empty() ? font->Measure(text).width + kPictureRoom : 0;
}

} // namespace tessaro
