/*
 * Paints the wizard's buttons: pictures in a ring, with or without a caption, and two kinds made
 * of text alone. Each OnPaint lets its base class paint first and then draws on top, with colours
 * that follow the state of the button. Captions are measured with the font that draws them, and
 * the preferred widths repeat the distances used in painting, so the two have to change together.
 */
#include "gui/look/wizard_buttons.h"

#include "gui/controls/focus_outline.h"

#include <algorithm>
#include <cmath>

namespace tessaro {

using palette::Mixed;
using platform::eCursor;

// --- Round ones

bool cCircButton::SetPicture(eRoundPicture picture, uint32_t foreground, uint32_t background, double size)
{
    if (!cWYCircButton::SetPicture(GetRoundButtonPicture(picture), foreground, background, size))
        return false;
    // Remembered only once the base has taken the picture, so that after a failure the caption
    // keeps its colour.
    foreground_ = foreground;
    return true;
}

// Before it has a picture, that of the ring.
sSize cCircButton::GetStateSize() const
{
    if (GetPictureSize() != sSize{})
        return GetPictureSize();
    // The ring's width alone decides, so the result is a square.
    const auto side = int(std::lround(GetArtwork(eArt::Ring)->GetWidth() * kUsualButtonScale));
    return {side, side};
}

void cSimpleCircButton::OnPaint(cCanvas &canvas)
{
    cCircButton::OnPaint(canvas);
    canvas.DrawPicture({}, GetStatePicture());
}

cBottomCircButton::cBottomCircButton(std::u16string_view caption, const cFont *font) : font_(font)
{
    SetText(caption);
}

void cBottomCircButton::OnPaint(cCanvas &canvas)
{
    cCircButton::OnPaint(canvas);
    const cPicture &picture = GetStatePicture();
    // Too small for the picture and the 5 units before it: then the caption is left out as well.
    if (picture.IsEmpty() || GetHeight() < picture.GetHeight() || GetWidth() < picture.GetWidth() + 5)
        return;
    canvas.DrawPicture({5, (GetHeight() - picture.GetHeight()) / 2}, picture);
    canvas.SelectFont(font_);
    // A disabled caption takes 75 parts of 255 from the background, which makes it fainter.
    canvas.SetTextColours(IsEnabledInTree() ? GetForeground() : Mixed(GetForeground(), GetBackColour(), 75));
    canvas.DrawTextInBox({picture.GetWidth() + 15, 0, GetWidth(), GetHeight()}, GetText());
}

void cBottomCircButton::OnMouseMove(sPoint /*at*/)
{
    SetCursorShape(IsToggled() || !IsEnabledInTree() ? eCursor::Arrow : eCursor::Hand);
}

// Matches OnPaint, where the caption begins 15 units after the picture's width: 5 before the
// picture and 10 behind it. A picture of 24 and a caption of 60 give 104, so the text runs from 39
// to 99 and 5 units stay free. Without a caption it is 5 on either side of the picture.
int CircButtonPreferredWidth(const cBottomCircButton &button)
{
    const _guardchar<char16_t> caption = button.GetText();
    return button.PictureWidth() +
           (caption.empty() ? 10 : button.GetCaptionFont().Measure(caption).width + 20);
}

// --- Those of text

cNVWTextButton::cNVWTextButton(std::u16string_view caption, const cFont *font) : font_(font)
{
    SetText(caption);
}

int cNVWTextButton::GetPreferredWidth() const
{
    return GetText().empty() ? 0 : font_->Measure(GetText()).width + 2 * kMargin;
}

sRect cNVWTextButton::PaintCaption(cCanvas &canvas, int top, uint32_t colour) const
{
    canvas.SelectFont(font_);
    canvas.SetTextColours(colour);
    // A caption that does not fit with its margins is aligned left, so that its beginning stays
    // readable.
    return canvas.DrawTextInBox({kMargin, top, GetWidth() - kMargin, GetHeight()}, GetText(),
                                GetPreferredWidth() > GetWidth() ? eAlign::Left : eAlign::Centre);
}

cNVWSelButton::cNVWSelButton(std::u16string_view caption) : cNVWTextButton(caption, SetWizardLabelFont(false))
{
    SetBackColour(palette::kBody);
}

void cNVWSelButton::OnPaint(cCanvas &canvas)
{
    cNVWTextButton::OnPaint(canvas);
    if (GetWidth() < 2 * kMargin || GetHeight() < 24)
        return;
    const eState state = GetState();
    const bool isLit = state != eState::Normal && state != eState::Disabled;
    canvas.DrawLine({0, 3}, {GetWidth(), 3}, palette::kSeparator);
    // Painted before the stripe and the outline, because both take their left and right from where
    // the caption landed. Toggled goes before lit in the choice of colour.
    const sRect caption = PaintCaption(canvas, 4,
                                       IsToggled() ? palette::kSelectionMark
                                       : isLit     ? 0x817369
                                                   : 0x5A514A);
    if (IsToggled())
        canvas.Fill({caption.left, 0, caption.right, 3}, palette::kSelectionMark);
    if (HasFocus())
        DrawFocusOutline(canvas, {caption.left - 5, 6, caption.right + 5, GetHeight()});
}

void cNVWSelButton::OnMouseMove(sPoint /*at*/)
{
    SetCursorShape(IsToggled() ? eCursor::Arrow : eCursor::Hand);
}

cNVWBtButton::cNVWBtButton(std::u16string_view caption) : cNVWTextButton(caption, GetWizardButtonFont())
{
    SetBackColour(palette::kAccent);
}

void cNVWBtButton::OnPaint(cCanvas &canvas)
{
    using palette::kAccent;
    using palette::kLight;
    struct sColours {
        uint32_t face;
        uint32_t text;
        uint32_t frame;
    };
    // Lies between the accent and white: the lowest byte, 0x31, becomes 49 * 95 / 255 + 160 = 178.
    constexpr uint32_t kGreyed = Mixed(kAccent, kLight, 160);
    // Indexed by the number of the state, so the rows have to keep the order of eState.
    constexpr sColours kOfState[kStates] = {
        {kAccent, kLight, kLight},                      // normal
        {Mixed(kAccent, kLight, 20), kLight, kLight},   // focused
        {Mixed(kAccent, kLight, 50), kLight, kLight},   // hovered
        {kLight, kAccent, kLight},                      // pressed
        {Mixed(kAccent, kLight, 20), kGreyed, kGreyed}, // disabled
    };

    cNVWTextButton::OnPaint(canvas);
    const int width = GetWidth();
    const int height = GetHeight();
    if (width < 2 * kMargin || height < 20)
        return;
    const sColours &colours = kOfState[size_t(GetState())];
    // Focus shows either way: a button without a frame gets one, and a framed one gets the inner
    // rectangle further down.
    const bool hasFrame = isFramed_ || HasFocus();
    const int edge = hasFrame ? 1 : 0;
    canvas.Fill({edge, edge, width - edge, height - edge}, colours.face);
    if (hasFrame) { // two units wide, without its corners
        for (const int x : {1, width - 1})
            canvas.DrawLine({x, 1}, {x, height - 1}, colours.frame, 2);
        for (const int y : {1, height - 1})
            canvas.DrawLine({1, y}, {width - 1, y}, colours.frame, 2);
    }
    if (isFramed_ && HasFocus())
        canvas.DrawRect({5, 5, width - 5, height - 5}, colours.face, colours.text);
    PaintCaption(canvas, 0, colours.text);
}

} // namespace tessaro
