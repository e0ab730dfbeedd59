#include "viewers/text/text_lines.h"

#include "gui/draw/fonts.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kBlanksInTab = 4;

// Asking the font for each word would take seconds. Where letters do not join, a word is as wide as they are.
class cWordMeasure {
public:
    explicit cWordMeasure(const cFont &font) : font_(font) {}

    float WidthOf(std::u16string_view word)
    {
        // On a dense screen a letter may be a part of a unit wider than it measures alone.
        constexpr int kMany = 64;
        float width = 0;
        for (const char16_t letter : word) {
            if (!StandsAlone(letter))
                return float(font_.Measure(word).width);
            if (widths_[letter] < 0)
                widths_[letter] = float(font_.Measure(std::u16string(kMany, letter)).width) / kMany;
            width += widths_[letter];
        }
        return width;
    }

private:
    // Latin, Greek, Cyrillic and Armenian; signs; Chinese, Japanese and Korean.
    static bool StandsAlone(char16_t letter)
    {
        return letter < 0x300 || (letter >= 0x370 && letter < 0x590) ||
               (letter >= 0x2010 && letter < 0xD800) || letter >= 0xFF00;
    }

    const cFont &font_;
    std::vector<float> widths_ = std::vector<float>(0x10000, -1);
};

bool EndsWord(char16_t letter) { return letter == ' ' || letter == '\t' || letter == '\r' || letter == '\n'; }

} // namespace

void cTextLines::SetText(_guardchar<char16_t> text, const cFont &font)
{
    text_ = std::move(text);
    words_.clear();
    lines_.clear();
    cWordMeasure measure(font);
    const float blank = measure.WidthOf(u" ");
    const std::u16string_view all = text_;
    float lead = 0;
    for (size_t at = 0, end = 1; at < all.size(); at = end++) {
        const char16_t letter = all[at];
        if (letter == ' ' || letter == '\t') {
            lead += letter == ' ' ? blank : kBlanksInTab * blank;
            continue;
        }
        if (letter == '\r' || letter == '\n' || letter == '\f') {
            end += all.substr(at).starts_with(u"\r\n");
            if (words_.empty() || words_.back().endsLine)
                words_.emplace_back();
            words_.back().endsLine = true;
        } else {
            while (end < all.size() && !EndsWord(all[end]) && !BeginsWord(all[end]))
                ++end;
            words_.push_back(
                {uint32_t(at), uint32_t(end - at), lead, measure.WidthOf(all.substr(at, end - at))});
        }
        lead = 0;
    }
}

float cTextLines::GetIndent(size_t firstWord) const
{
    return firstWord == 0 || words_[firstWord - 1].endsLine ? words_[firstWord].lead : 0;
}

void cTextLines::Wrap(int width)
{
    lines_.clear();
    float x = 0;
    bool isNewLine = true;
    for (size_t i = 0; i < words_.size(); ++i) {
        const sTextWord &word = words_[i];
        x += word.lead + word.width;
        if (isNewLine || x > float(width)) {
            lines_.push_back(i);
            x = GetIndent(i) + word.width;
        }
        isNewLine = word.endsLine;
    }
}

std::vector<cTextLines::sPiece> cTextLines::GetLine(size_t line) const
{
    const size_t first = lines_[line];
    const size_t end = line + 1 < lines_.size() ? lines_[line + 1] : words_.size();
    std::vector<sPiece> pieces;
    float x = 0;
    for (size_t i = first; i < end; ++i) {
        x += i == first ? GetIndent(i) : words_[i].lead;
        pieces.push_back({int(x), std::u16string_view(text_).substr(words_[i].start, words_[i].length)});
        x += words_[i].width;
    }
    return pieces;
}

} // namespace tessaro
