/*
 * Puts a bar with three buttons on a stage and checks its measures, its colours and the actions it
 * sends for mouse and keys. The fixture turns each action into text such as "20.1", button and
 * variant, and the tests compare what was heard since they last asked. Pixels are polled, because
 * painting follows a change only after a while.
 */
#include "gui/controls/bars/app_bar_child.h"

#include "gui/popup_stage.h"

namespace tessaro {
namespace {

// Button 10 from 0 to 72, button 20 from there to 144 with its arrow up to 170, then button 30.
class AppBars : public ControlStage<cAppBarChild, cAppBarChild::cAppBarAction> {
protected:
    AppBars()
        : ControlStage({300, 72}, [](const auto &action) {
              return std::to_string(action.button) + "." + std::to_string(action.variant);
          })
    {
        pictures.Set(1, std::make_shared<const cPicture>(sSize{48, 24}, 0xFF000000)); // covers the upper half
        control.SetScale(1);
        control.SetPictureSource(&pictures);
        // Out of order on purpose: the tests find them from left to right by number.
        for (const int button : {30, 10, 20})
            control.SetButton(button, u"Command", 1);
        control.SetVariant(20, 1, u"Selectable", 1, true);
        control.SetVariant(20, 2, u"Disabled", 1, true);
        // The last argument tells whether the button stands for the variant once it is chosen;
        // "Once" does not.
        control.SetVariant(20, 3, u"Once", 1, false);
        control.SetVariantEnabled(20, 2, false);
    }

    cPictureMap pictures;
};

TEST_F(AppBars, AreScaledButNeverEnlargedForTheScreen)
{
    // The 26 are the arrow of button 20, which goes when the button is set anew without variants.
    EXPECT_EQ(control.GetContentWidth(), 3 * 72 + 26);
    control.SetButton(20, u"Single again", 1);
    EXPECT_EQ(control.GetContentWidth(), 3 * 72);
    control.SetScaleForDpi(1);
    control.SetScale(0);
    EXPECT_EQ(control.GetBarHeight(), 48);
    control.SetScaleForDpi(3);
    // Three times 48 would be 144, but the height stops at 72.
    EXPECT_EQ(control.GetBarHeight(), 72);
}

TEST_F(AppBars, PaintTheirButtonsInTwoColours)
{
    // Colours are set with red in the lowest byte and read from the screen with red in the
    // highest, so 0x0000C8 shows as 0xC80000.
    control.SetColours(0x0000C8, 0xFFFFFF);
    control.SetHintColours(0x00FF00, std::nullopt);
    // All three need 242, so button 30 is missing and the click at 206 is not heard.
    control.SetRect({0, 0, 235, 72}); // without room for the last
    const auto shows = [&](uint32_t icon, uint32_t face) {
        return Eventually([&] { return ColourAt({36, 24}) == icon && ColourAt({36, 48}) == face; });
    };
    Run([&] {
        EXPECT_TRUE(shows(0xC80000, 0xFFFFFF));
        EXPECT_EQ(ColourAt({206, 24}), 0xFFFFFFU);
        MoveTo({36, 36});
        EXPECT_TRUE(shows(0xC80000, 0xFAEAEA));
        EXPECT_TRUE(Eventually([&] { return ColourAt({4, 64}) == 0x00FF00; }));
        screen.HoldButton(1, true);
        EXPECT_TRUE(shows(0xFFFFFF, 0xC80000));
        // Released outside the button, so the press counts for nothing.
        MoveTo({36, 200});
        screen.HoldButton(1, false);
        ClickAt({206, 36});
        EXPECT_EQ(Heard(), "");
        Call([&] { control.EnableButton(10, false); });
        EXPECT_TRUE(shows(0xD47070, 0xEFEFEF));
        Call([&] {
            control.EnableButton(10, true);
            control.SetButtonPicture(10, 2); // which there is not
        });
        EXPECT_TRUE(shows(0xFFFFFF, 0xFFFFFF));
    });
}

TEST_F(AppBars, StandForTheVariantThatWasChosen)
{
    control.EnableButton(30, false);
    Run([&] {
        for (const sPoint at : {sPoint{36, 36}, {36, 5}, {100, 36}, {200, 36}})
            ClickAt(at);
        EXPECT_EQ(Heard(), "10.0 20.0");
        for (const char *keys : {"DOWN RTRN", "DOWN RTRN", "ESC"}) {
            InPopup([&] { ClickAt({140, 36}); }, [&] { screen.Type(keys); });
            ClickAt({100, 36});
        }
        // The first choice sends 20.1, and so does the click after it. The second DOWN skips the
        // disabled variant and sends 20.3, but the click still sends 20.1. ESC sends nothing, so
        // only its click is heard.
        EXPECT_EQ(Heard(), "20.1 20.1 20.3 20.1 20.1");
    });
}

TEST_F(AppBars, WorkWithKeysAlone)
{
    Run([&] {
        screen.Type("TAB LEFT SPCE RGHT RTRN");
        InPopup("RGHT RTRN", "DOWN RTRN");
        // The arrow is a stop of its own: from button 20, RGHT goes to the arrow and then to
        // button 30, where the third one stays.
        screen.Type("LEFT SPCE RGHT RGHT RGHT SPCE");
        EXPECT_EQ(Heard(), "10.0 20.0 20.1 20.1 30.0");
    });
}

} // namespace
} // namespace tessaro
