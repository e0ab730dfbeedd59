/*
 * Checks a one-line text field: typing, selecting, the clipboard, the mouse, scrolling and
 * numbers. Most tests go through After, which sets a text, types keys and answers the text and its
 * selection as one string. The field has the focus from the start, so the keys reach it without a
 * click. Reading it waits for the keys to be handled first and then looks at it through Call.
 */
#include "gui/controls/fields/edit_child.h"

#include "base/text/utf8.h"
#include "gui/draw/theme.h"
#include "gui/stage.h"

namespace tessaro {
namespace {

// Keys by their places: AC01 is A, AB02 X, AB03 C, AB04 V.
class Edits : public Stage {
protected:
    // The field is a member with an initialiser, so it is on the stage before this body runs.
    Edits() { edit.RequestFocus(); }

    // The text after the keys, with what is selected behind a bar.
    std::string After(std::u16string_view text, const std::string &keys)
    {
        Call([&] { edit.SetEditText(text); });
        screen.Type(keys);
        return Shown();
    }
    std::string Shown()
    {
        // Without this wait the text could be read before the last keys have arrived.
        Settle();
        std::string shown;
        Call([&] { shown = WideToHostText(edit.GetText()) + "|" + WideToHostText(edit.GetSelectedText()); });
        return shown;
    }
    std::u16string Clipboard()
    {
        std::u16string text;
        Call([&] { text = stage.PasteClipboardText().value_or(u""); });
        return text;
    }
    // Before so many characters of a text.
    sPoint PointOf(std::u16string_view text, size_t index)
    {
        // The text begins 3 pixels inside the field, whose left edge is at 10, and y 20 is its
        // middle.
        return {13 + CreateNormalFont()->Measure(text.substr(0, index)).width, 20};
    }

