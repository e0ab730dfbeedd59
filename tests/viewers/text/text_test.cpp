#include "base/text/code_pages.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/draw/fonts.h"
#include "support/pictures.h"
#include "viewers/text/text_content.h"
#include "viewers/text/text_viewer.h"
#include "viewers/viewer_stage.h"

namespace tessaro {
namespace {

TEST(TextContent, TellsTextFromOtherBytes)
{
    const std::string longest(511, 'x');
    std::string russian;
    std::string chinese;
    for (int i = 0; i < 600; ++i) {
        russian += i < 511 ? "д" : "";
        chinese += "漢";
    }
    const std::pair<std::string, std::string> cases[] = {
        {"a", "8-bit a"},
        {"a\tb\r\n\f\xFF", "8-bit a\tb\r\n\f\xFF"},
        {"\xEF\xBB\xBFhi", "UTF-8 hi"},
        {Literal("\xFF\xFEh\0i\0\0\0\0\0?"), "UTF-16 hi"},
        {Literal("\xFE\xFF\0h\0i"), "UTF-16 hi"},
        {Literal("\xFF\xFEh\0\x1A\0"), "none"},
        {Literal("\xFF\xFEh\0\xFF\xFF"), "none"},
        {longest + " " + longest, "8-bit " + longest + " " + longest},
        {longest + "x", "none"},
        {russian, "8-bit " + russian},
        {russian + "д", "none"},
        {chinese, "8-bit " + chinese},
        {Literal("hi\0\0"), "8-bit hi"},
        {Literal("hi\0!"), "none"},
        {Literal("\0\0"), "none"},
        {"hi\x1A", "8-bit hi"},
        {Literal("hi\x1A\0"), "8-bit hi"},
        {"hi\x1A!", "none"},
        {"hi\x01", "none"},
    };
    for (const auto &[bytes, expected] : cases) {
        const std::optional<sTextContent> text = DetectTextContent(*StreamOf(bytes), SIZE_MAX);
        const std::string found = !text ? "none"
                                  : !text->wide.empty()
                                      ? "UTF-16 " + WideToMultiByteText(text->wide, kUtf8CodePage)
                                      : (text->hasUtf8Signature ? "UTF-8 " : "8-bit ") + text->bytes;
        EXPECT_EQ(found, expected);
    }
    EXPECT_TRUE(DetectTextContent(*StreamOf("hi\x01"), 2));
}

// With blanks where the font has room for them, and '|' behind each line.
std::u16string Picture(const cTextLines &lines)
{
    std::u16string all;
    for (size_t i = 0; i < lines.GetLineCount(); ++i) {
        std::u16string line;
        for (const auto &[x, text] : lines.GetLine(i)) {
            line.resize(size_t(x / GetPlainTextFont().Measure(u" ").width), u' ');
            line += text;
        }
        all += line + u'|';
    }
    return all;
}

TEST(TextLines, WrapsBetweenWords)
{
    const std::pair<const char16_t *, const char16_t *> cases[] = {
        {u"", u""},
        {u"a\tb", u"a    b|"},
        {u"a\n\nb\n\n\nc\n", u"a||b|||c|"},
        {u"a \r\nb\rc \fd", u"a|b|c|d|"},
        {u"12345 7890 12345 78901", u"12345 7890|12345|78901|"},
        {u"  one two three\n  four", u"  one two|three|  four|"},
        {u"a 12345678901234 b", u"a|12345678901234|b|"},
    };
    for (const auto &[text, expected] : cases) {
        cTextLines lines;
        lines.SetText(text, GetPlainTextFont());
        lines.Wrap(10 * GetPlainTextFont().Measure(u" ").width);
        EXPECT_EQ(Picture(lines), expected);
    }
}

TEST(TextLines, WrapsChineseAndJapaneseBeforeAnyLetter)
{
    const cFont &font = GetPlainTextFont();
    cTextLines lines;
    lines.SetText(u"Tessaro漢字かな、カタカナ。漢字 end", font);
    lines.Wrap(font.Measure(u"漢、").width);
    std::u16string words;
    for (size_t i = 0; i < lines.GetLineCount(); ++i) {
        for (const auto &piece : lines.GetLine(i))
            words += std::u16string(piece.text) + u'|';
    }
    EXPECT_EQ(words, u"Tessaro|漢|字|か|な、|カ|タ|カ|ナ。|漢|字|end|");
    EXPECT_GT(lines.GetLineCount(), 5u);
}

TEST(TextLines, KeepsColumnsAndTheBlankBehindALongWordOnADenseScreen)
{
    cCanvas::SetScale(cScale(120));
    const cFont &font = *GetCachedFont({.face = u"Courier New", .height = 15, .width = 7});
    cTextLines lines;
    lines.SetText(u"a b c d e f g h i j k l m n o p q r s t |\n123456789012345678901234567890123456789 |",
                  font);
    lines.Wrap(1000);
    const int column = lines.GetLine(0).back().x;
    EXPECT_EQ(lines.GetLine(1).back().x, column);
    EXPECT_GT(column, font.Measure(lines.GetLine(1).front().text).width);
    cCanvas::SetScale(cScale());
}

using TextViewer = ViewerStage;

TEST_F(TextViewer, ScrollsByKeys)
{
    auto &viewer = stage.AddAnchoredChild(std::make_unique<cSiTextViewer>(), {0, 0, -1, -1});
    const cSiTextViewerPanel &panel = viewer.GetPanel();
    Run([&] {
        Call([&] { viewer.SetWideText(std::u16string(100, u'\n')); });
        screen.Type("TAB PGDN");
        EXPECT_TRUE(Until([&] { return panel.GetScrollY() == panel.GetHeight(); }));
        screen.Type("END UP");
        EXPECT_TRUE(Until([&] { return panel.GetScrollY() > panel.GetContentHeight() - 2 * kSize.height; }));
        ClickAt({10, 10});
        screen.Type("HOME");
        EXPECT_TRUE(Until([&] { return panel.GetScrollY() == 0; }));
    });
}

TEST_F(TextViewer, OffersCodePagesOnlyForTextOfAnUnknownEncoding)
{
    auto &viewer = stage.AddAnchoredChild(std::make_unique<cSiTextViewer>(), {0, 0, -1, -1});
    Run([&] {
        const auto shows = [&](const char16_t *text) {
            return Until([&] { return Picture(viewer.GetPanel().GetLines()) == text; });
        };
        Call([&] { viewer.Set8BitText("\xD0\xB4\xD0\xB0", false); });
        EXPECT_TRUE(shows(u"да|"));
        cComboBoxChild *choice = Await<cComboBoxChild>();
        Call([&] { choice->SelectItem(FindCodePageIndex(1251), true); });
        EXPECT_TRUE(shows(u"РґР°|"));
        Call([&] { choice->SelectItem(FindCodePageIndex(kUtf8CodePage), true); });
        EXPECT_TRUE(shows(u"да|"));

        Call([&] {
            EXPECT_EQ(viewer.GetPanel().GetRect().bottom + 2, choice->GetRect().top);
            viewer.Set8BitText("a", true);
            EXPECT_FALSE(choice->IsVisible());
            viewer.SetWideText(u"");
            EXPECT_FALSE(choice->IsVisible());
            EXPECT_EQ(viewer.GetPanel().GetSize(), kSize);
            EXPECT_EQ(viewer.GetPanel().GetContentHeight(), 2);
        });
    });
}

} // namespace
} // namespace tessaro
