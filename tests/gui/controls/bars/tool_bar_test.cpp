/*
 * Checks how a tool bar lays out its buttons, puts away those that do not fit, paints them and
 * reports presses. The fixture has five buttons with a fixed width of 50, so places can be worked
 * out by hand, and LaidOut writes them as text. Presses are heard as the ids of the buttons. The
 * last test derives a bar of its own to refuse buttons.
 */
#include "gui/controls/bars/tool_bar_child.h"

#include "gui/draw/fonts.h"
#include "gui/popup_stage.h"

namespace tessaro {
namespace {

using eOverflow = cToolBarChild::eOverflow;

class ToolBars : public ControlStage<cToolBarChild, cToolBarChild::cTbButtonAction> {
protected:
    ToolBars() : ControlStage({300, 24}, [](const auto &action) { return std::to_string(action.id); })
    {
        control.SetFixedButtonWidth(50);
        for (const int id : {3, 1, 0, 4, 2})
            control.SetButton(id, u"Button");
    }

    // "0@0 1@50": the buttons that show, and where.
    std::string LaidOut(int width)
    {
        control.SetRect({0, 0, width, 24});
        std::string shown;
        for (int id = 0; id < 5; ++id) {
            if (const cButtonChild *button = control.GetButton(id); button && button->IsVisible())
                shown += " " + std::to_string(id) + "@" + std::to_string(button->GetRect().left);
        }
        // Drops the leading space; at least one button has to show.
        return shown.substr(1);
    }
};

TEST_F(ToolBars, PutWhatDoesNotFitAway)
{
    EXPECT_EQ(LaidOut(140), "0@0 1@50 2@100 3@150 4@200");
    control.SetOverflowMode(eOverflow::End);
    EXPECT_EQ(LaidOut(140), "0@0 1@50");
    // Three buttons take 150, and the 5 left are too few for the mark. At 250 all five fit exactly
    // and no mark is needed.
    EXPECT_EQ(LaidOut(155), "0@0 1@50"); // the mark needs room too
    EXPECT_EQ(LaidOut(250), "0@0 1@50 2@100 3@150 4@200");
    control.SetOverflowMode(eOverflow::Middle);
    control.SetLeadingCount(1);
    // Button 0 leads, the mark takes 50 to 66, and the last two buttons follow up to 166.
    EXPECT_EQ(LaidOut(170), "0@0 3@66 4@116");
    EXPECT_EQ(LaidOut(20), "0@0");

    EXPECT_TRUE(control.ShowButton(3, false));
    EXPECT_FALSE(control.ShowButton(5, false));
    // With neither text nor picture the button is taken out. As 3 is hidden, the buttons 0, 2 and
    // 4 remain, 150 wide.
    EXPECT_TRUE(control.SetButton(1, {}));
    EXPECT_EQ(control.GetTotalWidth(), 150);
    EXPECT_EQ(LaidOut(150), "0@0 2@50 4@100");
}

TEST_F(ToolBars, MakeButtonsAsWideAsTheyNeed)
{
    cPictureMap pictures;
    pictures.Set(7, std::make_shared<const cPicture>(sSize{20, 10}, 0xFF000000));
    control.RemoveAllButtons();
    control.SetFixedButtonWidth(0);
    control.SetButton(1, {}, 7);
    control.SetStatePictureList(cButtonChild::eState::Normal, &pictures);
    // The picture is 20 wide and the button adds 11.
    EXPECT_EQ(control.GetTotalWidth(), 31);
    control.SetMinimumButtonWidth(80);
    EXPECT_EQ(control.GetTotalWidth(), 80);
}

TEST_F(ToolBars, PaintTheirButtonsAsTheyAreTold)
{
    control.RemoveAllButtons();
    control.SetFixedButtonWidth(0);
    control.SetButton(1, u"\u2588\u2588\u2588"); // blocks that fill all of their place
    const int width = control.GetTotalWidth();
    control.SetButtonFont(GetFont(10, 18));
    EXPECT_GT(control.GetTotalWidth(), width);
    control.SetButtonFrameStyle(cButtonChild::eFrame::Plain);
    control.SetBackColour(0x00FF00);
    control.SetButtonTextColour(0x0000FF);
    // Taken after the font was changed, since that makes the button wider.
    const int middle = control.GetTotalWidth() / 2;
    const auto shows = [&](uint32_t text, uint32_t back, uint32_t bar) {
        return Eventually([&] {
            return ColourAt({middle, 12}) == text && ColourAt({2, 12}) == back && ColourAt({290, 12}) == bar;
        });
    };
    Run([&] {
        EXPECT_TRUE(shows(0xFF0000, 0x00FF00, 0x00FF00));
        // These take the place of the button's own colours, while the bar beside it stays green.
        Call([&] { control.SetNormalColours(0xFF0000, 0x00FFFF); });
        EXPECT_TRUE(shows(0x0000FF, 0xFFFF00, 0x00FF00));
    });
}

TEST_F(ToolBars, TellWhichButtonWasPressed)
{
    control.EnableButton(2, false);
    Run([&] {
        // RGHT passes over the disabled button 2, so the last SPCE presses 3.
        screen.Type("TAB SPCE TAB RTRN RGHT SPCE");
        EXPECT_EQ(Heard(), "0 1 3");
        // Button 4 lies from 200 to 250. The next click hits the disabled button 2 and is not
        // heard.
        ClickAt({220, 10});
        ClickAt({120, 10});
        EXPECT_EQ(Heard(), "4");
        ClickAt({280, 10});
        EXPECT_EQ(TakeActionsBut(), "7");
        // From here on the keys press nothing, and only the click on button 0 is heard.
        Call([&] { control.SetButtonsTakeFocus(false); });
        screen.Type("SPCE TAB SPCE");
        ClickAt({20, 10});
        EXPECT_EQ(Heard(), "0");
    });
}

TEST_F(ToolBars, OfferTheEnabledRestInAMenu)
{
    control.SetOverflowMode(eOverflow::End);
    control.EnableButton(2, false);
    control.ShowButton(3, false);
    control.SetButton(9, u"Last");
    // Buttons 0 and 1 stay and the mark follows at 100. The menu offers 4 and 9, as 2 is disabled
    // and 3 is hidden.
    LaidOut(140);
    Run([&] {
        InPopup("TAB TAB TAB SPCE", "DOWN RTRN");
        EXPECT_EQ(Heard(), "4");
        // Rows of 24 begin at 25, so 61 is the middle of the second one, button 9.
        InPopup([&] { ClickAt({108, 10}); }, [&] { ClickAt({115, 25 + 24 + 12}); });
        EXPECT_EQ(Heard(), "9");
        InPopup("SPCE", "ESC");
        EXPECT_EQ(Heard(), "");
    });
}

TEST(ToolBarClasses, MayRefuseAButton)
{
    class cOddBar : public cToolBarChild {
    public:
        bool isFull = false;

    private:
        std::unique_ptr<cButtonChild> CreateButton() override
        {
            return isFull ? nullptr : cToolBarChild::CreateButton();
        }
        // Refuses a button that has been made already, while CreateButton can refuse to make one.
        // Either way SetButton answers false and no button is kept.
        bool OnButtonCreated(int id, cButtonChild &) override { return id % 2 == 1; }
    } bar;
    EXPECT_TRUE(bar.SetButton(1, u"Odd"));
    EXPECT_FALSE(bar.SetButton(2, u"Even"));
    // Id 3 is odd and would be accepted, so only the null from CreateButton can refuse it.
    bar.isFull = true;
    EXPECT_FALSE(bar.SetButton(3, u"Odd"));
    for (const int refused : {2, 3})
        EXPECT_EQ(bar.GetButton(refused), nullptr);
}

} // namespace
} // namespace tessaro