    cEditChild &edit = stage.AddAnchoredChild(std::make_unique<cEditChild>(), {10, 10, 200, 20});
};

TEST_F(Edits, FollowTheKeys)
{
    const struct {
        std::u16string_view text;
        const char *keys;
        const char *shown;
    } kCases[] = {
        {u"bc", "AC01 END AC01 LEFT BKSP", "aba|"},
        {u"abc", "BKSP DELE DOWN DELE UP AB02", "xbc|"},
        {u"0123456", "RGHT RGHT LFSH+RGHT LFSH+RGHT LFSH+RGHT LFSH+LEFT", "0123456|23"},
        {u"0123456", "END LEFT LEFT LFSH+END LFSH+LEFT LFSH+LEFT LFSH+LEFT LFSH+LEFT", "0123456|34"},
        {u"0123", "RGHT LFSH+END AC01", "0a|"},
        {u"0123", "LCTL+AC01 LEFT", "0123|"},
        {u"one  two", "LCTL+RGHT LCTL+LFSH+RGHT", "one  two|  "},
        {u"one  two", "END LCTL+LFSH+LEFT BKSP", "one  |"},
        {u"ab", "LFSH+RGHT LCTL+AB02 END LCTL+AB04 LCTL+AB04", "baa|"},
        {u"ab", "LCTL+AC01 LCTL+INS END LFSH+INS", "abab|"},
        {u"ab", "LFSH+RGHT LFSH+DELE END LFSH+INS", "ba|"},
        {u"a\U0001F600b\U0001F600", "RGHT DELE END BKSP", "ab|"},
        {u"\U0001F600b", "LFSH+RGHT", "\U0001F600b|\U0001F600"},
    };
    Run([&] {
        for (const auto &[text, keys, shown] : kCases)
            EXPECT_EQ(After(text, keys), shown) << keys;
    });
}

TEST_F(Edits, TellOfEnterEscapeAndTheFocus)
{
    stage.AddAnchoredChild(std::make_unique<cEditChild>(), {10, 40, 200, 20});
    Run([&] {
        TakeActions();
        // The first ESC just drops the selection and posts nothing; without a selection, ESC posts
        // the 7 below.
        EXPECT_EQ(After(u"abc", "LCTL+AC01 ESC"), "abc|");
        EXPECT_EQ(TakeActions(), "");
        screen.Type("ESC RTRN TAB");
        EXPECT_EQ(TakeActions(), "7 6 8 1");
        // Coming back to the field with a key selects all of its text.
        EXPECT_EQ(After(u"abc", "LFSH+TAB"), "abc|abc");
    });
}

TEST_F(Edits, TakeNoMoreThanFitsAndOneLineOfIt)
{
    Run([&] {
        // The field takes 256 units by default, so the a fits and the x does not. A longer text
        // set from code is kept whole, but nothing can be typed into it.
        EXPECT_EQ(After(std::u16string(255, u'.'), "AC01 AB02"), "a" + std::string(255, '.') + "|");
        EXPECT_EQ(After(std::u16string(300, u'.'), "AC01"), std::string(300, '.') + "|");
        const auto pasted = [&](std::u16string_view clipboard) {
            Call([&] {
                edit.ReserveText(5);
                stage.CopyTextToClipboard(clipboard);
            });
            return After(u"abc", "RGHT LCTL+AB04");
        };
        // Pasting stops at the line break. With room for 5, "a123bc" loses its c, and of "123456"
        // four digits fit behind the a. An emoji that would fit just by half is left out, which
        // makes room for the b.
        EXPECT_EQ(pasted(u"1\r\n2"), "a1bc|");
        EXPECT_EQ(pasted(u"123"), "a123b|");
        EXPECT_EQ(pasted(u"123456"), "a1234|");
        EXPECT_EQ(pasted(u"123\U0001F600"), "a123b|");
    });
}

TEST_F(Edits, KeepWhatIsReadOnlyAndWhatIsSecret)
{
    Run([&] {
        Call([&] { edit.SetReadOnly(true); });
        // Keys still move the caret and select; cutting copies "bc" but removes nothing.
        EXPECT_EQ(After(u"abc", "AC01 DELE RGHT BKSP LFSH+END LCTL+AB02 LCTL+AB04"), "abc|bc");
        EXPECT_EQ(Clipboard(), u"bc");
        Call([&] { edit.SetReadOnlySelectable(false); });
        EXPECT_EQ(After(u"abc", "LFSH+END"), "abc|");

        Call([&] {
            edit.SetReadOnly(false);
            edit.SetMasked(true);
        });
        // The masked text is cut without reaching the clipboard, which still holds "bc" from
        // before.
        EXPECT_EQ(After(u"secret", "LCTL+AC01 LCTL+AB03 LCTL+AB02"), "|");
        EXPECT_EQ(Clipboard(), u"bc");
        Call([&] {
            // The text is empty now, but its pointer still leads to the six units that held it,
            // and these must have been overwritten with zeros.
            const char16_t *buffer = edit.GetTextView().data();
            EXPECT_EQ(std::u16string_view(buffer, 6), std::u16string(6, 0));
        });
    });
}

TEST_F(Edits, FollowTheMouse)
{
    const std::u16string_view text = u"one two three";
    edit.SetEditText(text);
    Run([&] {
        MoveTo(PointOf(text, 2));
        screen.HoldButton(1, true);
        MoveTo(PointOf(text, 6));
        // Units 2 to 5 lie between the two points. Dragging on beyond the field extends the
        // selection to the end of the text.
        EXPECT_EQ(Shown(), "one two three|e tw");
        MoveTo({390, 200});
        screen.HoldButton(1, false);
        EXPECT_EQ(Shown(), "one two three|e two three");
        EXPECT_TRUE(Eventually([&] { // a loaded machine may take two clicks for single ones
            ClickAt(PointOf(text, 5));
            screen.Click();
            return Shown() == "one two three|two";
        }));
    });
}

TEST_F(Edits, ScrollToTheCaret)
{
    // The theme keeps red and blue the other way round from what ColourAt reads.
    const uint32_t selected = WithRedAndBlueSwapped(GetUiTheme().GetColour(kSelectedEditFill));
    Run([&] {
        // The spaces at the end are selected, so near the right edge the bare fill shows without
        // any letter in it. The click there then puts the caret at the very end, which the a
        // proves.
        After(std::u16string(200, u'W') + u"    ", "END LCTL+LFSH+LEFT");
        EXPECT_TRUE(Eventually([&] { return ColourAt({203, 20}) == selected; }));
        ClickAt({207, 20});
        screen.Type("AC01");
        EXPECT_TRUE(Shown().ends_with("W    a|"));
    });
}

TEST(EditNumbers, AreWrittenAndRead)
{
    cEditChild edit;
    // A text that is no number, the empty one included, reads as -1; spaces in front and the 0x
    // form are understood.
    EXPECT_EQ(edit.GetNumber(), -1);
    edit.SetNumber(4096, true);
    EXPECT_EQ(edit.GetText(), u"0x1000");
    edit.SetNumber(1234567, false, u' ');
    EXPECT_EQ(edit.GetText(), u"1 234 567");
    edit.SetEditText(u" 0x1000");
    EXPECT_EQ(edit.GetNumber(), 4096);
    edit.SetEditText(u"none");
    EXPECT_EQ(edit.GetNumber(), -1);
}

} // namespace
} // namespace tessaro
