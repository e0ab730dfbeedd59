/*
 * Checks labels, check boxes, links and panels, and the digit groups of numbers. The tests read
 * single pixels, so they use block characters that fill their place, and compare colours with red
 * and blue swapped: 0x0000FF set on a label is 0xFF0000 on the screen. Controls that can be
 * clicked are also checked by the codes they post.
 */
#include "gui/controls/labels/check_box_child.h"
#include "gui/controls/labels/link_element.h"
#include "gui/controls/number_text.h"

#include "gui/controls/buttons/gen_button_child.h"
#include "gui/controls/panels/panel_child.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/stage.h"

namespace tessaro {
namespace {

constexpr char16_t kBlock[] = u"\u2588\u2588\u2588\u2588\u2588"; // fills all of its place

TEST(NumberText, HasGroupsOfThreeDigits)
{
    EXPECT_EQ(NumberText(1234567), u"1234567");
    EXPECT_EQ(NumberText(1234567, false, u','), u"1,234,567");
    // The sign and the 0x are not counted as digits, and no separator stands in front of the first
    // group.
    EXPECT_EQ(NumberText(-123456, false, u' '), u"-123 456");
    EXPECT_EQ(NumberText(123, false, u','), u"123");
    EXPECT_EQ(NumberText(255, true), u"0xFF");
    EXPECT_EQ(NumberText(0xFFFFFF, true, u' '), u"0xFFF FFF");
}

TEST_F(Stage, ShowsTextsThatAJobSets)
{
    cStaticElement &label = stage.AddAnchoredChild(std::make_unique<cStaticElement>(), {0, 0, 100, 20});
    label.SetTextColourValue(0x0000FF);
    const sPoint inBlock{7, 10};
    Run([&] {
        // The texts are set straight from the test body, without Call. The last turn has i at 999,
        // which is odd, so the block must be what remains.
        for (int i = 0; i < 1000; ++i)
            label.SetTextSafe(i % 2 == 0 ? u"" : kBlock);
        EXPECT_TRUE(Eventually([&] { return ColourAt(inBlock) == 0xFF0000; }));
        // Disabling the stage must grey the label on it as well.
        Call([&] { stage.Disable(); });
        EXPECT_TRUE(Eventually([&] { return ColourAt(inBlock) == 0xE16262; })); // half grey
    });
}

TEST_F(Stage, PutsLabelsWhereTheirAlignmentSays)
{
    // The expected edges come from the measured width, so the test does not depend on the font.
    const int width = CreateNormalFont()->Measure(kBlock).width;
    const auto show = [&](int row, eAlign align, cStaticElement::eMode mode) {
        cStaticElement &label =
            stage.AddAnchoredChild(std::make_unique<cStaticElement>(kBlock), {0, row * 20, 200, 20});
        label.SetTextColourValue(0x0000FF);
        label.SetAlignment(align);
        label.SetTextMode(mode);
    };
    int row = 0;
    // Nine labels below one another, three alignments for each mode, so the remainder of the row
    // by 3 tells the alignment.
    for (const auto mode :
         {cStaticElement::eMode::Cut, cStaticElement::eMode::Clipped, cStaticElement::eMode::Wrapped}) {
        show(row++, eAlign::Left, mode);
        show(row++, eAlign::Centre, mode);
        show(row++, eAlign::Right, mode);
    }
    Run([&] {
        for (row = 0; row < 9; ++row) {
            // There is a margin of 3 pixels on either side: text at the left begins at 3, and text
            // at the right ends at 197 of 200.
            const int left = row % 3 == 0 ? 3 : row % 3 == 1 ? (200 - width) / 2 : 197 - width;
            EXPECT_TRUE(Eventually([&] { return ColourAt({left, row * 20 + 10}) == 0xFF0000; })) << row;
            // The row has been painted once its first pixel has the colour, so the others are read
            // without waiting.
            EXPECT_EQ(ColourAt({left - 2, row * 20 + 10}), 0xFFFFFFu) << row;
            EXPECT_EQ(ColourAt({left + width - 2, row * 20 + 10}), 0xFF0000u) << row;
            EXPECT_EQ(ColourAt({left + width + 1, row * 20 + 10}), 0xFFFFFFu) << row;
        }
    });
}

TEST_F(Stage, ClipsALabelAtItsEndWhateverItsAlignment)
{
    auto &label = stage.AddAnchoredChild(std::make_unique<cStaticElement>(kBlock), {0, 0, 20, 20});
    label.SetTextMode(cStaticElement::eMode::Clipped);
    label.SetAlignment(eAlign::Right);
    label.SetTextColourValue(0x0000FF);
    Run([&] {
        // The text is wider than the label. It begins at the left margin in spite of the alignment
        // and is cut at 17, which is 20 less the margin of 3.
        EXPECT_TRUE(Eventually([&] { return ColourAt({3, 10}) == 0xFF0000; }));
        EXPECT_EQ(ColourAt({16, 10}), 0xFF0000u);
        EXPECT_EQ(ColourAt({17, 10}), 0xFFFFFFu);
    });
}

TEST_F(Stage, ChecksABoxWithTheMouseAndTheKeys)
{
    cCheckBoxChild &box =
        stage.AddAnchoredChild(std::make_unique<cCheckBoxChild>(u"All of them"), {0, 0, 100, 20});
    box.SetChecked(true);
    const auto isChecked = [&] {
        bool result = false;
        Call([&] { result = box.IsChecked(); });
        return result;
    };
    Run([&] {
        TakeActions();
        MoveTo({10, 10});
        screen.HoldButton(1, true);
        // The press brings the focus but leaves the tick as it is; the release changes it.
        EXPECT_EQ(TakeActions(), "1");
        EXPECT_TRUE(isChecked());
        screen.HoldButton(1, false);
        EXPECT_EQ(TakeActions(), "0");
        EXPECT_FALSE(isChecked());
        // Just one of the two keys turns the box over: two changes would post two 0s and leave it
        // unchecked.
        screen.Type("SPCE RTRN");
        EXPECT_EQ(TakeActions(), "0");
        EXPECT_TRUE(isChecked());
        Call([&] {
            // A change from code is silent, and the second call, which asks to tell, has nothing
            // left to change.
            box.SetChecked(false);
            box.SetChecked(false, true);
        });
        EXPECT_EQ(TakeActions(), "");
    });
}

TEST_F(Stage, FollowsLinksWithTheMouseAndTheKeys)
{
    stage.AddAnchoredChild(std::make_unique<cLinkElement>(u"More"), {0, 0, 100, 20});
    Run([&] {
        TakeActions();
        ClickAt({10, 10});
        screen.Type("SPCE RTRN");
        // A focus and a click, then a 0 for each key; unlike the check box, a link answers both.
        EXPECT_EQ(TakeActions(), "1 0 0 0");
    });
}

TEST_F(Stage, FramesALinkWithoutATextAllRound)
{
    stage.AddAnchoredChild(std::make_unique<cLinkElement>(), {0, 0, 20, 20});
    const uint32_t frame = WithRedAndBlueSwapped(GetUiTheme().GetColour(kButtonLightFrame + 5));
    Run([&] {
        screen.Press("TAB");
        // The middle of the top edge and of the right edge show that the frame follows the whole
        // element, although there is no text to measure.
        EXPECT_TRUE(Eventually([&] { return ColourAt({10, 0}) == frame && ColourAt({19, 10}) == frame; }));
    });
}

// Adds nothing to Stage, but gives the tests below a suite name of their own.
class Panels : public Stage {};

TEST_F(Panels, PutTheirTextWhereTheyAreTold)
{
    auto &panel = stage.AddAnchoredChild(std::make_unique<cPanelChild>(u"\u2588"), {0, 0, 100, 100});
    panel.SetColours(0xFFFFFF, 0x00FF00);
    // Far across and near down put the block 10 pixels from the right edge and 20 from the top, so
    // the pixel at 87, 26 is in it and the centre stays empty.
    panel.SetTextAlignment(cPanelChild::eEdge::Far, cPanelChild::eEdge::Near, {10, 20});
    Run([&] {
        EXPECT_TRUE(Eventually([&] { return ColourAt({0, 0}) == 0x00FF00; }));
        EXPECT_NE(ColourAt({87, 26}), 0xFFFFFFU);
        EXPECT_EQ(ColourAt({50, 50}), 0xFFFFFFU);
    });
    // Without a text the length is 0, without the 38 that are otherwise added to the measured
    // width.
    EXPECT_EQ(QueryElementTextLength(cPanelChild(), CreateNormalFont()), 0);
    EXPECT_EQ(QueryElementTextLength(cPanelChild(u"Go"), CreateNormalFont()),
              CreateNormalFont()->Measure(u"Go").width + 38);
}

} // namespace
} // namespace tessaro
