#include "gui/core/child_element.h"

#include "gui/stage.h"

namespace tessaro {
namespace {

// An element of one colour that writes down what it is told.
class cBlock : public cChildElement {
public:
    explicit cBlock(uint32_t colour = 0, bool wantsFocus = true)
    {
        SetBackColour(colour);
        SetWantsFocus(wantsFocus);
    }
};

TEST(Element, StandsWhereItsPlaceInTheParentIs)
{
    struct sCase {
        sPlace place;
        sRect small; // in 500 x 300
        sRect large; // in 600 x 400
    };
    const sCase cases[] = {
        {{10, 20, 30, 40}, {10, 20, 40, 60}, {10, 20, 40, 60}},
        {{10, 0, -21, -1}, {10, 0, 490, 300}, {10, 0, 590, 400}},
        {{-101, -51, 90, 40}, {400, 250, 490, 290}, {500, 350, 590, 390}},
        {{0, 0, -900, 10}, {0, 0, 0, 10}, {0, 0, 0, 10}},
    };
    for (const sCase &each : cases) {
        cChildElement parent;
        parent.SetRect({0, 0, 500, 300});
        cChildElement &child = parent.AddChild(std::make_unique<cChildElement>(), each.place);
        EXPECT_EQ(child.GetRect(), each.small);
        parent.SetRect({0, 0, 600, 400});
        EXPECT_EQ(child.GetRect(), each.large);
    }
}

TEST_F(Stage, ShowsElementsAndBringsThemTheMouse)
{
    stage.AddChild(std::make_unique<cBlock>(0x0000FF), {10, 10, 50, 50});
    Run([&] {
        EXPECT_TRUE(Eventually([&] { return ColourAt({59, 59}) == 0xFF0000; }));
        EXPECT_EQ(ColourAt({60, 60}), ColourAt({0, 0}));
        ClickAt({20, 20}, 3);
        EXPECT_EQ(TakeActions(), "1 2");
    });
}

} // namespace
} // namespace tessaro
