/*
 * Measures and draws text with fonts and checks the widths and the pixels that result. No stored
 * pictures are needed: sDrawn makes a surface as large as the font says the text is, draws on it,
 * and the tests compare two such drawings or count the gaps between the letters. What is expected
 * of a script thus rests on its rules for joining and order, not on the shapes of one font.
 */
#include "platform/surface.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace tessaro::platform {
namespace {

// Passes on the null that cFont::Make gives for a height of 0, so the tests that dereference the
// result at once ask for usable sizes.
std::shared_ptr<const cFont> MakeFont(double width, int height, bool isBold = false)
{
    return cFont::Make({.face = u"Tahoma", .height = height, .width = width, .isBold = isBold});
}

// A text in black on white, with room around it.
struct sDrawn {
    static constexpr int kMargin = 10;

    // The surface is as large as the text measures, plus 10 pixels on each side. A font that
    // measured too little would lose ink at the right edge.
    sDrawn(const cFont &font, std::u16string_view text)
        : surface(cSurface::Make({font.Measure(text).width + 2 * kMargin, font.Height() + 2 * kMargin}))
    {
        surface->Fill(surface->Bounds(), surface->Bounds(), 0xFFFFFF);
        font.Draw(*surface, surface->Bounds(), {kMargin, kMargin}, text, 0);
    }

    std::vector<uint32_t> Pixels() const { return surface->Pixels(surface->Bounds()); }

    // How many gaps without ink there are between the first and the last column that has some.
    int Gaps() const
    {
        // Each run of equal columns becomes one character. Two separate letters give " # # ",
        // which has two '#' and so one gap, and a drawing without ink gives -1.
        std::string columns;
        for (int x = 0; x < surface->Size().width; ++x) {
            bool hasInk = false;
            // One byte of a pixel is enough for black on white. Columns with nothing darker than
            // 0xC0 count as empty, so that faint edges do not join two letters.
            for (int y = 0; y < surface->Size().height; ++y)
                hasInk |= (surface->Row(y)[size_t(x)] & 0xFF) < 0xC0;
            if (columns.empty() || (columns.back() == '#') != hasInk)
                columns += hasInk ? '#' : ' ';
        }
        return int(std::ranges::count(columns, '#')) - 1;
    }

