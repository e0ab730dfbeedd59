/*
 * Checks a panel of three radio buttons, which tells the key of a button when the person chooses
 * another one. The fixture turns each action into its key, and Heard gives the keys told since it
 * was last asked.
 */
#include "gui/controls/labels/radio_panel.h"

#include "gui/popup_stage.h"

namespace tessaro {
namespace {

class RadioPanels : public ControlStage<cRadioPanel, cRadioPanel::cRadioChildAction> {
protected:
    RadioPanels() : ControlStage({200, 100}, [](const auto &action) { return std::to_string(action.key); })
    {
        for (int row = 0; row < 3; ++row)
            control.AddButton(10 + row, sPlace{0, 20 * row, -1, 20}, u"Choice", row);
    }
};

TEST_F(RadioPanels, TellOfAnotherChoiceOnly)
{
    Run([&] {
        // The second SPCE finds 10 selected already, and DOWN moves on without choosing, so 11 is
        // not told.
        screen.Type("TAB SPCE SPCE DOWN DOWN RTRN");
        EXPECT_EQ(Heard(), "10 12");
        // Row 2 covers y 40 to 59 and is selected, so this click tells nothing.
        ClickAt({30, 50});
        ClickAt({30, 30});
        EXPECT_EQ(Heard(), "11");
        Call([&] {
            EXPECT_EQ(control.GetSelected(), 11);
            control.Select(10);
            control.Select(12, true);
            // An unknown key clears the selection, silently even when asked to tell.
            control.Select(99, true);
            EXPECT_EQ(control.GetSelected(), -1);
        });
        EXPECT_EQ(Heard(), "12");
    });
}

TEST_F(RadioPanels, ChangeOnlyWhatIsGivenOfAButton)
{
    // A new button needs both a place and a text; an existing one keeps whatever is not given,
    // here its place and its value.
    EXPECT_FALSE(control.AddButton(20, sPlace{0, 60, -1, 20}, {}));
    EXPECT_FALSE(control.AddButton(20, std::nullopt, u"Nowhere"));
    EXPECT_TRUE(control.AddButton(12, std::nullopt, u"Renamed"));
    // The refused buttons must have left no child behind; an ASSERT, because the third child is
    // read next.
    ASSERT_EQ(control.GetChildren().size(), 3U);
    EXPECT_EQ(control.GetChildren()[2]->GetText(), u"Renamed");
    EXPECT_EQ(control.GetChildren()[2]->GetRect().top, 40);
    EXPECT_EQ(control.GetUserValue(12), 2);
}

} // namespace
} // namespace tessaro
