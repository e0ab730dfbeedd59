#include "gui/controls/labels/link_element.h"

#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

namespace tessaro {

cLinkElement::cLinkElement(std::u16string_view text) : cClickableElement(text)
{
    SetFont(CreateLinkFont());
    SetTextColourValue(GetUiTheme().GetColour(kLinkText));
    SetConsumesEnterKey(true);
    SetCursorShape(platform::eCursor::Hand);
}

bool cLinkElement::OnKeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyEnter)
        return cClickableElement::OnKeyDown(key, held);
    OnClick();
    return true;
}

} // namespace tessaro
