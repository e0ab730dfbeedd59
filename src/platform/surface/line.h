// A line of text as glyphs in their places: joined where the script joins, marks on their letters, and each
// run in its own direction.

#pragma once

#include "platform/surface/face_set.h"

namespace tessaro::platform {

struct sPlacedGlyph {
    cFace *face;
    uint32_t glyph;
    int x; // from the left end of the line and above the base line, in 64ths of a pixel
    int y;
};

struct sLine {
    std::vector<sPlacedGlyph> glyphs;
    std::vector<int> ends; // see cFont::GetCharExtents
};

sLine LayOut(std::u16string_view text, cFaceSet &faces);

// Whether the character is one glyph from left to right, whatever stands beside it. A text of such characters
// needs no laying out.
constexpr bool StandsAlone(char16_t c)
{
    return (c < 0x300 && c != 0xAD) || (c >= 0x370 && c < 0x483) || (c >= 0x48A && c < 0x590) ||
           (c >= 0x10A0 && c < 0x1100) || (c >= 0x1E00 && c < 0x2000) || (c >= 0x2010 && c < 0x2028) ||
           (c >= 0x2030 && c < 0x2060) || (c >= 0x2070 && c < 0x20D0) || (c >= 0x2100 && c < 0x2C00) ||
           (c >= 0x2E80 && c < 0x302A) || (c >= 0x3030 && c < 0x3099) || (c >= 0x309B && c < 0xA000) ||
           (c >= 0xAC00 && c < 0xD7A4) || (c >= 0xE000 && c < 0xFB00) || (c >= 0xFF01 && c < 0xFFF0);
}

} // namespace tessaro::platform
