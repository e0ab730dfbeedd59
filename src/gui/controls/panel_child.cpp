#include "gui/controls/panel_child.h"

#include "gui/draw/theme.h"

namespace tessaro {

cPanelChild::cPanelChild(std::u16string_view text)
{
    SetText(text);
    SetBackColour(GetUiTheme().GetColour(kFormFill));
    SetRedrawsOnResize(true);
}

void cPanelChild::OnPaint(cCanvas &canvas)
{
    const sRect whole{0, 0, GetWidth(), GetHeight()};
    if (!IsTransparent())
        canvas.DrawRect(whole, GetBackColour(), frameColour_.value_or(GetBackColour()));
    canvas.SetTextColours(GetUiTheme().GetColour(kText));
    canvas.DrawTextInBox(whole, GetText(), eAlign::Centre);
}

} // namespace tessaro
