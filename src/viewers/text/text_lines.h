// A text as words, and the lines that they make at some width. It may have millions of them, so a word is
// only a place in the text, and is measured once.

#pragma once

#include "base/text/text.h"
#include "gui/draw/pixels.h"

#include <vector>

namespace tessaro {

// Chinese and Japanese are written without blanks, and may be wrapped before any letter.
constexpr bool BeginsWord(char16_t letter) { return letter >= 0x3040 && letter < 0xA000; }

class cTextLines {
public:
    struct sPiece {
        int x;
        std::u16string_view text;
    };

    // Without lines until Wrap.
    void SetText(_guardchar<char16_t> text, const cFont &font);
    // Between words only: one that is too wide stands alone in its line. The blanks at a wrap are dropped, an
    // indentation is kept.
    void Wrap(int width);

    size_t GetLineCount() const { return lines_.size(); }
    std::vector<sPiece> GetLine(size_t line) const;

private:
    // An empty line is a word without letters.
    struct sTextWord {
        uint32_t start = 0;
        uint32_t length = 0;
        float lead = 0; // the width of the blanks before it
        float width = 0;
        bool endsLine = false;
    };

    float GetIndent(size_t firstWord) const;

    _guardchar<char16_t> text_;
    std::vector<sTextWord> words_;
    std::vector<size_t> lines_; // the first word of each
};

} // namespace tessaro
