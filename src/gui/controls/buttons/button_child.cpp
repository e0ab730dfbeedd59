#include "gui/controls/buttons/button_child.h"

#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kMargin = 3;
constexpr int kPictureGap = 5; // between the picture and the caption
constexpr int kCaptionRoom = 5;

// What is there beside the caption, at rest and otherwise.
struct sStyle {
    struct sParts {
        bool hasFrame;
        bool hasFace;
    };
    sParts atRest;
    sParts otherwise;
};
constexpr sStyle kStyles[] = {
    {{true, true}, {true, true}},     // Raised
    {{false, true}, {false, true}},   // None
    {{true, true}, {true, true}},     // Even
    {{true, true}, {true, true}},     // Simple
    {{true, false}, {true, true}},    // Plain
    {{false, false}, {true, true}},   // Hidden
    {{false, false}, {false, false}}, // Picture
};

// For a button that is disabled and has no picture for that.
cPicture Faded(cPicture picture)
{
    for (uint32_t &pixel : picture.GetPixels())
        pixel = (pixel >> 24) * 2 / 5 << 24 | (pixel & 0xFFFFFF);
    return picture;
}

sRect Inside(const sRect &frame)
{
    return {frame.left + 1, frame.top + 1, frame.right - 1, frame.bottom - 1};
}

} // namespace

cButtonChild::cButtonChild(std::u16string_view caption) : font_(CreateNormalFont())
{
    SetText(caption);
    const cWYTheme &theme = GetUiTheme();
    const auto look = [&](int face, int frame, int text) {
        return sLook{theme.GetColour(text), theme.GetColour(kButtonLightFrame + frame),
                     theme.GetColour(kButtonLightFrame + frame + 1), theme.GetPicture(kButtonFace + face),
                     nullptr};
    };
    looks_ = {look(0, 0, kText), look(1, 2, kText), look(2, 4, kText), look(3, 4, kText),
              look(4, 6, kDisabledText)};
}

void cButtonChild::SetFont(const cFont *font) { Change(font_, font ? font : CreateNormalFont()); }

void cButtonChild::SetTextColours(uint32_t colour)
{
    for (const eState state : {eState::Normal, eState::Focused, eState::Hovered, eState::Pressed})
        SetStateTextColour(state, colour);
}

void cButtonChild::SetStateColourPair(eState state, uint32_t light, uint32_t dark)
{
    Change(Look(state).lightFrame, light);
    Change(Look(state).darkFrame, dark);
}

cPictureRef cButtonChild::GetPicture(eState state) const
{
    const cPictureRef &normal = Look(eState::Normal).picture;
    if (state == eState::Disabled && !Look(state).picture && normal)
        return std::make_shared<const cPicture>(Faded(*normal));
    const cPictureRef &hovered = Look(eState::Hovered).picture;
    const cPictureRef &own = Look(state).picture;
    return own ? own : state != eState::Normal && hovered ? hovered : normal;
}

int cButtonChild::GetPreferredWidth() const
{
    const cPictureRef picture = GetPicture(eState::Normal);
    const int pictureWidth = picture ? picture->GetWidth() + 2 * kMargin : 0;
    const int caption = font_->Measure(GetText()).width;
    const int width = kCaptionRoom + (caption > 0 ? caption + kCaptionRoom : 0);
    if (pictureLayout_ == ePictureLayout::Free)
        return width;
    if (pictureLayout_ == ePictureLayout::Above)
        return std::max(width, pictureWidth);
    return width + pictureWidth + (picture && caption > 0 ? kPictureGap : 0);
}

void cButtonChild::OnPaint(cCanvas &canvas)
{
    const eState state = GetState();
    PaintFace(canvas, state);
    PaintCaption(canvas, state);
}

