/*
 * Scrolls an element and checks the outcome first as plain numbers without a window, then as
 * pixels and actions on a running stage. cScrolled paints stripes, so a single pixel tells which
 * row of the content stands there. What is given to Run works beside the thread of the elements:
 * it reaches them through Call and waits with Settle or Eventually before it judges. The last two
 * tests leave scrolling and follow selectable labels through clicks, keys and the mouse above
 * them.
 */
#include "gui/controls/panels/scrollable_element.h"

#include "gui/controls/panels/panel_child.h"
#include "gui/controls/selectable_element.h"
#include "gui/draw/theme.h"
#include "gui/stage.h"

namespace tessaro {
namespace {

// Shows what its owner sees of it.
class cScrolled : public cScrollableElement {
public:
    using cScrollableElement::GetHorizontalBar;
    using cScrollableElement::GetShownContent;
    using cScrollableElement::GetVerticalBar;

private:
    // Lines of ten pixels: black, white, black...
    void DrawContent(cCanvas &canvas) override
    {
        for (int y = 0; y < GetContentHeight(); y += 10)
            canvas.Fill({0, y, GetContentWidth(), y + 10}, y / 10 % 2 ? 0xFFFFFF : 0);
    }
};

int Thickness() { return GetUiTheme().GetMetric(kScrollBarThickness); }

TEST(Scrollable, ShowsTheBarsThatItNeeds)
{
    struct sCase {
        sSize content;
        int across; // range of the bar, -1 when there is none
        int down;
    };
    const int bar = Thickness();
    // A range is the content minus the room that is left for it. At 500 by 300 - bar the
    // horizontal bar leaves just enough height. One row more brings a vertical bar of range 1,
    // which narrows the view, so the range across grows to 500 - (400 - bar). At 400 by 301 it
    // starts from the other side: the vertical bar makes the content too wide.
    const sCase cases[] = {
        {{400, 300}, -1, -1},        {{500, 200}, 100, -1},
        {{500, 300 - bar}, 100, -1}, {{500, 300 - bar + 1}, 100 + bar, 1}, // one takes the room of the other
        {{400, 301}, bar, 1 + bar},  {{500, 320}, 100 + bar, 20 + bar},
        {{100, 1000}, -1, 700},
    };
    cScrolled element;
    element.SetRect({0, 0, 400, 300});
    // The range is cast to int because a missing bar is told as -1.
    const auto range = [](const cScrollBar &shown) { return shown.IsVisible() ? int(shown.GetRange()) : -1; };
    for (const sCase &each : cases) {
        element.SetContentWidth(each.content.width);
        element.SetContentHeight(each.content.height);
        EXPECT_EQ(range(element.GetHorizontalBar()), each.across) << each.content.height;
        EXPECT_EQ(range(element.GetVerticalBar()), each.down) << each.content.height;
    }

    // A content that shrinks takes the position back with it.
    element.ScrollTo({0, 10000});
    // The last case left a content of 1000 in a height of 300, so 10000 is cut to 1000 - 300. The
    // same rule gives 500 - 300 below, and 0 once the whole content fits.
    EXPECT_EQ(element.GetScrollY(), 700);
    element.SetContentHeight(500);
    EXPECT_EQ(element.GetScrollY(), 200);
    element.SetRect({0, 0, 400, 500});
    EXPECT_EQ(element.GetScrollY(), 0);
}

TEST(Scrollable, MovesNoFurtherThanNeeded)
{
    cScrolled element;
    element.SetFrameColour(0);
    element.SetRect({0, 0, 102, 102});
    element.SetContentHeight(1002);
    // The frame covers one pixel on each side, so 100 rows are visible and top and bottom count
    // from the first of them. Rows 90 to 120 need 120 - 100 = 20. Rows 30 to 60 are then in view
    // and move nothing. Rows 300 to 700 are too many for the view, so their top decides.
    const auto reach = [&](int top, int bottom) {
        element.ScrollRectIntoView({1, 1 + top, 10, 1 + bottom});
        return element.GetScrollY();
    };
    EXPECT_EQ(reach(50, 100), 0);
    EXPECT_EQ(reach(90, 120), 20);
    EXPECT_EQ(reach(30, 60), 20);
    EXPECT_EQ(reach(10, 30), 10);
    EXPECT_EQ(reach(300, 700), 300);
    EXPECT_EQ(reach(990, 1000), 900);
    // With this flag nothing moves although the rectangle lies far above the view. The page step
    // below starts from the 900 that is kept here.
    EXPECT_FALSE(element.ScrollRectIntoView({0, 0, 10, 10}, {.vertical = true}));

    // The page step is set before the new height and has to outlast it: 900 - 30 is 870.
    element.SetPageSteps(0, 30);
    element.SetRect({0, 0, 102, 100});
    element.GetVerticalBar().PageUp();
    EXPECT_EQ(element.GetVerticalBar().GetPosition(), 870U);
}

class Scrolling : public Stage {};

TEST_F(Scrolling, FollowsTheWheelTheBarsAndTheFocus)
{
    cScrolled &element = stage.AddAnchoredChild(std::make_unique<cScrolled>(), {0, 0, 100, 100});
    element.SetFrameColour(0xFF0000);
    element.SetContentWidth(50);
    element.SetContentHeight(995);
    element.SetLineSteps(5, 10);
    cChildElement &far = element.AddAnchoredChild(std::make_unique<cPanelChild>(), {0, 500, 20, 20});
    Run([&] {
        // Settle comes first, so that the input sent before has had its effect when the position
        // is read.
        const auto position = [&] {
            Settle();
            int y = 0;
            Call([&] { y = element.GetScrollY(); });
            return y;
        };
        // Unscrolled, a row of the content has the same number as the row of the element, and the
        // frame covers row 0. Row 98 is in the tenth stripe, which is white. After one wheel step
        // of 10, row 1 shows row 11 of the content.
        EXPECT_TRUE(Eventually([&] { return ColourAt({30, 98}) == 0xFFFFFF; }));
        EXPECT_EQ(ColourAt({30, 0}), 0x0000FFU);
        EXPECT_EQ(ColourAt({30, 1}), 0U);
        EXPECT_EQ(ColourAt({30, 9}), 0U);
        EXPECT_EQ(ColourAt({30, 10}), 0xFFFFFFU);

        MoveTo({10, 10});
        screen.Click(5);
        EXPECT_EQ(position(), 10);
        EXPECT_TRUE(Eventually([&] { return ColourAt({30, 1}) == 0xFFFFFF; }));
        screen.Click(4);
        screen.Click(4);
        EXPECT_EQ(position(), 0);
        ClickAt({98 - Thickness() / 2, 60}); // in the track
        EXPECT_EQ(position(), 100);

        Call([&] { far.RequestFocus(); });
        // The child ends at 520, and its lower edge comes to rest at row 99, directly above the
        // frame.
        EXPECT_EQ(position(), 520 - 99);
        EXPECT_TRUE(Eventually([&] { return ColourAt({10, 98}) == ColourAt({10, 90}); }));
    });
}

TEST_F(Scrolling, SelectsTheLabelThatThePersonChooses)
{
    auto &first = stage.AddAnchoredChild(std::make_unique<cSelectableElement>(u"First"), {0, 0, 100, 20});
    auto &second = stage.AddAnchoredChild(std::make_unique<cSelectableElement>(u"Second"), {0, 20, 100, 20});
    const auto colour = [](int n) { return WithRedAndBlueSwapped(GetUiTheme().GetColour(n)); };
    Run([&] {
        TakeActions();
        ClickAt({50, 10});
        EXPECT_TRUE(Eventually([&] { return ColourAt({90, 10}) == colour(kSelectedFill); }));
        EXPECT_EQ(TakeActions(), "6 1");
        screen.Type("SPCE");
        screen.Click(); // the second one
        EXPECT_EQ(TakeActions(), "7 7");
        MoveTo({50, 30});
        EXPECT_TRUE(Eventually([&] { return ColourAt({90, 30}) == colour(kHoveredFill); }));

        Call([&] { second.Select(true); });
        EXPECT_EQ(TakeActions(), "6 1");
        Call([&] {
            EXPECT_TRUE(second.IsSelected());
            EXPECT_FALSE(first.IsSelected());
            first.RequestFocus(); // by the program, which knows
        });
        // Focus given by the program brings no 6, unlike the click and Select above.
        EXPECT_EQ(TakeActions(), "1");
    });
}

TEST_F(Scrolling, ShowsTheOtherPicturesOfAnActiveLabel)
{
    auto &label = stage.AddAnchoredChild(std::make_unique<cSISelectableElement>(), {0, 0, 100, 20});
    label.SetPicture(std::make_shared<const cPicture>(sSize{10, 10}, 0xFF0000FF));
    label.SetHoverPicture(std::make_shared<const cPicture>(sSize{10, 10}, 0xFF00FF00));
    label.SetSelectedPicture(std::make_shared<const cPicture>(sSize{10, 10}, 0xFFFF0000));
    label.SetActive(false);
    Run([&] {
        TakeActions();
        ClickAt({50, 10});
        EXPECT_EQ(TakeActions(), "");
        EXPECT_TRUE(Eventually([&] { return ColourAt({8, 10}) == 0x0000FF; }));
        Call([&] { label.SetActive(true); });
        // The mouse still rests on the label from the click before, so becoming active is enough
        // to show the hover picture.
        EXPECT_TRUE(Eventually([&] { return ColourAt({8, 10}) == 0x00FF00; }));
        ClickAt({70, 10});
        EXPECT_TRUE(Eventually([&] { return ColourAt({8, 10}) == 0xFF0000; }));
        EXPECT_EQ(ColourAt({50, 0}), ColourAt({50, 10})); // no frame
    });
}

} // namespace
} // namespace tessaro
