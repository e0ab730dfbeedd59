/*
 * Breaks text into lines that fit a width, and shortens a single text with dots. WrapText sets up
 * a cWrapper, which cuts the text into words, gathers them in line_ and turns each finished line
 * into positioned pieces. Widths are summed up in pixels and become units when a line ends, while
 * heights are in units throughout. Words and pieces point into the caller's text, so it must
 * outlive the result.
 */
#include "gui/draw/text_layout.h"

#include "gui/draw/canvas.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr std::u16string_view kDots = u"...";
constexpr char16_t kRightToLeftMark = u'\u200F';

constexpr bool IsRightToLeft(char16_t c)
{
    return (c >= 0x0590 && c <= 0x08FF) || (c >= 0xFB1D && c <= 0xFDFF) || (c >= 0xFE70 && c <= 0xFEFC);
}

// How many characters fit; never a part of one.
size_t CountFitting(const std::vector<int> &ends, int width)
{
    // An end exactly at the width still fits: with ends at 5, 11 and 16, a width of 11 holds two.
    // The ends must ascend.
    return size_t(std::ranges::upper_bound(ends, width) - ends.begin());
}

constexpr bool IsSpacing(char16_t c) { return c <= u' '; }
// The ideographic comma and full stop. A line may break behind them, though no blank follows.
constexpr bool EndsWord(char16_t c) { return c == u'\u3001' || c == u'\u3002'; }

// From left to right it counts in pixels: the rounding of units would add up along a line.
class cWrapper {
public:
    cWrapper(const cFont &font, int width, eAlign align, int lineStep)
        : font_(font.GetLetters()), width_(cCanvas::GetScale().ToThickness(width)), align_(align),
          height_(font.Height()), lineStep_(lineStep), blankWidth_(font_.Measure(u" ").width)
    {
    }

    sWrappedText Wrap(std::u16string_view text);

private:
    struct sWord {
        std::u16string_view text;
        int blanks; // between it and the word before
        int x;      // as long as the line is not stretched
    };

    void AddWord(std::u16string_view word, int blanks);
    void Place(std::u16string_view word, int blanks);
    void EndLine(bool isFull);

    const platform::cFont &font_;
    const int width_;
    const eAlign align_;
    const int height_; // of a line
    const int lineStep_;
    const int blankWidth_;

    std::vector<sWord> line_;
    int lineWidth_ = 0;
    int top_ = 0;
    sWrappedText wrapped_;
};

// Blanks are handed over with the word after them, so those at the end of a line vanish. A line
// feed ends even an empty line, which then takes up height, but one at the very end of the text
// adds no further line. The result is moved out, so a wrapper serves for one text.
sWrappedText cWrapper::Wrap(std::u16string_view text)
{
    int blanks = 0;
    for (size_t at = 0; at < text.size();) {
        if (text[at] == u'\n') {
            EndLine(false);
            blanks = 0;
            ++at;
        } else if (IsSpacing(text[at])) {
            // Other control characters, such as a carriage return, count as one blank.
            blanks += text[at] == u'\t' ? 4 : 1;
            ++at;
        } else {
            size_t end = at + 1;
            while (end < text.size() && !IsSpacing(text[end]) && !EndsWord(text[end - 1]))
                ++end;
            AddWord(text.substr(at, end - at), blanks);
            blanks = 0;
            at = end;
        }
    }
    if (!line_.empty())
        EndLine(false);
    return std::move(wrapped_);
}

void cWrapper::AddWord(std::u16string_view word, int blanks)
{
    for (;;) {
        const int width = font_.Measure(word).width;
        const int room = width_ - lineWidth_ - blanks * blankWidth_;
        if (width <= room)
            break;
        // Indentation is given up before a word is broken or moved on.
        if (line_.empty() && blanks > 0) {
            blanks = 0;
            continue;
        }
        // What no line can hold begins here, as far as there is room.
        size_t fitting = 0;
        if (width > width_) {
            const std::vector<int> ends = font_.GetCharExtents(word);
            // On an empty line at least the first character is placed, even if it is too wide;
            // otherwise the loop would never end. On a line already begun nothing may fit, and the
            // word then starts on the next one.
            fitting = CountFitting(ends, line_.empty() ? std::max(room, ends.front()) : room);
        }
        if (fitting == word.size())
            break;
        if (fitting > 0)
            Place(word.substr(0, fitting), blanks);
        EndLine(true);
        word.remove_prefix(fitting);
        blanks = 0;
    }
    Place(word, blanks);
}

