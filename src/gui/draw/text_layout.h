// How texts find room: one line that is cut when it is too long, and paragraphs of many lines.

#pragma once

#include "base/text/text.h"
#include "gui/draw/pixels.h"

#include <vector>

namespace tessaro {

// The text, or as much of its beginning as fits with "..." behind it. Nothing when not even that fits.
_guardchar<char16_t> CutToWidth(const cFont &font, std::u16string_view text, int width);

// Divided at line feeds. One at the very end begins no further line.
std::vector<_guardchar<char16_t>> SplitIntoLines(std::u16string_view text);

struct sWrappedText {
    struct sPiece {
        sPoint at;
        std::u16string_view text; // of the text that was given
    };

    std::vector<sPiece> pieces;
    sSize size; // of what is written: the widest line, and all lines
};

// Breaks lines at blanks, at line feeds and behind Chinese and Japanese stops. What is wider than a line by
// itself is broken wherever the line ends. `spacing` goes from one line to the next, in heights of a line; 0
// is that of the interface's face. Lines that do not fit into the height are given too.
sWrappedText WrapText(const cFont &font, std::u16string_view text, int width, eAlign align,
                      double spacing = 0);

} // namespace tessaro
