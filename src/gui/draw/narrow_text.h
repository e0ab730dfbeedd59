// The texts of a canvas for callers whose text is UTF-8. Each does what its namesake in cCanvas does.

#pragma once

#include "base/text/utf8.h"
#include "gui/draw/canvas.h"

namespace tessaro {

inline void DrawTextUtf8(cCanvas &canvas, sPoint at, std::string_view text)
{
    canvas.DrawText(at, Utf8ToWideText(text));
}

inline sRect DrawTextInBoxUtf8(cCanvas &canvas, const sRect &box, std::string_view text,
                               eAlign align = eAlign::Left, int leftMargin = 0, int rightMargin = 0)
{
    return canvas.DrawTextInBox(box, Utf8ToWideText(text), align, leftMargin, rightMargin);
}

inline sSize DrawWrappedTextUtf8(cCanvas &canvas, const sRect &box, std::string_view text,
                                 eAlign align = eAlign::Left, double spacing = 0)
{
    return canvas.DrawWrappedText(box, Utf8ToWideText(text), align, spacing);
}

inline sSize MeasureTextA(const cCanvas &canvas, std::string_view text)
{
    return canvas.MeasureText(Utf8ToWideText(text));
}

// One end for each wide character, not for each byte.
inline std::vector<int> GetCharExtentsA(const cFont &font, std::string_view text)
{
    return font.GetCharExtents(Utf8ToWideText(text));
}

} // namespace tessaro
