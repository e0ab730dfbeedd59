/*
 * Tests the combo box and the small number editor that pops up, with keys and mouse. InPopup does
 * one thing to open a list and another inside it, and State then tells the selection together with
 * the codes posted since the last look. A closed box, its open list and its text can differ, so
 * the tests compare them after each step. The number editor blocks its caller until it closes, so
 * a second thread plays the person.
 */
#include "gui/controls/fields/combo_box_child.h"

#include "gui/controls/fields/popup_edit_master.h"
#include "gui/popup_stage.h"

namespace tessaro {
namespace {

class ComboBoxes : public PopupStage {
protected:
    ComboBoxes()
    {
        // Added out of order on purpose: the tests below step through them as 10, 20, 30, by id
        // and not by time of adding.
        combo.AddItem(30, u"three");
        combo.AddItem(10, u"one", 111);
        combo.AddItem(20, u"two");
    }

    // The selection, and what was posted apart from the comings and goings of the focus.
    std::string State()
    {
        // For example, "10:6" says that item 10 is selected and one 6 was posted.
        std::string state = TakeActionsBut("18");
        Call([&] { state = std::to_string(combo.GetSelectedId()) + ":" + state; });
        return state;
    }

    cComboBoxChild &combo = stage.AddAnchoredChild(std::make_unique<cComboBoxChild>(), {10, 10, 150, 20});
};

TEST_F(ComboBoxes, ShowTheSelectedItem)
{
    // An id of -1 is refused, as GetSelectedId answers -1 when nothing is selected.
    EXPECT_FALSE(combo.AddItem(-1, u"none"));
    EXPECT_TRUE(combo.SelectItem(20));
    EXPECT_FALSE(combo.SelectItem(21));
    EXPECT_EQ(combo.GetText(), u"two");
    // Adding an id that exists replaces its text, and the box shows the new one at once because 20
    // is selected.
    combo.AddItem(20, u"a pair");
    EXPECT_EQ(combo.GetText(), u"a pair");
    EXPECT_EQ(combo.FindItem(10), 111);
    combo.Clear();
    EXPECT_EQ(combo.GetText(), u"");
    EXPECT_EQ(combo.GetSelectedId(), -1);
    EXPECT_EQ(combo.FindItem(10), std::nullopt);
}

TEST_F(ComboBoxes, WorkWithKeysAlone)
{
    cEditChild &next = stage.AddAnchoredChild(std::make_unique<cEditChild>(), {200, 10, 100, 20});
    Run([&] {
        screen.Type("TAB DOWN");
        // With nothing selected, DOWN on the closed box selects nothing.
        EXPECT_EQ(State(), "-1:");
        InPopup("FK04", "DOWN RTRN");
        EXPECT_EQ(State(), "10:6");
        // From 10, UP has nowhere to go, two DOWNs reach 20 and 30, and the third stays there.
        // Hence two 6s for five keys.
        screen.Type("UP DOWN DOWN DOWN LALT+UP");
        EXPECT_EQ(State(), "30:66");
        InPopup("LALT+DOWN", "RTRN");
        // Accepting the item that was selected already still posts a 6.
        EXPECT_EQ(State(), "30:6");
        InPopup("FK04", "UP ESC");
        EXPECT_EQ(State(), "30:");
        // Typing replaces the text but leaves 30 selected. RTRN gives the 6 and ESC the 7.
        screen.Type("LCTL+AC01 AC01 RTRN ESC TAB");
        EXPECT_EQ(State(), "30:67");
        Call([&] {
            EXPECT_EQ(combo.GetText(), u"a");
            EXPECT_TRUE(next.HasFocus());
        });
    });
}

TEST_F(ComboBoxes, OpenByTheirButtonOrAnywhereIfTheyAreNotEditable)
{
    Run([&] {
        ClickAt({50, 20});
        EXPECT_EQ(State(), "-1:");
        // The list opens below the box at y 30 with rows of 20 pixels, so y 60 is the second row,
        // item 20, and y 40 further down is the first, item 10.
        InPopup([&] { ClickAt({150, 20}); }, [&] { ClickAt({50, 60}); });
        EXPECT_EQ(State(), "20:6");

        Call([&] { combo.SetEditable(false); });
        InPopup([&] { ClickAt({50, 20}); }, [&] { ClickAt({50, 40}); });
        screen.Type("AC01");
        EXPECT_EQ(State(), "10:6");
        Call([&] { EXPECT_EQ(combo.GetText(), u"one"); });
    });
}

TEST_F(ComboBoxes, ScrollALongList)
{
    for (int id = 100; id < 130; ++id)
        combo.AddItem(id, u"more");
    Run([&] {
        screen.Type("TAB");
        InPopup("FK04", "PGDN PGUP RTRN");
        EXPECT_EQ(State(), "10:6");
        // Selecting from code posts nothing, so the click below the list must leave "129:" without
        // a 6.
        Call([&] { combo.SelectItem(129); });
        InPopup([&] { ClickAt({150, 20}); }, [&] { ClickAt({50, 30 + 105}); }); // below its end
        EXPECT_EQ(State(), "129:");
        // The list opens scrolled to the selected last item, and this click meets the row before
        // it.
        InPopup([&] { ClickAt({150, 20}); }, [&] { ClickAt({50, 30 + 70}); });
        EXPECT_EQ(State(), "128:6");
        for (const auto &[keys, state] :
             {std::pair("HOME RTRN", "10:6"), {"END UP RTRN", "128:6"}, {"HOME PGDN PGUP RTRN", "10:6"}}) {
            InPopup("FK04", keys);
            EXPECT_EQ(State(), state);
        }
    });
}

class PopupEditors : public PopupStage {
protected:
    // What becomes of 42; nothing when it is not accepted.
    std::optional<int64_t> Edit(const std::function<void()> &act)
    {
        int64_t value = 42;
        bool isAccepted = false;
        // EditNumber keeps the Call below busy until the editor closes, so the person acts from a
        // thread of their own. Nothing is needed to open it, hence the empty first step.
        std::thread person([&] { InPopup([] {}, act); });
        Call([&] {
            isAccepted = cPopupEditMaster::EditNumber(stage, {kCorner.x + 50, kCorner.y + 50}, value, 0, 999,
                                                      0xFFFFFF);
        });
        person.join();
        EXPECT_TRUE(isAccepted || value == 42);
        return isAccepted ? std::optional(value) : std::nullopt;
    }
};

TEST_F(PopupEditors, ChangeANumberOnlyWhenItIsAccepted)
{
    // The field is as wide as 999, the largest number of the range, so the place of the button
    // depends on the font.
    const int button = 50 + CreateNormalFont()->Measure(u"999").width + 25;
    Run([&] {
        // The 42 is selected at first, so typing replaces it; after END the digits are appended,
        // and 999 does not cap them.
        EXPECT_EQ(Edit([&] { screen.Type("AE07 RTRN"); }), 7);
        EXPECT_EQ(Edit([&] {
                      screen.Type("END AE01 AE01");
                      ClickAt({button, 60});
                  }),
                  4211);
        EXPECT_EQ(Edit([&] { screen.Type("AE07 ESC"); }), std::nullopt);
        EXPECT_EQ(Edit([&] { ClickAt({300, 200}); }), std::nullopt);
        Call([&] {
            int64_t value = 20;
            // Neither a value outside the range nor a range of one value opens an editor; nobody
            // is there to close one.
            EXPECT_FALSE(cPopupEditMaster::EditNumber(stage, {}, value, 0, 10, 0));
            EXPECT_FALSE(cPopupEditMaster::EditNumber(stage, {}, value, 20, 20, 0));
        });
    });
}

} // namespace
} // namespace tessaro