    std::unique_ptr<cSurface> surface;
};

TEST(Font, HasTheHeightAndTheWidthThatWereAskedFor)
{
    constexpr std::u16string_view kAlphabet = u"abcdefghijklmnopqrstuvwxyz";
    for (const auto &[width, height] : {std::pair{5, 13}, {6, 16}, {8, 19}, {12, 19}}) {
        const sSize size = MakeFont(width, height)->Measure(kAlphabet);
        EXPECT_EQ(size.height, height);
        // The mean over the 26 letters may be off by 15 percent, so a width of 5 allows 4.25 to
        // 5.75.
        EXPECT_NEAR(size.width / 26.0, width, 0.15 * width);
    }
    EXPECT_EQ(MakeFont(5, 13)->Measure(u""), sSize{});
    EXPECT_EQ(MakeFont(5, 0), nullptr);
}

TEST(Font, MeasuresAPartAsItMeasuresTheWhole)
{
    const auto font = MakeFont(5, 13);
    // AV and fi would be kerned or joined in print. The last one has accents of their own.
    for (const std::u16string_view text :
         {u"AVATAR fi.txt", u"Восстановление", u"我的照片.jpg", u"e\u0301te\u0301"}) {
        const std::vector<int> ends = font->GetCharExtents(text);
        ASSERT_EQ(ends.size(), text.size());
        // The end of a character must equal the width of the text up to it. Kerning or a joined fi
        // would make the start of a text measure differently from the same characters within the
        // whole.
        for (size_t i = 0; i < text.size(); ++i)
            EXPECT_EQ(ends[i], font->Measure(text.substr(0, i + 1)).width);
    }
}

TEST(Font, GivesTheEndsOfCharactersInAnyText)
{
    const auto font = MakeFont(5, 13);
    // Holds surrogates without their partner, a zero, a line break and an override to
    // right-to-left. The last surrogate stands at the very end, where a search for its partner
    // would leave the text.
    const std::u16string broken{u'a', char16_t(0xDC00), char16_t(0xD83D), u'\0', u'\n', char16_t(0x202E),
                                u'b', char16_t(0xD83D)};
    for (const std::u16string_view text :
         {std::u16string_view(u"صور 2024 (نسخة).jpg"), std::u16string_view(u"क्षेत्र ज्ञान"),
          std::u16string_view(u"a👩‍💻b👍🏽🇩🇪"), std::u16string_view(broken)}) {
        const std::vector<int> ends = font->GetCharExtents(text);
        ASSERT_EQ(ends.size(), text.size());
        EXPECT_TRUE(std::ranges::is_sorted(ends));
        EXPECT_EQ(ends.back(), font->Measure(text).width);
        EXPECT_GT(ends.front(), 0);
    }
}

TEST(Font, JoinsLettersWhereTheScriptDoes)
{
    const auto font = MakeFont(6, 16);
    // A word whose letters join is one run of ink. The zero-width non-joiner in the next line
    // parts three letters and so makes two gaps.
    EXPECT_EQ(sDrawn(*font, u"سلسلة").Gaps(), 0);
    EXPECT_EQ(sDrawn(*font, u"س\u200Cل\u200Cس").Gaps(), 2);
    EXPECT_EQ(sDrawn(*font, u"नमन").Gaps(), 0);
    EXPECT_EQ(sDrawn(*font, u"பு").Gaps(), 0); // with its mark, which some fonts with the letter lack
    EXPECT_EQ(sDrawn(*font, u"e\u0301").Pixels(), sDrawn(*font, u"é").Pixels());
}

TEST(Font, PutsRightToLeftTextInItsOrder)
{
    const auto font = MakeFont(6, 16);
    const std::u16string leftToRight = u"\u202D"; // has letters stand as they come
    // The Hebrew letters are reversed while .txt stays at the right, so the line as a whole runs
    // left to right although it starts with Hebrew. Equal pixels also mean that the override takes
    // up no width.
    EXPECT_EQ(sDrawn(*font, u"אבג.txt").Pixels(), sDrawn(*font, leftToRight + u"גבא.txt").Pixels());
    // Without this, a font that draws the same box for each Hebrew letter would pass the check
    // above.
    EXPECT_NE(sDrawn(*font, u"אבג").Pixels(), sDrawn(*font, u"גבא").Pixels());
}

TEST(Font, FindsCharactersOfEveryScript)
{
    for (const bool isBold : {false, true}) {
        const auto font = MakeFont(6, 16, isBold);
        // U+10FFFE is a noncharacter, so its drawing shows what stands in for a character that was
        // not found.
        const std::vector<uint32_t> missing = sDrawn(*font, u"\U0010FFFE").Pixels();
        for (const char16_t *text :
             {u"Ж", u"ق", u"ह", u"ไ", u"த", u"我", u"の", u"한", u"𓀀", u"❤️", u"😀"})
            EXPECT_NE(sDrawn(*font, text).Pixels(), missing);
    }
    bool hasColour = false;
    // Black blended evenly with white is grey, with red equal to blue. Red that is over 100 above
    // blue points to a glyph with colours of its own.
    for (const uint32_t pixel : sDrawn(*MakeFont(6, 16), u"😀").Pixels())
        hasColour |= (pixel >> 16 & 0xFF) > (pixel & 0xFF) + 100;
    EXPECT_TRUE(hasColour);
}

TEST(Font, DrawsWithinTheClipAndTheLine)
{
    const auto font = MakeFont(6, 16);
    const auto surface = cSurface::Make({60, 40});
    const std::u16string_view tall = u"Ẫ̂͂ỴŶg̰";
    font->Draw(*surface, surface->Bounds(), {2, 10}, tall, 0xFFFFFF);
    // Colours are given with red in the lowest byte but stored with it in the third. The
    // background is thus red, and white letters on it leave the red byte at 0xFF, which lets one
    // mask test both.
    font->Draw(*surface, cRegion(sRect{0, 12, 5, 14}), {0, 10}, u"WWWWW", 0xFFFFFF, 0x0000FF);
    for (int y = 0; y < 40; ++y) {
        for (int x = 0; x < 60; ++x) {
            const bool isFilled = (surface->Row(y)[size_t(x)] & 0xFF0000) == 0xFF0000;
            // A line of height 16 drawn at 10 owns the rows 10 to 25, and the stacked accents must
            // be cut off outside them. Rows within the line are checked just inside the small
            // clip, as the first text may have inked the others.
            if (y < 10 || y >= 26) {
                EXPECT_EQ(surface->Row(y)[size_t(x)], 0U);
            } else if (x < 5 && y >= 12 && y < 14) {
                EXPECT_TRUE(isFilled);
            }
        }
    }
}

} // namespace
} // namespace tessaro::platform
