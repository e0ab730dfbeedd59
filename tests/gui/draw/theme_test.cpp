/*
 * Checks the look-up of metrics, colours and pictures, both in the theme in use and in themes made
 * from tables. Indexes without an entry must give zero, a null picture or no pixels. A theme that
 * is installed takes the place of the former one in GetUiTheme, but a picture taken before stays
 * usable through its reference.
 */
#include "gui/draw/theme.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(Theme, IsTheToolkitsUntilAnotherOneIsInstalled)
{
    EXPECT_EQ(GetUiTheme().GetMetric(kScrollBarThickness), 14);
    EXPECT_EQ(GetUiTheme().GetMinimum(kFormFooterHeight), 16);
    EXPECT_EQ(GetUiTheme().GetMaximum(kFormFooterHeight), 80);
    EXPECT_EQ(GetUiTheme().GetColour(kFormFill), 0xF3E5DFu);
    const cPictureRef mark = GetUiTheme().GetPicture(kCheckedBox);

    SetUiTheme(GetWizardTheme());
    EXPECT_EQ(GetUiTheme().GetColour(kSelectedFill), 0x8A6131u);
    EXPECT_EQ(mark->GetSize(), (sSize{10, 10}));
    EXPECT_NE(*GetUiTheme().GetPicture(kCheckedBox), *mark);
}

TEST(Theme, HasNothingBehindItsEnds)
{
    const cWYTheme theme(GetWizardTheme());
    for (const int outside : {-1, 1000}) {
        EXPECT_EQ(theme.GetMetric(outside), 0);
        EXPECT_EQ(theme.GetColour(outside), 0u);
        EXPECT_EQ(theme.GetPicture(outside), nullptr);
    }
}

// The bars compute where the thumb is from these lengths.
TEST(Theme, HasScrollBarsOfTheRightLength)
{
    const cWYTheme theme(GetWizardTheme());
    // Each pair is a part and its length along the bar; across it, every part has the thickness of
    // 14.
    for (const auto &[part, length] : {std::pair{0, 4}, {13, 10}, {16, 10}, {22, 1}, {23, 6}}) {
        EXPECT_EQ(theme.GetPicture(kHorizontalScroll + part)->GetSize(), (sSize{length, 14}));
        EXPECT_EQ(theme.GetPicture(kVerticalScroll + part)->GetSize(), (sSize{14, length}));
    }
}

TEST(Theme, TellsOfSlotsThatAreOneColour)
{
    sThemeTables tables{};
    // A slot with a size but no pixels stands for one colour: it has no picture, and
    // GetPictureInfo gives that colour as its pixel.
    tables.pictures[3] = {{1, 1}, {}, 0xADAEAD};
    const cWYTheme theme(tables);
    EXPECT_EQ(theme.GetPicture(3), nullptr);
    EXPECT_EQ(theme.GetPictureInfo(3).pixels[0], 0xADAEADU);
    EXPECT_TRUE(theme.GetPictureInfo(4).pixels.empty() && theme.GetPictureInfo(160).pixels.empty());
}

} // namespace
} // namespace tessaro
