/*
 * Checks on a screen of 144 dots per inch that clicks and windows land on the very pixels where an
 * element shows. One and a half pixels to a unit put edges between pixels, so the tests place a
 * small target at odd positions and compare single columns and rows of the screen.
 */
#include "gui/core/hint_master.h"
#include "gui/stage.h"

namespace tessaro {
namespace {

constexpr uint32_t kRed = 0xFF0000; // as the screen has it

// Two units have three pixels.
class DenseScreen : public Stage {
protected:
    DenseScreen() : Stage(144) {}
    // The scale is shared by all canvases, so it is set back for the tests that follow.
    ~DenseScreen() override { cCanvas::SetScale(cScale()); }

    // The window stands in the middle of a screen of 1280 by 1024, and its size in units becomes
    // pixels by 3 / 2.
    static constexpr sPoint kWindow{(1280 - 3 * kSize.width / 2) / 2, (1024 - 3 * kSize.height / 2) / 2};
    uint32_t ColourAt(int x, int y) const { return screen.ColourAt(kWindow.x + x, kWindow.y + y); }
};

struct cTarget : cChildElement {
    cTarget() { SetBackColour(WithRedAndBlueSwapped(kRed)); }
    void OnMouseButton(sPoint, platform::eMouseButton, bool isDown, platform::sModifiers) override
    {
        clicks += isDown;
    }
    int clicks = 0;
};

TEST_F(DenseScreen, BringsAClickToTheElementThatShowsThere)
{
    cTarget &target = stage.AddAnchoredChild(std::make_unique<cTarget>(), {101, 50, 3, 3});
    Run([&] {
        Settle();
        EXPECT_TRUE(Eventually([&] { return ColourAt(153, 76) == kRed; }));
        int shown = 0;
        // The target reaches from 151.5 to 156 and shows in the columns 152 to 155. The clicks
        // have to keep step with the red columns passed so far, so a click beside the target that
        // still hits it fails at that x.
        for (int x = 149; x < 160; ++x) {
            shown += ColourAt(x, 76) == kRed;
            screen.MoveMouse(kWindow.x + x, kWindow.y + 76);
            screen.Click();
            Settle();
            Call([&] { EXPECT_EQ(target.clicks, shown) << x; });
        }
        EXPECT_EQ(shown, 4);
    });
}

TEST_F(DenseScreen, OpensWindowsExactlyBesideAnElement)
{
    constexpr uint32_t kBlue = 0x0000FF;
    cTarget &target = stage.AddAnchoredChild(std::make_unique<cTarget>(), {101, 51, 3, 3});
    Run([&] {
        std::unique_ptr<cWindowHolder> hint;
        Call([&] {
            const sPoint corner = target.GetScreenPos();
            const uint32_t blue = WithRedAndBlueSwapped(kBlue);
            hint = cHintMaster::ShowHint(
                target, u"below",
                {.at = sPoint{corner.x, corner.y + target.GetHeight()}, .back = blue, .frame = blue});
        });
        // The target ends at unit 54, which is pixel 81: the row above is still red and the hint
        // starts without a gap. Its left edge at 151.5 goes to column 152, as that of the target
        // does.
        EXPECT_TRUE(Eventually([&] { return ColourAt(152, 81) == kBlue && ColourAt(152, 80) == kRed; }));
        EXPECT_NE(ColourAt(151, 81), kBlue);
        Call([&] { hint.reset(); });
    });
}

} // namespace
} // namespace tessaro
