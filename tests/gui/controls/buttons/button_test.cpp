/*
 * Drives push buttons and round buttons with simulated mouse and keys, and checks the codes they
 * post, the colours on the screen and the number of repaints. The fixture tests put their controls
 * on the stage first and act within Run, where changes to a control go through Call. TakeActions
 * hands over the codes gathered since it was last asked, so a test calls it first to drop what
 * came before its own steps. Painting lags behind a change, so the first colour after one is
 * awaited with Eventually.
 */
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/buttons/circ_button.h"

#include "gui/draw/artwork.h"
#include "gui/stage.h"

namespace tessaro {
namespace {

class Buttons : public Stage {
protected:
    cButtonChild &button = stage.AddAnchoredChild(std::make_unique<cButtonChild>(u"Save"), {10, 10, 80, 24});
};

TEST_F(Buttons, TellOfAClickWhenItEndsWhereItBegan)
{
    Run([&] {
        TakeActions();
        ClickAt({20, 20});
        EXPECT_EQ(TakeActions(), "1 0"); // focused and pressed

        // Pressed inside but released outside, which must post nothing.
        screen.HoldButton(1, true);
        MoveTo({200, 200});
        screen.HoldButton(1, false);
        EXPECT_EQ(TakeActions(), "");

        MoveTo({20, 20});
        screen.HoldButton(1, true);
        MoveTo({200, 200});
        // The button covers x 10 to 89 and y 10 to 33, so this is its last pixel. Coming back
        // before the release makes it a click again: that is the 0, and the click with 3 is the 2.
        MoveTo({89, 33});
        screen.HoldButton(1, false);
        ClickAt({20, 20}, 3);
        EXPECT_EQ(TakeActions(), "0 2");
    });
}

TEST_F(Buttons, LeaveAFreePictureOutAndTurnGreyWhenPlainAndDisabled)
{
    const int bare = button.GetPreferredWidth();
    // The picture is as large as the whole button, so counting it would show in the preferred
    // width.
    button.SetPicture(std::make_shared<const cPicture>(sSize{80, 24}, 0xFF00FF00));
    button.SetPictureLayout(cButtonChild::ePictureLayout::Free);
    EXPECT_EQ(button.GetPreferredWidth(), bare);
    button.SetFrameStyle(cButtonChild::eFrame::Plain);
    button.SetBackColour(0);
    Run([&] {
        const auto shows = [&](uint32_t colour) {
            return Eventually([&] { return ColourAt({80, 28}) == colour; });
        };
        Call([&] { button.Disable(); });
        EXPECT_TRUE(shows(0x404040));
        Call([&] { button.SetDisabledBackColour(0x112211); });
        EXPECT_TRUE(shows(0x112211));
    });
}

TEST_F(Buttons, AreReachedAndPressedWithKeysAlone)
{
    cButtonChild &second = stage.AddAnchoredChild(std::make_unique<cButtonChild>(u"Close"), {10, 40, 80, 24});
    Run([&] {
        TakeActions();
        // The two TABs give the two 1s, the second of them on the new button, which then answers
        // both SPCE and RTRN with a 0.
        screen.Type("TAB TAB SPCE RTRN");
        EXPECT_EQ(TakeActions(), "1 1 0 0");
        Call([&] { EXPECT_TRUE(second.HasFocus()); });
    });
}

TEST_F(Buttons, DoNothingWhileTheyAreDisabledOrKeptDown)
{
    cButtonChild &page = stage.AddAnchoredChild(std::make_unique<cButtonChild>(u"Page"), {10, 40, 80, 24});
    button.Disable();
    page.SetToggle(true);
    Run([&] {
        TakeActions();
        ClickAt({20, 20});
        ClickAt({20, 50});
        screen.Press("SPCE");
        EXPECT_EQ(TakeActions(), "1"); // the focus goes to the one that is down
        Call([&] { page.SetToggle(false); });
        // The button already has the focus from the click above, so a 0 comes without another 1.
        ClickAt({20, 50});
        EXPECT_EQ(TakeActions(), "0");
    });
}

// With a handler that disables the button, as that of "Start" does.
TEST_F(Buttons, AreLetGoWhenTheyAreDisabledWhileHeld)
{
    Run([&] {
        TakeActions();
        MoveTo({20, 20});
        screen.HoldButton(1, true);
        // The press must have been handled before the button is disabled, or there would be no
        // hold to let go of.
        Settle();
        Call([&] { button.Disable(); });
        screen.HoldButton(1, false);
        EXPECT_EQ(TakeActions(), "1");
        Call([&] { button.Enable(); });
        ClickAt({20, 20});
        EXPECT_EQ(TakeActions(), "0");
    });
}

template <class Element> class cCounted : public Element {
public:
    std::atomic<int> painted = 0;

private:
    void OnPaint(cCanvas &canvas) override
    {
        // Counted after the element has painted, so a new count means that the painting is done.
        // The counter is atomic because the test polls it while the stage paints.
        Element::OnPaint(canvas);
        ++painted;
    }
};

TEST_F(Stage, PaintsOnlyWhatTheMouseChanges)
{
    auto &button = stage.AddAnchoredChild(std::make_unique<cCounted<cButtonChild>>(), {10, 10, 80, 24});
    auto &other = stage.AddAnchoredChild(std::make_unique<cCounted<cButtonChild>>(), {10, 40, 80, 24});
    Run([&] {
        EXPECT_TRUE(Eventually([&] { return button.painted == 1 && other.painted == 1; }));
        // Going in at 20 and out at 200 cost one painting each, which makes 3 with the first one;
        // the moves to 30 and 40 cost none. Settle keeps the two changes from being merged into
        // one painting.
        for (const int x : {200, 20, 30, 40, 200}) { // in and out again
            MoveTo({x, 20});
            Settle();
        }
        EXPECT_TRUE(Eventually([&] { return button.painted == 3; }));
        EXPECT_EQ(other.painted, 1);
    });
}

TEST(RoundButton, IsNeverLargerThanItsArtwork)
{
    cWYSimpleCircButton button;
    const cPictureRef gear = GetArtwork(eArt::Gear);
    EXPECT_FALSE(button.SetPicture(nullptr, 0, 0xFFFFFF));
    EXPECT_FALSE(button.SetPicture(GetArtwork(eArt::DropArrow), 0, 0xFFFFFF));
    EXPECT_TRUE(button.SetPicture(gear, 0, 0xFFFFFF));
    EXPECT_EQ(button.GetPictureSize(), (sSize{32, 32}));
    // Half the size is 24, so the artwork has 48 pixels; a factor of 2 stays at 48 and does not
    // give 96.
    EXPECT_TRUE(button.SetPicture(gear, 0, 0xFFFFFF, 0.5, false));
    EXPECT_EQ(button.GetPictureSize(), (sSize{24, 24}));
    EXPECT_TRUE(button.SetPicture(gear, 0, 0xFFFFFF, 2));
    EXPECT_EQ(button.GetPictureSize(), (sSize{48, 48}));
}

TEST_F(Stage, PaintsARoundButtonInItsColours)
{
    auto made = std::make_unique<cWYSimpleCircButton>();
    made->SetPicture(GetArtwork(eArt::Cross), 0x0000FF, 0xFF0000, 1, false);
    cWYSimpleCircButton &button = stage.AddAnchoredChild(std::move(made), {100, 100, 48, 48});
    Run([&] {
        const sPoint inDisc{124, 110}; // beside the sign
        EXPECT_TRUE(Eventually([&] { return ColourAt(inDisc) == 0x0000FF; }));
        // The corner lies outside the disc, yet has its colour here.
        EXPECT_EQ(ColourAt({100, 100}), 0x0000FFu);
        EXPECT_EQ(ColourAt({124, 124}), 0xFF0000u);
        // Being down exchanges the two colours, which the disc and the sign at the centre both
        // show.
        Call([&] { button.SetToggle(true); });
        EXPECT_TRUE(Eventually([&] { return ColourAt(inDisc) == 0xFF0000; }));
        EXPECT_EQ(ColourAt({124, 124}), 0x0000FFu);

        // The focus is seen on it, whether it is down or not.
        const sPoint inFocusRing{124, 106};
        EXPECT_EQ(ColourAt(inFocusRing), 0xFF0000u);
        screen.Press("TAB");
        EXPECT_TRUE(Eventually([&] { return ColourAt(inFocusRing) == 0x0000FF; }));
        Call([&] { button.SetToggle(false); });
        EXPECT_TRUE(Eventually([&] { return ColourAt(inFocusRing) == 0xFF0000; }));
    });
}

} // namespace
} // namespace tessaro
