// Measuring and drawing text is the hottest path of every screen. Most texts are made of characters that
// stand alone: for these each font keeps a table of what it found out about them, and nothing else is asked.
// All others are laid out.

#include "platform/surface/blend.h"
#include "platform/surface/line.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace tessaro::platform {
namespace {

// The libraries underneath share state between all fonts.
std::mutex &Libraries()
{
    // The mutex is not recursive: the public methods take it once, and Character and Width count
    // on it being held already.
    static std::mutex mutex;
    return mutex;
}

// Cuts the glyph's box down to `allowed` and blends the remaining pixels row by row, so a glyph
// that hangs over the edge is drawn in part.
void DrawGlyph(cSurface &surface, const sRect &allowed, sPoint at, const sGlyph &glyph, uint32_t pixel)
{
    // `top` counts upwards from the base line: with the base line at 20 and a top of 12, the first
    // row lands on 8.
    const sPoint corner{at.x + glyph.left, at.y - glyph.top};
    const sRect part = sRect::At(corner, glyph.size).Intersected(allowed);
    for (int y = part.top; y < part.bottom && part.left < part.right; ++y) {
        uint32_t *to = &surface.Row(y)[size_t(part.left)];
        // Skips the rows and columns of the picture that were cut off. For a glyph 10 wide with
        // its corner at (5, 8) and a part starting at (7, 9), this is 1 * 10 + 2 = 12.
        const size_t from = size_t(y - corner.y) * size_t(glyph.size.width) + size_t(part.left - corner.x);
        // A coloured glyph brings its own pixels, whose top byte serves as coverage; the colour of
        // the text is not used for it.
        if (glyph.colours.empty()) {
            const uint8_t *coverage = &glyph.coverage[from];
            for (int i = 0; i < part.Width(); ++i)
                to[i] = Blended(to[i], pixel, coverage[i]);
        } else {
            const uint32_t *colours = &glyph.colours[from];
            for (int i = 0; i < part.Width(); ++i)
                to[i] = Blended(to[i], colours[i], colours[i] >> 24);
        }
    }
}

class cTextFont : public cFont {
public:
    cTextFont(const sFontRequest &request, std::unique_ptr<cFaceSet> faces)
        : height_(request.height), isUnderlined_(request.isUnderlined), faces_(std::move(faces))
    {
    }

    int Height() const override { return height_; }
    sSize Measure(std::u16string_view text) const override;
    std::vector<int> GetCharExtents(std::u16string_view text) const override;
    void Draw(cSurface &surface, const cRegion &clip, sPoint at, std::u16string_view text, uint32_t colour,
              std::optional<uint32_t> background) const override;

private:
    struct sCharacter {
        const sGlyph *glyph = nullptr; // none for a control character
        int width = 0;
        // Kept apart from `glyph`, since a control character has none and would otherwise be
        // looked up again at each use.
        bool isKnown = false;
    };

    const sCharacter &Character(char16_t c) const;
    int Width(std::u16string_view text) const;