void cWrapper::Place(std::u16string_view word, int blanks)
{
    const int x = lineWidth_ + blanks * blankWidth_;
    // The first word's indentation goes into x but not into its blanks, so stretching leaves it
    // alone.
    line_.push_back({word, line_.empty() ? 0 : blanks, x});
    lineWidth_ = x + font_.Measure(word).width;
}

void cWrapper::EndLine(bool isFull)
{
    const int room = std::max(width_ - lineWidth_, 0);
    int blanks = 0;
    bool isPlain = true;
    for (const sWord &word : line_) {
        blanks += word.blanks;
        isPlain = isPlain && std::ranges::none_of(word.text, IsRightToLeft);
    }
    // The last line of a paragraph is not stretched. The check for blanks also keeps the division
    // below from dividing by zero.
    const bool isStretched = align_ == eAlign::Justified && isFull && isPlain && blanks > 0;
    const int left = align_ == eAlign::Centre ? room / 2 : align_ == eAlign::Right ? room : 0;

    int blanksBefore = 0;
    for (const sWord &word : line_) {
        blanksBefore += word.blanks;
        // Rounds from the start of the line, so the last word ends exactly at the margin: 10 spare
        // pixels over three blanks move the words by 0, 3, 6 and 10.
        const int x = left + word.x + (isStretched ? room * blanksBefore / blanks : 0);
        std::vector<sWrappedText::sPiece> &pieces = wrapped_.pieces;
        // Words with nothing but one blank between them are one text: only then can those that are read from
        // right to left change their places.
        if (&word != &line_.front() && !isStretched && word.blanks <= 1 &&
            (word.blanks == 0 || word.text.data()[-1] == u' ')) {
            // Extends the last piece over the blank to the end of this word. The first word of a
            // line starts its own piece, so this one is of the same line.
            const char16_t *start = pieces.back().text.data();
            pieces.back().text = {start, size_t(word.text.data() + word.text.size() - start)};
        } else {
            pieces.push_back({{cCanvas::GetScale().ToUnits(x), top_}, word.text});
        }
    }
    wrapped_.size.width =
        std::max(wrapped_.size.width, cCanvas::GetScale().ToCoveringUnits(isStretched ? width_ : lineWidth_));
    wrapped_.size.height = top_ + height_;
    top_ += lineStep_;
    line_.clear();
    lineWidth_ = 0;
}

} // namespace

_guardchar<char16_t> CutToWidth(const cFont &font, std::u16string_view text, int width)
{
    if (font.Measure(text).width <= width)
        return _guardchar<char16_t>(text);
    const std::vector<int> ends = font.GetCharExtents(text);
    int room = width - font.Measure(kDots).width;
    // Retries with less room until text and dots fit together. If not even the dots fit, the
    // answer is empty.
    while (room >= 0) {
        const size_t fitting = CountFitting(ends, room);
        _guardchar<char16_t> cut(text.substr(0, fitting));
        // The end of what is read from right to left is on its left side.
        const bool endsLeft = fitting > 0 && IsRightToLeft(cut.back());
        cut += kDots;
        if (endsLeft)
            cut += kRightToLeftMark;
        // Letters that were joined may be wider where they are cut.
        const int tooMuch = font.Measure(cut).width - width;
        if (tooMuch <= 0)
            return cut;
        // Drops at least one more character each time. With ends at 12, 25 and 40 and a result 2
        // too wide, the room becomes 38, which holds two.
        room = std::min(room, fitting > 0 ? ends[fitting - 1] : 0) - tooMuch;
    }
    return {};
}

// A line feed at the end adds no empty line, but one in between does: "a\n" gives one line,
// "a\n\nb" three, and an empty text none.
std::vector<_guardchar<char16_t>> SplitIntoLines(std::u16string_view text)
{
    std::vector<_guardchar<char16_t>> lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find(u'\n'), text.size());
        lines.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

sWrappedText WrapText(const cFont &font, std::u16string_view text, int width, eAlign align, double spacing)
{
    // Cut to whole units: 13 x 1.2 gives 15. Below, a minimum of 1 keeps lines from falling on top
    // of each other.
    const int lineStep = int(font.Height() * (spacing > 0 ? spacing : GetUiLineSpacing()));
    return cWrapper(font, width, align, std::max(lineStep, 1)).Wrap(text);
}

} // namespace tessaro
