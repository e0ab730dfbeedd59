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

void cLinkElement::OnKeyDown(int key, platform::sModifiers held)
{
    if (key == platform::kKeyEnter)
        OnClick();
    else
        cClickableElement::OnKeyDown(key, held);
}

} // namespace tessaro