void cButtonChild::PaintFace(cCanvas &canvas, eState state) const
{
    const bool isAtRest = state == eState::Normal || state == eState::Disabled;
    if (isAtRest && IsTransparent())
        return;
    // Whoever has the focus shows it with a frame, also where there is none otherwise.
    const bool isFocused = state == eState::Focused || (HasFocus() && !isAtRest);
    const sStyle &style = kStyles[size_t(frame_)];
    const auto &[hasFrame, hasFace] = isAtRest ? style.atRest : style.otherwise;

    sRect inside{0, 0, GetWidth(), GetHeight()};
    if (hasFrame || isFocused) {
        const sLook &look = Look(isFocused ? eState::Focused : state);
        canvas.Fill(inside, GetBackColour()); // the frame may be thinner than its units
        PaintFrame(canvas, frame_ == eFrame::Even ? look.darkFrame : look.lightFrame, look.darkFrame);
        inside = Inside(inside);
    }
    if (frame_ == eFrame::Raised) {
        const uint32_t inner = GetUiTheme().GetColour(kButtonInnerFrame);
        canvas.DrawRect(inside, inner, inner);
        inside = Inside(inside);
    }
    if (const cPictureRef &face = Look(state).face; face && hasFace)
        canvas.DrawPictureBlended(inside.Corner(), *face, inside.Size());
    else if (state == eState::Disabled && frame_ == eFrame::Plain)
        canvas.Fill(inside, disabledBack_.value_or(platform::Blended(GetBackColour(), 0x808080, 128)));
    else
        canvas.Fill(inside, GetBackColour());
}

// With its corners taken off.
void cButtonChild::PaintFrame(cCanvas &canvas, uint32_t light, uint32_t dark) const
{
    const int right = GetWidth() - 1;
    const int bottom = GetHeight() - 1;
    canvas.DrawLine({0, 0}, {GetWidth(), 0}, light);
    canvas.DrawLine({0, 0}, {0, GetHeight()}, light);
    canvas.DrawLine({right, 0}, {right, GetHeight()}, dark);
    canvas.DrawLine({0, bottom}, {GetWidth(), bottom}, dark);
    const uint32_t soft = platform::Blended(GetBackColour(), dark, 90);
    for (const sPoint corner : {sPoint{0, 0}, {right, 0}, {0, bottom}, {right, bottom}})
        canvas.DrawLine(corner, {corner.x + 1, corner.y}, soft);
}

void cButtonChild::PaintCaption(cCanvas &canvas, eState state) const
{
    const bool isFree = pictureLayout_ == ePictureLayout::Free && frame_ != eFrame::Picture;
    const cPictureRef picture = isFree ? nullptr : GetPicture(state);
    const _guardchar<char16_t> caption = GetText();
    const int down = state == eState::Pressed ? 1 : 0;
    const sSize size = picture ? picture->GetSize() : sSize{};
    sPoint corner{(GetWidth() - size.width) / 2, (GetHeight() - size.height) / 2};

    if (!caption.empty() && frame_ != eFrame::Picture) {
        sRect box{kMargin, 0, GetWidth() - kMargin, GetHeight()};
        if (isFree)
            box.bottom = font_->Height() + 2 * kMargin;
        else if (picture && pictureLayout_ == ePictureLayout::Left)
            box.left += size.width + kPictureGap;
        else if (picture)
            box.top = kMargin + size.height;
        canvas.SelectFont(font_);
        canvas.SetTextColours(Look(state).text);
        const sRect text =
            canvas.DrawTextInBox({box.left, box.top + down, box.right, box.bottom + down}, caption, align_);
        if (pictureLayout_ == ePictureLayout::Left) {
            corner.x = text.left - kPictureGap - size.width;
        } else {
            corner.y = kMargin;
            if (align_ != eAlign::Centre)
                corner.x = align_ == eAlign::Left ? kMargin : GetWidth() - kMargin - size.width;
        }
    }
    if (picture)
        canvas.DrawPictureBlended({corner.x, corner.y + down}, *picture);
}

} // namespace tessaro