    const int height_;
    const bool isUnderlined_;
    const std::unique_ptr<cFaceSet> faces_;
    // Const methods fill this while they hold the lock. A page stays empty until one of its
    // characters is asked for.
    mutable std::array<std::vector<sCharacter>, 256> characters_; // by the high byte, then the low one
};

const cTextFont::sCharacter &cTextFont::Character(char16_t c) const
{
    // 0x0416 is entry 0x16 of page 4. A page gets its full size at once and never grows, so
    // references into it stay valid.
    std::vector<sCharacter> &page = characters_[c >> 8];
    if (page.empty())
        page.resize(256);
    sCharacter &character = page[c & 0xFF];
    if (!character.isKnown) {
        character.isKnown = true;
        // Control characters, 0x00 to 0x1F and 0x7F to 0x9F, keep a null glyph and a width of 0.
        if (c >= 0x20 && (c < 0x7F || c >= 0xA0)) {
            cFace &face = faces_->FaceFor(c, false);
            const uint32_t glyph = face.GlyphOf(c);
            // The pointer is kept as long as the font, so the face must not move or drop its
            // pictures.
            character.glyph = &face.Picture(glyph, 0);
            // Rounds to the nearest pixel: an advance of 490 64ths becomes (490 + 32) / 64 = 8.
            character.width = (face.Advance(glyph) + kPixel / 2) / kPixel;
        }
    }
    return character;
}

int cTextFont::Width(std::u16string_view text) const
{
    // An empty text passes this test and ends up with 0, so back() is only reached when there is
    // at least one character.
    if (!std::ranges::all_of(text, StandsAlone))
        return LayOut(text, *faces_).ends.back();
    int width = 0;
    for (const char16_t c : text)
        width += Character(c).width;
    return width;
}

sSize cTextFont::Measure(std::u16string_view text) const
{
    // An empty text has no height either, not that of a line.
    if (text.empty())
        return {};
    const std::lock_guard lock(Libraries());
    return {Width(text), height_};
}

std::vector<int> cTextFont::GetCharExtents(std::u16string_view text) const
{
    const std::lock_guard lock(Libraries());
    if (!std::ranges::all_of(text, StandsAlone))
        return LayOut(text, *faces_).ends;
    std::vector<int> ends;
    ends.reserve(text.size());
    for (const char16_t c : text)
        ends.push_back((ends.empty() ? 0 : ends.back()) + Character(c).width);
    // Widths of 7, 3 and 8 have become 7, 10 and 18.
    return ends;
}

void cTextFont::Draw(cSurface &surface, const cRegion &clip, sPoint at, std::u16string_view text,
                     uint32_t colour, std::optional<uint32_t> background) const
{
    // Slanted letters and marks may reach out of their cell to the sides, but never into the line above or
    // below.
    const sRect lineOfSurface{0, std::max(at.y, 0), surface.Size().width,
                              std::min(at.y + height_, surface.Size().height)};
    // Tested before the lock is taken, so that text outside the clip costs no waiting and no
    // layout.
    if (text.empty() || !clip.Touches(lineOfSurface))
        return;
    const std::lock_guard lock(Libraries());
    const bool isPlain = std::ranges::all_of(text, StandsAlone);
    const sLine line = isPlain ? sLine{} : LayOut(text, *faces_);
    const sRect cell = sRect::At(at, {isPlain ? Width(text) : line.ends.back(), height_});
    if (background)
        surface.Fill(clip, cell, *background);
    if (isUnderlined_) {
        const sRect underline = faces_->Underline();
        surface.Fill(clip, {cell.left, at.y + underline.top, cell.right, at.y + underline.bottom}, colour);
    }

    // Fill swaps the channels itself and takes `colour` as it is, but DrawGlyph writes straight
    // into the rows and needs them swapped.
    const uint32_t pixel = WithRedAndBlueSwapped(colour);
    const int baseline = at.y + faces_->Baseline();
    for (const sRect &rect : clip.Rects()) {
        const sRect allowed = rect.Intersected(lineOfSurface);
        if (allowed.IsEmpty())
            continue;
        for (const sPlacedGlyph &placed : line.glyphs) {
            // Marks may stand before the beginning of the line: shifts, unlike divisions, round down there
            // too.
            const sGlyph &glyph =
                placed.face->Picture(placed.glyph, (placed.x & (kPixel - 1)) / (kPixel / 4));
            // With x = -10 the glyph goes to pixel -1, and the remaining 54 64ths choose picture
            // 54 / 16 = 3. Heights have no such pictures and are rounded to whole pixels.
            const sPoint place{at.x + (placed.x >> 6), baseline - ((placed.y + kPixel / 2) >> 6)};
            DrawGlyph(surface, allowed, place, glyph, pixel);
        }
        int x = at.x;
        // The margin of one line height on both sides keeps letters whose cell is outside but
        // whose shape reaches in. Skipped characters still move x on; laid out text does not enter
        // this loop.
        for (size_t i = 0; isPlain && i < text.size() && x < allowed.right + height_; ++i) {
            const sCharacter &character = Character(text[i]);
            if (character.glyph && x + character.width > allowed.left - height_)
                DrawGlyph(surface, allowed, {x, baseline}, *character.glyph, pixel);
            x += character.width;
        }
    }
}

} // namespace

std::shared_ptr<const cFont> cFont::Make(const sFontRequest &request)
{
    // Looking for faces already uses the shared libraries, so the lock comes first.
    const std::lock_guard lock(Libraries());
    std::unique_ptr<cFaceSet> faces = cFaceSet::Make(request);
    return faces ? std::make_shared<cTextFont>(request, std::move(faces)) : nullptr;
}

} // namespace tessaro::platform
