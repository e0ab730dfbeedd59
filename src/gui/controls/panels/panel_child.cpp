#include "gui/controls/panels/panel_child.h"

#include "gui/draw/fonts.h"
#include "gui/draw/text_layout.h"
#include "gui/draw/theme.h"

namespace tessaro {

cPanelChild::cPanelChild(std::u16string_view text)
{
    SetText(text);
    SetBackColour(GetUiTheme().GetColour(kFormFill));
    SetRedrawsOnResize(true);
}

void cPanelChild::SetColours(uint32_t fill, std::optional<uint32_t> border)
{
    SetBackColour(fill);
    SetBorderColour(border);
}

void cPanelChild::SetTextAlignment(eEdge across, eEdge down, sPoint offsets)
{
    Change(across_, across);
    Change(down_, down);
    Change(offsets_, offsets);
}

void cPanelChild::OnPaint(cCanvas &canvas)
{
    const sRect whole{0, 0, GetWidth(), GetHeight()};
    if (!IsTransparent())
        canvas.DrawRect(whole, GetBackColour(), borderColour_.value_or(GetBackColour()));
    canvas.SetTextColours(GetUiTheme().GetColour(kText));
    const _guardchar<char16_t> text = CutToWidth(*CreateNormalFont(), GetText(), GetWidth());
    const sSize size = canvas.MeasureText(text);
    const auto start = [](eEdge edge, int room, int offset) {
        return edge == eEdge::Near ? offset : edge == eEdge::Far ? room - offset : room / 2 + offset;
    };
    canvas.DrawText({start(across_, GetWidth() - size.width, offsets_.x),
                     start(down_, GetHeight() - size.height, offsets_.y)},
                    text);
}

} // namespace tessaro
