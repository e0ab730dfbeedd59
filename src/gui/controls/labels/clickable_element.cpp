#include "gui/controls/labels/clickable_element.h"

#include "gui/controls/focus_outline.h"

namespace tessaro {
namespace {

constexpr int kFocusFrame = kButtonLightFrame + 5; // as dark as that of a button under the mouse

} // namespace

cClickableElement::cClickableElement(std::u16string_view text) : cStaticElement(text)
{
    SetWantsFocus(true);
    SetFocusOnClick(true);
}

cPictureRef cClickableElement::GetMark(int firstPicture, bool isChecked) const
{
    const int state = !IsEnabledInTree() ? 2 : HasFocus() ? 1 : 0;
    return GetUiTheme().GetPicture(firstPicture + 2 * state + (isChecked ? 1 : 0));
}

// With a thin frame while it has the focus: around the text, or around all of it where there is none.
void cClickableElement::OnPaint(cCanvas &canvas)
{
    const sRect text = PaintLabel(canvas);
    if (!HasFocus())
        return;
    const sRect frame = text.IsEmpty() ? sRect::At({}, GetSize())
                                       : sRect{text.left - 2, text.top - 1, text.right + 2, text.bottom + 1};
    DrawOutline(canvas, frame, GetUiTheme().GetColour(kFocusFrame), 1);
}

void cClickableElement::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                      platform::sModifiers /*held*/)
{
    if (click_.Follow(*this, at, button, isDown))
        OnClick();
}

bool cClickableElement::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    if (key != platform::kKeySpace)
        return false;
    OnClick();
    return true;
}

} // namespace tessaro
