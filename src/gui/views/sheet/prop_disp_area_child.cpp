#include "gui/views/sheet/prop_disp_area_child.h"

#include "gui/draw/fonts.h"
#include "gui/draw/text_layout.h"
#include "gui/draw/theme.h"

namespace tessaro {
namespace {

constexpr int kMargin = 5;
constexpr int kScrollBarRoom = 15; // always left free, so that lines stay as they are when the bar comes
constexpr int kFocusedFrame = kEditFrame + 2;

// Answers its height.
int DrawParagraph(cCanvas &canvas, const cFont &font, std::u16string_view text, int top, int width,
                  eAlign align)
{
    const sWrappedText wrapped = WrapText(font, text, width, align);
    canvas.SelectFont(&font);
    for (const auto &[at, piece] : wrapped.pieces)
        canvas.DrawText({kMargin + at.x, top + at.y}, piece);
    return wrapped.size.height;
}

} // namespace

cPropDispAreaChild::cPropDispAreaChild()
    : frame_(GetUiTheme().GetColour(kPropertyAreaFrame)), textColour_(GetUiTheme().GetColour(kText))
{
    SetBackColour(GetUiTheme().GetColour(kPropertyAreaFill));
    SetBorderWidth(1);
    SetLineSteps(0, CreateNormalFont()->Height());
}

void cPropDispAreaChild::SetTexts(std::u16string_view title, std::u16string_view body)
{
    Change(title_, _guardchar<char16_t>(title));
    SetText(body);
}

void cPropDispAreaChild::SetColours(uint32_t frame, uint32_t back, uint32_t text)
{
    Change(frame_, frame);
    SetBackColour(back);
    Change(textColour_, text);
}

void cPropDispAreaChild::SetFonts(const cFont *title, const cFont *body)
{
    Change(titleFont_, title);
    Change(bodyFont_, body);
}

void cPropDispAreaChild::OnPaint(cCanvas &canvas)
{
    cScrollableElement::OnPaint(canvas);
    if (IsTransparent())
        return;
    canvas.ExcludeClipRect({1, 1, GetWidth() - 1, GetHeight() - 1});
    canvas.Fill({0, 0, GetWidth(), GetHeight()},
                ShowsFocus() ? GetUiTheme().GetColour(kFocusedFrame) : frame_);
}

void cPropDispAreaChild::DrawContent(cCanvas &canvas)
{
    const int width = GetWidth() - 2 * kMargin - kScrollBarRoom;
    int y = kMargin;
    canvas.SetTextColours(textColour_);
    if (!title_.empty())
        y += gap_ + DrawParagraph(canvas, titleFont_ ? *titleFont_ : *CreateBoldFont(), title_, y, width,
                                  eAlign::Left);
    if (const _guardchar<char16_t> body = GetText(); !body.empty())
        y += DrawParagraph(canvas, bodyFont_ ? *bodyFont_ : *CreateNormalFont(), body, y, width,
                           eAlign::Justified);
    if (y + kMargin != GetContentHeight())
        PostAction(std::make_shared<cPropDispResizeAction>(y + kMargin));
}

} // namespace tessaro
