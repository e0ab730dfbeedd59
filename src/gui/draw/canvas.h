// Where elements paint: a part of a window, or a picture in memory.
//
// Points and sizes are in units (see cScale) and count from the canvas's own upper left corner. Only what may
// be touched changes: the damaged part of the window, without the rectangles that were excluded. Colours are
// 0x00BBGGRR.
//
// A canvas is used by one thread at a time.

#pragma once

#include "base/text/text.h"
#include "gui/draw/fonts.h"
#include "gui/draw/picture.h"

#include <memory>
#include <optional>

namespace tessaro {

class cCanvas {
public:
    // Of all canvases and all fonts. It is set before anything is drawn or measured, and stays.
    static void SetScale(const cScale &scale);
    static const cScale &GetScale();

    // The damaged part is in pixels, as the surface is.
    cCanvas(cSurface &surface, const cRegion &damaged);

    sSize GetSize() const { return area_.Size(); }
    int GetWidth() const { return area_.Width(); }
    int GetHeight() const { return area_.Height(); }

    // For a child, or to draw into a part only: a canvas with its corner at that of the rectangle. It begins
    // with the common font, in black. Nothing when there is nothing to paint there.
    std::optional<cCanvas> CreateSubCanvas(const sRect &rect) const;

    // Takes a rectangle out of what may be touched, and puts it back.
    void ExcludeClipRect(const sRect &rect);
    void AddClipRect(const sRect &rect);
    bool IsRectVisible(const sRect &rect) const;

    void Fill(const sRect &rect, uint32_t colour);
    // With a thin frame inside the rectangle, equally thick on all sides.
    void DrawRect(const sRect &rect, uint32_t fill, uint32_t frame);
    // Without its end point.
    void DrawLine(sPoint from, sPoint to, uint32_t colour, int width = 1);

    // Covers what is there, whatever alpha says.
    void DrawPicture(sPoint at, const cPicture &picture);
    void DrawPicture(sPoint at, const cPicture &picture, sSize size);
    // The same for a size of which little shows: only that part of the picture is resampled.
    void DrawPictureScaled(const cPicture &picture, sSize zoomed, sPoint at,
                           eFilter filter = eFilter::Smooth);
    // Over what is there, with soft edges. The pictures of the theme want this.
    void DrawPictureBlended(sPoint at, const cPicture &picture);
    void DrawPictureBlended(sPoint at, const cPicture &picture, sSize size);
    // A part of another canvas, or of this one.
    void CopyFrom(sPoint at, const cCanvas &source, const sRect &part);

    // Null goes back to the common font: 5 x 13 in the face of the interface.
    void SelectFont(const cFont *font);
    // With a background a text fills its place first, or its whole box; without one it stands on what is
    // there.
    void SetTextColours(uint32_t text, std::optional<uint32_t> background = std::nullopt);

    sSize MeasureText(std::u16string_view text) const { return font_->Measure(text); }
    void DrawText(sPoint at, std::u16string_view text);
    // One line in the middle of the height, cut with "..." when it is too long. Answers where the text
    // stands: an empty rectangle when there is no room for any. The margins stay as they are.
    sRect DrawTextInBox(const sRect &box, std::u16string_view text, eAlign align = eAlign::Left,
                        int leftMargin = 0, int rightMargin = 0);
    // A paragraph, see WrapText. Answers the size of what is written; 0 x 0 when there is no room for a line.
    sSize DrawWrappedText(const sRect &box, std::u16string_view text, eAlign align = eAlign::Left,
                          double spacing = 0);

private:
    cCanvas(cSurface &surface, const sRect &area, cRegion damaged, cRegion clip);

    // In pixels.
    sPoint OnSurface(sPoint point) const;
    sRect OnSurface(const sRect &rect) const;
    sRect Bounds() const { return GetScale().ToPixels(area_); }

    void DrawLetters(sPoint at, std::u16string_view text);

    cSurface *surface_;
    sRect area_; // of the surface
    cRegion damaged_;
    cRegion clip_; // a part of the damaged one
    const cFont *font_;
    uint32_t textColour_ = 0;
    std::optional<uint32_t> textBackground_;
};

// A canvas of its own pixels, black at first.
class cWOffscreenCanvas : public cCanvas {
public:
    explicit cWOffscreenCanvas(std::unique_ptr<cSurface> surface)
        : cCanvas(*surface, surface->Bounds()), pixels_(std::move(surface))
    {
    }

    // Empty for a part that does not lie inside.
    cPicture CopyToPicture() const;
    cPicture CopyToPicture(const sRect &part) const;

private:
    std::unique_ptr<cSurface> pixels_;
};

// Null for a size that is not positive, or absurd.
std::unique_ptr<cWOffscreenCanvas> CreateOffscreenCanvas(sSize size);

} // namespace tessaro
