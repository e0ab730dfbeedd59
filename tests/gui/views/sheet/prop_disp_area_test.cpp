/*
 * Checks the size, scrolling and colours of a small area that shows a title and a body. The area
 * does not set its own height but asks its listener for one, and the listener of the fixture
 * grants it, which the scrolling builds on. As this takes a while, the tests wait for a result
 * with Reaches or Eventually.
 */
#include "gui/views/sheet/prop_disp_area_child.h"

#include "gui/draw/fonts.h"
#include "gui/popup_stage.h"

namespace tessaro {
namespace {

// The listener gives the area the height that it asks for.
class PropertyAreas : public ControlStage<cPropDispAreaChild, cPropDispAreaChild::cPropDispResizeAction> {
protected:
    PropertyAreas()
        : ControlStage({200, 60}, [this](const auto &action) {
              control.SetContentHeight(action.height);
              return std::string();
          })
    {
    }

    bool Reaches(const std::function<bool()> &condition)
    {
        // The condition reads the control and therefore runs inside Call, anew at each try.
        return Eventually([&] {
            bool isReached = false;
            Call([&] { isReached = condition(); });
            return isReached;
        });
    }
};

TEST_F(PropertyAreas, AskForTheHeightOfTheirTextsAndScroll)
{
    Run([&] {
        // The height without any text, which is added to that of the texts below.
        EXPECT_TRUE(Reaches([&] { return control.GetContentHeight() == 10; }));
        Call([&] { control.SetTexts(u"Title", std::u16string(400, u'w')); });
        EXPECT_TRUE(Reaches([&] { return control.GetContentHeight() > 120; }));
        screen.Type("TAB END");
        EXPECT_TRUE(Reaches([&] { return control.GetScrollY() == control.GetContentHeight() - 60; }));
        screen.Type("HOME PGDN UP");
        EXPECT_TRUE(Reaches([&] { return control.GetScrollY() == 60 - 13; }));

        Call([&] {
            control.SetTexts(u"Title", u"Body");
            control.SetFonts(GetFont(10, 30), GetFont(8, 20));
            control.SetGap(7);
        });
        EXPECT_TRUE(Reaches([&] { return control.GetContentHeight() == 10 + 30 + 7 + 20; }));
    });
}

TEST_F(PropertyAreas, HaveNeitherFrameNorBackgroundWhenTransparent)
{
    control.SetColours(0x0000FF, 0x00FF00, 0);
    Run([&] {
        EXPECT_TRUE(Eventually([&] {
            // The first colour is the frame, seen in the last corner, and the second the
            // background. Red and blue are swapped in what ColourAt returns.
            return ColourAt({199, 59}) == 0xFF0000 && ColourAt({1, 1}) == 0x00FF00;
        }));
        Call([&] { control.SetTransparent(true); });
        EXPECT_TRUE(Eventually([&] {
            return ColourAt({199, 59}) == 0xFFFFFF && ColourAt({1, 1}) == 0xFFFFFF;
        }));
    });
}

} // namespace
} // namespace tessaro
