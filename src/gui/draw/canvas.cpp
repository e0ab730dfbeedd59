/*
 * Turns drawing in units into pixels on a surface that the canvas points to but does not own. A
 * coordinate gets the canvas's corner added, is scaled by one factor that the whole process
 * shares, and goes to the surface together with clip_, which bounds what may change. A sub-canvas
 * paints on the same surface with its own copies of the regions, so what it excludes or selects
 * does not reach its parent. clip_ begins as the damaged region or a part of it and never grows
 * beyond it.
 */
#include "gui/draw/canvas.h"

#include "gui/draw/text_layout.h"

#include <algorithm>
#include <utility>

namespace tessaro {
namespace {

// Made at the first call, so static objects elsewhere can ask for it in whatever order they start.
// The language guards only that first construction: a later change while another thread draws
// would be a race.
cScale &Scale()
{
    static cScale scale;
    return scale;
}

// Where edges fall between pixels, the same units have a pixel more here and one less there. That is no
// reason to blur a picture.
cPicture Fitted(const cPicture &picture, sSize pixelSize)
{
    return picture.ResampleWithFilter(Scale() == cScale() ? eFilter::Smooth : eFilter::Fitted, pixelSize);
}

} // namespace

void cCanvas::SetScale(const cScale &scale) { Scale() = scale; }

const cScale &cCanvas::GetScale() { return Scale(); }

cCanvas::cCanvas(cSurface &surface, const cRegion &damaged)
    : cCanvas(surface, sRect::At({}, GetScale().ToCoveringUnits(surface.Size())), damaged, damaged)
{
}

cCanvas::cCanvas(cSurface &surface, const sRect &area, cRegion damaged, cRegion clip)
    : surface_(&surface), area_(area), damaged_(std::move(damaged)), clip_(std::move(clip)),
      font_(CreateNormalFont())
{
}

sPoint cCanvas::OnSurface(sPoint point) const
{
    // The corner is added in units, so that rounding happens once. At 1.5 pixels a unit, point 1
    // in a child at 1 is 2 units, which is 3 pixels; rounded apart, the two halves would make 2 or
    // 4.
    return GetScale().ToPixels(sPoint{point.x + area_.left, point.y + area_.top});
}

sRect cCanvas::OnSurface(const sRect &rect) const
{
    // Both corners are converted, not a corner and a size: rectangles that share an edge in units
    // share it in pixels, with no gap or overlap.
    const sPoint corner = OnSurface(rect.Corner());
    const sPoint end = OnSurface(sPoint{rect.right, rect.bottom});
    return {corner.x, corner.y, end.x, end.y};
}

std::optional<cCanvas> cCanvas::CreateSubCanvas(const sRect &rect) const
{
    const sRect inside = OnSurface(rect).Intersected(Bounds());
    // Asks clip_ and not damaged_, so a child that lies wholly under excluded rectangles is
    // skipped too.
    if (!clip_.Touches(inside))
        return std::nullopt;
    cRegion damaged = damaged_;
    damaged.Intersect(inside);
    cRegion clip = clip_;
    clip.Intersect(inside);
    // The area keeps its full size even where it sticks out of this canvas, so the child's
    // coordinates and GetSize do not depend on what is visible. Only the regions are cut.
    return cCanvas(*surface_, sRect::At({rect.left + area_.left, rect.top + area_.top}, rect.Size()),
                   std::move(damaged), std::move(clip));
}

void cCanvas::ExcludeClipRect(const sRect &rect) { clip_.Subtract(OnSurface(rect).Intersected(Bounds())); }

void cCanvas::AddClipRect(const sRect &rect)
{
    cRegion added = OnSurface(rect).Intersected(Bounds());
    // Keeps clip_ within the damaged part. Earlier exclusions are not remembered one by one: what
    // the rectangle shares with them is open again.
    added.Intersect(damaged_);
    clip_.Unite(added);
}

bool cCanvas::IsRectVisible(const sRect &rect) const
{
    return clip_.Touches(OnSurface(rect).Intersected(Bounds()));
}

void cCanvas::Fill(const sRect &rect, uint32_t colour) { surface_->Fill(clip_, OnSurface(rect), colour); }

void cCanvas::DrawRect(const sRect &rect, uint32_t fill, uint32_t frame)
{
    surface_->DrawRect(clip_, OnSurface(rect), fill, frame, GetScale().ToThickness(1));
}

void cCanvas::DrawLine(sPoint from, sPoint to, uint32_t colour, int width)
{
    const int thickness = GetScale().ToThickness(width);
    sPoint start = OnSurface(from);
    sPoint end = OnSurface(to);
    // Its units may have a pixel more than that. At the far edge of the canvas it stays before the line, and
    // elsewhere behind it. The surface puts half of a thick line before the place that it is given.
    const auto across = [&](int first, int edge) {
        // Both values count from the surface's corner. At 1.5 pixels a unit, a line of thickness 1
        // in the last unit before edge 100 gets pixel 150 - 1 = 149, the last one; scaling 99
        // could give 148 and leave a row bare behind it.
        const int pixel =
            first + width == edge ? GetScale().ToPixels(edge) - thickness : GetScale().ToPixels(first);
        return pixel + thickness / 2;
    };
    // Only the coordinate across the line is adjusted. A slanting line keeps both ends as
    // OnSurface gives them.
    if (from.y == to.y)
        start.y = end.y = across(area_.top + from.y - width / 2, area_.bottom);
    else if (from.x == to.x)
        start.x = end.x = across(area_.left + from.x - width / 2, area_.right);
    surface_->DrawLine(clip_, start, end, colour, thickness);
}

void cCanvas::DrawPicture(sPoint at, const cPicture &picture)
{
    // One that was made for the screen shows all of its pixels, whether its units have as many here or not.
    if (picture.GetScale() == GetScale())
        surface_->DrawPicture(clip_, OnSurface(at), picture);
    else
        DrawPicture(at, picture, picture.GetSize());
}

void cCanvas::DrawPicture(sPoint at, const cPicture &picture, sSize size)
{
    const sRect rect = OnSurface(sRect::At(at, size));
    // Checked first, because resampling is the costly part.
    if (clip_.Touches(rect))
        surface_->DrawPicture(clip_, rect.Corner(), Fitted(picture, rect.Size()));
}

void cCanvas::DrawPictureScaled(const cPicture &picture, sSize zoomed, sPoint at, eFilter filter)
{
    const sRect whole = OnSurface(sRect::At(at, zoomed));
    const sRect shown = whole.Intersected(Bounds());
    // Also keeps the divisions below from a zero width or height.
    if (shown.IsEmpty() || picture.IsEmpty())
        return;
    // Whole pixels of the picture that cover what shows, and where those stand when they are zoomed.
    const auto scaled = [](const sRect &rect, sSize from, sSize to) {
        const auto down = [](int64_t n, int of, int by) { return int(n * by / of); };
        const auto up = [](int64_t n, int of, int by) { return int((n * by + of - 1) / of); };
        return sRect{down(rect.left, from.width, to.width), down(rect.top, from.height, to.height),
                     up(rect.right, from.width, to.width), up(rect.bottom, from.height, to.height)};
    };
    // With 100 pixels zoomed to 1000, of which 305 to 351 show, the source is 30 to 36 and the
    // target 300 to 360. What sticks out on both sides is left to clip_.
    const sRect source = scaled(sRect::At({shown.left - whole.left, shown.top - whole.top}, shown.Size()),
                                whole.Size(), picture.GetSize());
    const sRect target = scaled(source, picture.GetSize(), whole.Size());
    surface_->DrawPicture(clip_, {whole.left + target.left, whole.top + target.top},
                          picture.Cut(source).ResampleWithFilter(filter, target.Size()));
}

void cCanvas::DrawPictureBlended(sPoint at, const cPicture &picture)
{
    if (picture.GetScale() == GetScale())
        surface_->BlendPicture(clip_, OnSurface(at), picture);
    else
        DrawPictureBlended(at, picture, picture.GetSize());
}

void cCanvas::DrawPictureBlended(sPoint at, const cPicture &picture, sSize size)
{
    const sRect rect = OnSurface(sRect::At(at, size));
    if (!clip_.Touches(rect) || picture.IsEmpty())
        return;
    // Frames, bands and the faces of buttons are one line of pixels that is pulled over a long way.
    const bool isColumn = picture.GetWidth() == 1;
    const bool isLine = isColumn || picture.GetHeight() == 1;
    // Fill replaces what is there, so the short way is open only to lines that are opaque
    // throughout.
    if (!isLine ||
        std::ranges::any_of(picture.GetPixels(), [](uint32_t pixel) { return pixel >> 24 < 255; })) {
        surface_->BlendPicture(clip_, rect.Corner(), Fitted(picture, rect.Size()));
        return;
    }
    const cPicture line = Fitted(picture, isColumn ? sSize{1, rect.Height()} : sSize{rect.Width(), 1});
    // A column is painted from the bottom up, because its first pixel is the lowest: between 10
    // and 13 the strips begin at 12, 11 and 10. A row goes from left to right.
    sRect strip = isColumn ? sRect{rect.left, rect.bottom - 1, rect.right, rect.bottom}
                           : sRect{rect.left, rect.top, rect.left + 1, rect.bottom};
    for (const uint32_t pixel : line.GetPixels()) {
        surface_->Fill(clip_, strip, WithRedAndBlueSwapped(pixel));
        strip = isColumn ? sRect{strip.left, strip.top - 1, strip.right, strip.top}
                         : sRect{strip.right, strip.top, strip.right + 1, strip.bottom};
    }
}

void cCanvas::CopyFrom(sPoint at, const cCanvas &source, const sRect &part)
{
    // Only this canvas's clip counts; that of the source plays no part.
    surface_->Copy(clip_, OnSurface(at), *source.surface_, source.OnSurface(part));
}

// The pointer is kept, so the font must live as long as it is selected here.
void cCanvas::SelectFont(const cFont *font) { font_ = font ? font : CreateNormalFont(); }

void cCanvas::SetTextColours(uint32_t text, std::optional<uint32_t> background)
{
    textColour_ = text;
    textBackground_ = background;
}

void cCanvas::DrawText(sPoint at, std::u16string_view text)
{
    font_->GetLetters().Draw(*surface_, clip_, OnSurface(at), text, textColour_, textBackground_);
}

// Over what is there, at a pixel.
void cCanvas::DrawLetters(sPoint at, std::u16string_view text)
{
    font_->GetLetters().Draw(*surface_, clip_, at, text, textColour_);
}

sRect cCanvas::DrawTextInBox(const sRect &whole, std::u16string_view text, eAlign align, int leftMargin,
                             int rightMargin)
{
    const sRect box{whole.left + leftMargin, whole.top, whole.right - rightMargin, whole.bottom};
    if (textBackground_)
        Fill(box, *textBackground_);
    const _guardchar<char16_t> fitting = CutToWidth(*font_, text, box.Width());
    const sSize size = font_->Measure(fitting);
    // Used twice, with pixels to draw and with units to answer. In a room of 100 x 20, a text of
    // 30 x 13 stands at 70 when right, at 35 when centred, and 3 from the top.
    const auto aligned = [align](const sRect &room, sSize taken) {
        const int spare = room.Width() - taken.width;
        const int left = align == eAlign::Centre ? spare / 2 : align == eAlign::Right ? spare : 0;
        return sRect::At({room.left + left, room.top + (room.Height() - taken.height) / 2}, taken);
    };
    // By pixels, so that a column of numbers ends in one line.
    DrawLetters(aligned(OnSurface(box), font_->GetLetters().Measure(fitting)).Corner(), fitting);
    return aligned(box, size);
}

sSize cCanvas::DrawWrappedText(const sRect &box, std::u16string_view text, eAlign align, double spacing)
{
    // Leaves before the background is filled, so a box too low for a line stays untouched.
    if (box.Height() < font_->Height() || box.IsEmpty())
        return {};
    if (textBackground_)
        Fill(box, *textBackground_);
    const sWrappedText wrapped = WrapText(*font_, text, box.Width(), align, spacing);
    for (const sWrappedText::sPiece &piece : wrapped.pieces) {
        // The top of a piece decides: in a box 30 high, one at 26 is drawn even if it reaches
        // below the box, and one at 39 is not.
        if (piece.at.y < box.Height())
            DrawLetters(OnSurface(sPoint{box.left + piece.at.x, box.top + piece.at.y}), piece.text);
    }
    return wrapped.size;
}

std::unique_ptr<cWOffscreenCanvas> CreateOffscreenCanvas(sSize size)
{
    std::unique_ptr<cSurface> surface = cSurface::Make(cCanvas::GetScale().ToPixels(size));
    return surface ? std::make_unique<cWOffscreenCanvas>(std::move(surface)) : nullptr;
}

cPicture cWOffscreenCanvas::CopyToPicture() const { return CopyToPicture(sRect::At({}, GetSize())); }

cPicture cWOffscreenCanvas::CopyToPicture(const sRect &part) const
{
    // No corner is added, because the area of such a canvas begins at 0, 0.
    const sRect pixels = GetScale().ToPixels(part);
    // The scale goes along, so that DrawPicture later finds it equal to its own and puts the
    // pixels down without resampling.
    return {pixels.Size(), pixels_->Pixels(pixels), GetScale()};
}

} // namespace tessaro
