// One font file at one size: which glyph shows a character, how wide it is and what it looks like.

#pragma once

#include "platform/surface/installed_fonts.h"

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

struct FT_FaceRec_;
struct FT_LibraryRec_;
struct hb_font_t;

namespace tessaro::platform {

// Positions of joined letters are counted in 64ths of a pixel, as the font libraries do.
constexpr int kPixel = 64;

// The picture of a glyph, relative to the point on the base line where it is put.
struct sGlyph {
    int left = 0;
    int top = 0; // above the base line
    sSize size;
    std::vector<uint8_t> coverage; // the top row first; empty for a coloured glyph
    std::vector<uint32_t> colours; // with alpha
};

class cFace {
public:
    // Null when the file cannot be used. `stretch` is the width of the letters in relation to their natural
    // one.
    static std::unique_ptr<cFace> Open(const sFontFile &file, double size, double stretch);

    const sFontFile &File() const { return file_; }
    uint32_t GlyphOf(char32_t character) const; // 0 when there is none
    int Advance(uint32_t glyph) const;          // in 64ths
    // Drawn `quarters` of a pixel to the right. Valid as long as the face.
    const sGlyph &Picture(uint32_t glyph, int quarters);
    // For shaping.
    hb_font_t *Shaper() const { return shaper_.get(); }

    // Of the file's own design, for letters of size 1.
    struct sProportions {
        double ascent = 0;
        double descent = 0;
        double averageWidth = 0;
        double underlineTop = 0; // below the base line
        double underlineHeight = 0;
    };
    static std::optional<sProportions> ProportionsOf(const sFontFile &file);

    explicit cFace(const sFontFile &file) : file_(file) {} // for Open

private:
    sGlyph Draw(uint32_t glyph, int quarters) const;

    sFontFile file_;
    double shrink_ = 1; // from the bitmaps of a coloured face to the size asked for
    std::shared_ptr<FT_LibraryRec_> library_;
    std::shared_ptr<FT_FaceRec_> face_;
    std::shared_ptr<hb_font_t> shaper_;
    std::unordered_map<uint32_t, sGlyph> pictures_;
};

} // namespace tessaro::platform
