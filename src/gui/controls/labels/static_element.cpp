#include "gui/controls/labels/static_element.h"

#include "gui/controls/number_text.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kTextWasSet = -1; // an action of a label to itself

constexpr int kMargin = 3;
constexpr int kPictureGap = 5; // between the picture and the text

uint32_t Greyed(uint32_t colour)
{
    constexpr uint32_t kGrey = 196;
    const auto half = [colour](int shift) { return ((colour >> shift & 0xFF) + kGrey) / 2 << shift; };
    return half(0) | half(8) | half(16);
}

} // namespace

cStaticElement::cStaticElement(std::u16string_view text)
    : text_(text), font_(CreateNormalFont()), textColour_(GetUiTheme().GetColour(kText)),
      frameColour_(GetUiTheme().GetColour(kLabelFrame))
{
    SetFocusOnClick(false);
    SetRedrawsOnResize(true);
}

// --- The text

void cStaticElement::SetText(std::u16string_view text)
{
    {
        const std::lock_guard lock(mutex_);
        if (text_ == text)
            return;
        text_ = text;
    }
    Invalidate();
}

_guardchar<char16_t> cStaticElement::GetText() const
{
    const std::lock_guard lock(mutex_);
    return text_;
}

void cStaticElement::SetTextSafe(std::u16string_view text)
{
    const std::lock_guard lock(mutex_);
    if (text_ == text)
        return;
    text_ = text;
    isRepaintPosted_ = isRepaintPosted_ || PostDirectAction(std::make_shared<cChildAction>(kTextWasSet));
}

bool cStaticElement::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || action.kind != kTextWasSet)
        return cChildElement::HandleAction(origin, action);
    {
        const std::lock_guard lock(mutex_);
        isRepaintPosted_ = false;
    }
    Invalidate();
    return true;
}

void cStaticElement::SetNumberText(int64_t value, bool isHex, char16_t separator)
{
    SetText(NumberText(value, isHex, separator));
}

// --- The looks

void cStaticElement::SetFont(const cFont *font) { Change(font_, font ? font : CreateNormalFont()); }

void cStaticElement::SetColours(uint32_t text, uint32_t back, uint32_t frame)
{
    SetTextColourValue(text);
    SetBackColour(back);
    SetFrameColour(frame);
}

sSize cStaticElement::GetPreferredSize() const
{
    sSize size{padding_ + 2 * kMargin, 0};
    if (const cPictureRef picture = GetPicture())
        size = {size.width + picture->GetWidth() + kPictureGap, picture->GetHeight() + 4};
    if (const _guardchar<char16_t> text = GetText(); !text.empty()) {
        const sSize written = font_->Measure(text);
        size.width += written.width;
        size.height = std::max(size.height, written.height + (mode_ == eMode::Wrapped ? 6 : 2));
    }
    return size;
}

void cStaticElement::OnPaint(cCanvas &canvas) { PaintLabel(canvas); }

sRect cStaticElement::PaintLabel(cCanvas &canvas) const
{
    if (!IsTransparent())
        canvas.DrawRect({0, 0, GetWidth(), GetHeight()}, GetBackColour(), frameColour_);

    const cPictureRef picture = GetPicture();
    const int pictureRoom = picture ? picture->GetWidth() + kPictureGap : 0;
    const sRect text =
        PaintText(canvas, {kMargin + pictureRoom + padding_, 1, GetWidth() - kMargin, GetHeight() - 1});
    if (picture) { // before the text, wherever that stands
        const int y = (GetHeight() - picture->GetHeight() + 1) / 2;
        canvas.DrawPictureBlended({text.left - padding_ - pictureRoom, y}, *picture);
    }
    return text;
}

sRect cStaticElement::PaintText(cCanvas &canvas, const sRect &box) const
{
    const _guardchar<char16_t> text = GetText();
    const uint32_t colour = IsEnabledInTree() ? textColour_ : Greyed(textColour_);
    canvas.SelectFont(font_);
    canvas.SetTextColours(colour);
    if (mode_ == eMode::Wrapped) {
        const sRect lines{box.left, box.top + 2, box.right, box.bottom - 2};
        const int height = canvas.DrawWrappedText(lines, text, align_).height;
        return {box.left, lines.top, box.right, lines.top + height};
    }
    const sSize size = font_->Measure(text);
    if (mode_ == eMode::Clipped && size.width > box.Width()) {
        if (std::optional<cCanvas> inside = canvas.CreateSubCanvas(box)) {
            inside->SelectFont(font_);
            inside->SetTextColours(colour);
            inside->DrawText({0, (box.Height() - size.height) / 2}, text);
        }
        return box;
    }
    return canvas.DrawTextInBox(box, text, align_);
}

} // namespace tessaro
