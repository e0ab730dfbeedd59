/*
 * Draws rectangles, lines and pictures into rows of 32-bit pixels, touching only what the clip
 * region allows. Fill and the picture methods leave the cutting to ForEachPiece and handle just
 * the pieces of rows it passes on; DrawRect and DrawLine are put together from calls of Fill.
 * Surfaces have their top row first but pictures their bottom row, and Pixels returns the order of
 * a picture, so its result can be drawn again.
 */
#include "platform/surface.h"

#include "platform/surface/blend.h"

#include <algorithm>
#include <cstdlib>
#include <new>

namespace tessaro::platform {
namespace {

// 67,108,864 pixels, or 256 MiB at four bytes each; 8192 by 8192 just fits.
constexpr int64_t kMaximumPixels = int64_t{64} << 20;

// Calls draw(y, left, right) for each piece of a row of the rectangle that may be touched.
template <class Draw>
void ForEachPiece(const cSurface &surface, const cRegion &clip, const sRect &rect, Draw draw)
{
    // Cut to the surface first, as the callbacks index rows without checking.
    const sRect inside = rect.Intersected(surface.Bounds());
    if (!clip.Touches(inside))
        return;
    for (const sRect &allowed : clip.Rects()) {
        const sRect part = inside.Intersected(allowed);
        // A clip rectangle beside the picture gives a part with left beyond right, which must not
        // reach the callback as a negative count.
        for (int y = part.top; y < part.bottom && part.left < part.right; ++y)
            draw(y, part.left, part.right);
    }
}

// The same for a picture: draw(pixels of the surface, pixels of the picture, count).
template <class Draw>
void ForEachPiece(cSurface &surface, const cRegion &clip, sPoint at, const sPicture &picture, Draw draw)
{
    if (!picture.IsWhole())
        return;
    const auto [width, height] = picture.size;
    ForEachPiece(surface, clip, sRect::At(at, picture.size), [&](int y, int left, int right) {
        const size_t row = size_t(height - 1 - (y - at.y));
        draw(&surface.Row(y)[size_t(left)], &picture.pixels[row * size_t(width) + size_t(left - at.x)],
             right - left);
    });
}

} // namespace

bool sPicture::IsWhole() const
{
    // Dividing avoids a product that could overflow, and the tests before it keep zero from being
    // the divisor. 100 pixels at a width of 7 hold 14 whole rows.
    return size.width > 0 && size.height > 0 && pixels.size() / size_t(size.width) >= size_t(size.height);
}

std::unique_ptr<cSurface> cSurface::Make(sSize size)
{
    // Multiplied in 64 bits, since the product of two ints may not fit into one.
    if (size.width <= 0 || size.height <= 0 || int64_t{size.width} * size.height > kMaximumPixels)
        return nullptr;
    std::vector<uint32_t> pixels(size_t(size.width) * size_t(size.height));
    auto surface = std::make_unique<cSurface>(pixels.data(), size);
    // Moving the vector keeps its memory in place, so the pointer given to the surface stays
    // right; a copy would leave it dangling.
    surface->own_ = std::move(pixels);
    return surface;
}

void cSurface::Fill(const cRegion &clip, const sRect &rect, uint32_t colour)
{
    const uint32_t pixel = WithRedAndBlueSwapped(colour);
    ForEachPiece(*this, clip, rect, [&](int y, int left, int right) {
        std::fill_n(&Row(y)[size_t(left)], right - left, pixel);
    });
}

void cSurface::DrawRect(const cRegion &clip, const sRect &rect, uint32_t fill, uint32_t frame, int frameWidth)
{
    const sRect inner{rect.left + frameWidth, rect.top + frameWidth, rect.right - frameWidth,
                      rect.bottom - frameWidth};
    // With one colour, or a frame that leaves no inside, a single rectangle does it. A width of 2
    // with a frame of 1 is such a case.
    if (fill == frame || inner.IsEmpty()) {
        Fill(clip, rect, frame);
        return;
    }
    // The upper and lower strips take the corners and the sides only fill the height between them,
    // so no pixel is painted twice.
    Fill(clip, {rect.left, rect.top, rect.right, inner.top}, frame);
    Fill(clip, {rect.left, inner.top, inner.left, inner.bottom}, frame);
    Fill(clip, inner, fill);
    Fill(clip, {inner.right, inner.top, rect.right, inner.bottom}, frame);
    Fill(clip, {rect.left, inner.bottom, rect.right, rect.bottom}, frame);
}

void cSurface::DrawLine(const cRegion &clip, sPoint from, sPoint to, uint32_t colour, int width)
{
    // A thick line has its extra pixels above it and to its left first.
    const int before = width / 2;
    // A width of 3 gives 1 before and 2 from the line itself on, a width of 1 gives 0 and 1.
    const int after = width - before;
    if (from.y == to.y && from.x != to.x) {
        // The start is drawn and the end is not, in either direction: from 10 to 5 covers 6 to 10.
        const int first = from.x < to.x ? from.x : to.x + 1;
        Fill(clip, {first, from.y - before, first + std::abs(to.x - from.x), from.y + after}, colour);
        return;
    }
    if (from.x == to.x && from.y != to.y) {
        const int first = from.y < to.y ? from.y : to.y + 1;
        Fill(clip, {from.x - before, first, from.x + after, first + std::abs(to.y - from.y)}, colour);
        return;
    }
    const int dx = std::abs(to.x - from.x);
    const int dy = std::abs(to.y - from.y);
    // Equal points give no steps, so nothing is drawn.
    const int steps = std::max(dx, dy);
    for (int i = 0; i < steps; ++i) {
        // Adding `steps` before dividing by twice as much rounds to the nearest pixel. For 4
        // across and 2 down, the rows are 0, 1, 1 and 2.
        const int x = from.x + (to.x > from.x ? 1 : -1) * ((2 * i * dx + steps) / (2 * steps));
        const int y = from.y + (to.y > from.y ? 1 : -1) * ((2 * i * dy + steps) / (2 * steps));
        Fill(clip, {x - before, y - before, x + after, y + after}, colour);
    }
}

void cSurface::DrawPicture(const cRegion &clip, sPoint at, const sPicture &picture)
{
    ForEachPiece(*this, clip, at, picture,
                 [](uint32_t *to, const uint32_t *from, int count) { std::copy_n(from, count, to); });
}

void cSurface::BlendPicture(const cRegion &clip, sPoint at, const sPicture &picture)
{
    ForEachPiece(*this, clip, at, picture, [](uint32_t *to, const uint32_t *from, int count) {
        // The top byte of each pixel of the picture says how strongly it covers what is below.
        for (int i = 0; i < count; ++i)
            to[i] = Blended(to[i], from[i], from[i] >> 24);
    });
}

void cSurface::Copy(const cRegion &clip, sPoint at, const cSurface &source, const sRect &part)
{
    const sRect inside = part.Intersected(source.Bounds());
    if (inside.IsEmpty())
        return;
    // Moves the target by what was cut off the source: a part starting at -3 and drawn at 10
    // begins at 13.
    const sRect target =
        sRect::At({at.x + inside.left - part.left, at.y + inside.top - part.top}, inside.Size());
    // Source and target may overlap, and copying row by row would read pixels already overwritten.
    // The part is therefore taken out first.
    if (&source == this) {
        const std::vector<uint32_t> before = Pixels(inside);
        DrawPicture(clip, {target.left, target.top}, {before, inside.Size()});
        return;
    }
    ForEachPiece(*this, clip, target, [&](int y, int left, int right) {
        const uint32_t *from =
            &source.Row(inside.top + y - target.top)[size_t(inside.left + left - target.left)];
        std::copy_n(from, right - left, &Row(y)[size_t(left)]);
    });
}

std::vector<uint32_t> cSurface::Pixels(const sRect &part) const
{
    std::vector<uint32_t> pixels;
    // All or nothing: a part that reaches beyond the surface gives an empty result, not a smaller
    // picture.
    if (part.IsEmpty() || part.Intersected(Bounds()) != part)
        return pixels;
    pixels.reserve(size_t(part.Width()) * size_t(part.Height()));
    for (int y = part.bottom - 1; y >= part.top; --y) {
        // Sets the top byte, so the result counts as opaque when it is blended.
        for (const uint32_t pixel : Row(y).subspan(size_t(part.left), size_t(part.Width())))
            pixels.push_back(pixel | 0xFF000000);
    }
    return pixels;
}

} // namespace tessaro::platform
