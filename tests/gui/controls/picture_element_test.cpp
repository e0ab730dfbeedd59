/*
 * Shows pictures in an element and checks its zones, which answer clicks and keys with their id or
 * show a hint. The fixture sets a half transparent red picture and turns each zone action into its
 * number, so Heard gives a plain list of ids. Colours and hints are awaited with Eventually,
 * because painting follows later.
 */
#include "gui/controls/picture_element.h"

#include "gui/draw/theme.h"
#include "gui/popup_stage.h"

namespace tessaro {
namespace {

class PictureElements : public ControlStage<cPictureElement, cPictureElement::cActiveZoneAction> {
protected:
    PictureElements() : ControlStage({200, 100}, [](const auto &action) { return std::to_string(action.id); })
    {
        control.SetPicture(std::make_shared<const cPicture>(sSize{200, 100}, 0x80FF0000));
    }
};

TEST_F(PictureElements, ShowTheirPictureAlsoBehindChildren)
{
    control.AddAnchoredChild(std::make_unique<cChildElement>(), {50, 50, 20, 20}).SetTransparent(true);
    Run([&] {
        Call([&] { EXPECT_FALSE(control.SetPicture(std::make_shared<const cPicture>())); });
        // The refused empty picture leaves the red one in place. An element that is not
        // transparent shows it in full red; once transparent, it lets 127 of 255 of the white
        // behind it through, which is 0x7F.
        EXPECT_TRUE(Eventually([&] {
            return ColourAt({5, 5}) == 0xFF0000 && ColourAt({55, 55}) == 0xFF0000;
        }));
        Call([&] { control.SetTransparent(true); });
        EXPECT_TRUE(Eventually([&] { return ColourAt({55, 55}) == 0xFF7F7F; }));

        const uint32_t green[] = {0xFF00FF00, 0xFF00FF00};
        Call([&] { EXPECT_TRUE(control.SetPixelsSized(green, {2, 1})); });
        EXPECT_TRUE(Eventually([&] { return ColourAt({1, 0}) == 0x00FF00; }));
        // An empty packed picture is refused as well, but it takes the shown picture away.
        Call([&] { EXPECT_FALSE(control.SetPackedPicture({})); });
        EXPECT_TRUE(Eventually([&] { return ColourAt({1, 0}) == 0xFFFFFF; }));
    });
}

TEST_F(PictureElements, TellWhichZoneWasClicked)
{
    control.SetActiveZone(2, sRect::At({5, 0}, {10, 50}));
    control.SetActiveZone(1, sRect::At({0, 40}, {100, 50}));
    Run([&] {
        // Zone 2 ends before x 15, so the second click hits nothing. The third lies in both zones,
        // and zone 1 answers.
        for (const sPoint at : {sPoint{14, 10}, {15, 20}, {10, 45}})
            ClickAt(at);
        EXPECT_EQ(Heard(), "2 1");
        // Two clicks make a double click only when they follow quickly enough, so a slow pair is
        // tried again.
        EXPECT_TRUE(Eventually([&] {
            ClickAt({150, 10});
            screen.Click();
            return TakeActionsBut().ends_with("7");
        }));
    });
}

TEST_F(PictureElements, LeadTheKeysFromZoneToZone)
{
    control.SetActiveZone(4, {0, 0, 50, 50});
    control.SetActiveZone(9, {100, 0, 150, 50});
    Run([&] {
        screen.Type("TAB RTRN LEFT SPCE RGHT RGHT RTRN");
        // LEFT at the first zone and the second RGHT at the last one change nothing: the keys do
        // not lead around the ends.
        EXPECT_EQ(Heard(), "4 4 9");
        const uint32_t frame = WithRedAndBlueSwapped(GetUiTheme().GetColour(kSelectedFrame));
        EXPECT_TRUE(Eventually([&] { return ColourAt({100, 20}) == frame && ColourAt({0, 20}) != frame; }));
    });
}

TEST_F(PictureElements, ShowTheHintOfTheZoneUnderTheMouse)
{
    control.SetHintZone(1, {0, 0, 50, 20}, u"First");
    control.SetHintZone(2, {100, 50, 150, 70}, u"Second", eHintPlace::Above);
    const uint32_t frame = WithRedAndBlueSwapped(GetUiTheme().GetColour(kHintFrame));
    // Both places are compared each time, so a hint that stays open too long fails as well as one
    // that is missing.
    const auto shows = [&](bool first, bool second) {
        return Eventually([&] {
            return (ColourAt({2, 21}) == frame) == first && (ColourAt({102, 47}) == frame) == second;
        });
    };
    Run([&] {
        MoveTo({10, 10});
        EXPECT_TRUE(shows(true, false));
        MoveTo({110, 60});
        EXPECT_TRUE(shows(false, true));
        MoveTo({300, 200});
        EXPECT_TRUE(shows(false, false));
    });
}

} // namespace
} // namespace tessaro
