/*
 * Tests how text is cut, wrapped and aligned, and which fonts and paragraph settings a language
 * gets. Lines turns the positioned pieces of WrapText into plain strings that the wrapping tests
 * compare, while the alignment test reads the x of the pieces itself. Widths are measured with the
 * same font that does the layout, so the expected breaks do not depend on the exact width of its
 * characters.
 */
#include "gui/draw/text_layout.h"

#include "base/text/utf8.h"
#include "gui/draw/fonts.h"
#include "gui/language/language.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

const cFont &Font() { return *GetFont(5, 13); }

std::vector<std::u16string> Lines(std::u16string_view text, int width, eAlign align = eAlign::Left)
{
    std::vector<std::u16string> lines;
    // A first piece at y 0 differs from -1 and so opens a line before lines.back() is used. Pieces
    // at the same y are joined with a bar, and a line without pieces, such as an empty one, does
    // not appear.
    int y = -1;
    for (const sWrappedText::sPiece &piece : WrapText(Font(), text, width, align).pieces) {
        if (piece.at.y != y)
            lines.emplace_back();
        else
            lines.back() += u'|';
        y = piece.at.y;
        lines.back() += piece.text;
    }
    return lines;
}

using cLines = std::vector<std::u16string>;

TEST(TextLayout, CutsBetweenCharactersAndNeverWithinOne)
{
    // The accented letter takes 2 code units and the joined picture 5, so a cut may keep 0, 2, or
    // 7 and more of them.
    const std::u16string_view text = u"e\u0301👩‍💻фото.jpg";
    for (int width = 0; width <= Font().Measure(text).width; ++width) {
        std::u16string cut = CutToWidth(Font(), text, width);
        EXPECT_LE(Font().Measure(cut).width, width);
        if (cut.ends_with(u"..."))
            cut.resize(cut.size() - 3);
        // The accent and all parts of the second picture stay with their first one.
        EXPECT_TRUE(cut.size() == 0 || cut.size() == 2 || cut.size() >= 7) << cut.size();
    }
    EXPECT_EQ(CutToWidth(Font(), text, Font().Measure(text).width), text);
}

TEST(TextLayout, BreaksLinesAtBlanksAndLineFeeds)
{
    const int width = Font().Measure(u"one two").width;
    EXPECT_EQ(Lines(u"one two three\n\nfour", width), (cLines{u"one two", u"three", u"four"}));
    EXPECT_EQ(Lines(u"one\ttwo", 2 * width), (cLines{u"one|two"}));
    EXPECT_EQ(Lines(u"one two", width - 1), (cLines{u"one", u"two"}));
    // With spacing 2 the three lines, the empty one included, start at 0, 26 and 52, and the last
    // adds its own 13, which makes 65.
    EXPECT_EQ(WrapText(Font(), u"one\n\ntwo", width, eAlign::Left, 2).size.height, 4 * 13 + 13);
    EXPECT_EQ(Lines(u"", width), cLines{});
}

TEST(TextLayout, BreaksWordsThatAreWiderThanALine)
{
    const std::u16string_view name = u"IMG_20240131_235959_edited_final_copy.jpeg";
    for (const int width : {0, 1, 7, 50, 100}) {
        std::u16string all;
        for (const std::u16string &line : Lines(name, width)) {
            // A line takes at least one character even when the width is 0, as the text could not
            // be laid out otherwise.
            EXPECT_TRUE(line.size() == 1 || Font().Measure(line).width <= width);
            all += line;
        }
        EXPECT_EQ(all, name);
    }
    // It begins behind what stands before it.
    EXPECT_TRUE(Lines(u"in " + std::u16string(name), 100).front().starts_with(u"in IMG"));
    // Chinese and Japanese break behind their stops first.
    const int width = Font().Measure(u"保存しました。").width;
    EXPECT_EQ(Lines(u"保存しました。次へ、", width + 5), (cLines{u"保存しました。", u"次へ、"}));
}

TEST(TextLayout, AlignsLines)
{
    const std::u16string_view text = u"aa bb cc dd";
    // The third word ends 5 pixels short of the width, and dd goes to the next line. Right
    // alignment puts all 5 in front, centring puts 5 / 2 = 2, and justifying spreads them between
    // the words but starts the last line at 0.
    const int width = Font().Measure(u"aa bb cc").width + 5;
    const auto justified = WrapText(Font(), text, width, eAlign::Justified).pieces;
    ASSERT_EQ(justified.size(), 4u);
    EXPECT_EQ(justified[2].at.x + Font().Measure(u"cc").width, width);
    EXPECT_EQ(justified[3].at.x, 0);
    EXPECT_EQ(WrapText(Font(), text, width, eAlign::Right).pieces[0].at.x, 5);
    EXPECT_EQ(WrapText(Font(), text, width, eAlign::Centre).pieces[0].at.x, 2);
}

TEST(Fonts, AreSharedAndFitTheLanguage)
{
    // Pointers are compared: equal settings must give the same font object.
    EXPECT_EQ(GetFont(5, 13, {.isBold = true}), GetFont(5, 13, {.isBold = true}));
    EXPECT_NE(GetFont(5, 13, {.isBold = true}), GetFont(5, 13, {.isBold = true, .isUnderlined = true}));
    struct sCase {
        std::u16string_view face;
        int height;
        bool isBold;
        // The height of the font that results. Meiryo and the two Microsoft faces get more than
        // was asked, such as 18 for 13, while PMingLiU and SimSun keep 13.
        int made;
    };
    for (const auto &[face, height, isBold, made] : {sCase{u"Meiryo", 13, false, 18},
                                                     {u"Meiryo", 15, false, 19},
                                                     {u"Meiryo", 16, false, 20},
                                                     {u"Meiryo", 20, false, 22},
                                                     {u"Microsoft YaHei", 13, true, 19},
                                                     {u"Microsoft YaHei", 20, true, 22},
                                                     {u"Microsoft JhengHei", 13, false, 17},
                                                     {u"Microsoft JhengHei", 20, false, 23},
                                                     {u"PMingLiU", 13, false, 13},
                                                     {u"SimSun", 13, false, 13}}) {
        const cFont *font =
            GetCachedFont({.face = std::u16string(face), .height = height, .width = 6, .isBold = isBold});
        EXPECT_EQ(font->Height(), made) << WideToHostText(face) << height;
    }

    // The language goes first, as ChooseUiFontForLanguage takes none and works with the current
    // one.
    SwitchUiLanguage(kJapanese);
    ChooseUiFontForLanguage();
    EXPECT_EQ(GetUiParagraphAlignment(), eAlign::Left);
    EXPECT_EQ(GetUiFontFace(), u"Meiryo");
    EXPECT_EQ(GetUiLineSpacing(), 0.9);
    SwitchUiLanguage(kRussian);
    ChooseUiFontForLanguage();
    EXPECT_EQ(GetUiParagraphAlignment(), eAlign::Justified);
    EXPECT_EQ(GetUiFontFace(), u"Tahoma");
    EXPECT_EQ(GetUiLineSpacing(), 1.2);
}

} // namespace
} // namespace tessaro
