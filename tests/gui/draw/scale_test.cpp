/*
 * Checks that layout units become screen pixels without gaps, overlaps or overhang, also where a
 * unit is not a whole number of pixels. Each TEST_P runs once for every scale in the list from 96
 * to 288. The fixture sets the scale in cCanvas before the test body creates a canvas; the drawing
 * tests then read the pixels back with CopyToPicture. Places are given in units, but what comes
 * back is in pixels of the screen.
 */
#include "gui/draw/scale.h"

#include "gui/draw/canvas.h"
#include "gui/draw/fonts.h"

#include <gtest/gtest.h>

#include <numeric>

namespace tessaro {
namespace {

class Scale : public testing::TestWithParam<int> {
protected:
    Scale() { cCanvas::SetScale(scale_); }
    // The scale is shared by all canvases, so without this it would last into later tests.
    ~Scale() override { cCanvas::SetScale(cScale()); }

    const cScale scale_{GetParam()};
};

INSTANTIATE_TEST_SUITE_P(Screens, Scale, testing::Values(96, 101, 120, 144, 168, 192, 240, 288));

TEST_P(Scale, GivesEachPixelToTheUnitThatCoversIt)
{
    // The pixel runs on from unit to unit, so each one is looked at once and must belong to one
    // unit only; -100 tests rounding below zero too.
    int pixel = scale_.ToPixels(-100);
    for (int unit = -100; unit < 4000; ++unit) {
        const int end = scale_.ToPixels(unit + 1);
        ASSERT_LT(pixel, end);
        ASSERT_EQ(scale_.ToCoveringUnits(end), unit + 1);
        for (; pixel < end; ++pixel)
            ASSERT_EQ(scale_.ToUnits(pixel), unit);
    }
}

TEST_P(Scale, LeavesNothingBetweenElementsThatTouch)
{
    constexpr uint32_t kPink = 0xFF00FF;
    const std::unique_ptr<cWOffscreenCanvas> window = CreateOffscreenCanvas({101, 57});
    window->Fill({0, 0, 101, 57}, kPink);
    // Tiles start at -3 and -2 and reach past the far edges, so clipped ones count too. In each,
    // the rectangle takes columns 0 to 3, the picture 4 and 5, and the fill 6.
    for (int x = -3; x < 101; x += 7) {
        for (int y = -2; y < 57; y += 3) {
            std::optional<cCanvas> element = window->CreateSubCanvas({x, y, x + 7, y + 3});
            ASSERT_TRUE(element);
            element->DrawRect({0, 0, 4, 3}, 0x00FF00, 0);
            element->DrawPicture({4, 0}, cPicture({2, 3}, 0xFF0000FF));
            element->Fill({6, 0, 7, 3}, 0);
        }
    }
    EXPECT_EQ(std::ranges::count(window->CopyToPicture().GetPixels(), 0xFFFF00FF), 0);
}

TEST_P(Scale, DrawsLinesAroundAnElementAsThickOnEachSide)
{
    for (int x = 0; x < 5; ++x) {
        const sRect place{x, x, x + 15, x + 12};
        const std::unique_ptr<cWOffscreenCanvas> framed = CreateOffscreenCanvas({20, 20});
        framed->DrawRect(place, 0, 0xFFFFFF);
        const std::unique_ptr<cWOffscreenCanvas> lined = CreateOffscreenCanvas({20, 20});
        std::optional<cCanvas> element = lined->CreateSubCanvas(place);
        for (const int y : {0, 11})
            element->DrawLine({0, y}, {15, y}, 0xFFFFFF);
        for (const int column : {0, 14})
            element->DrawLine({column, 0}, {column, 12}, 0xFFFFFF);
        EXPECT_EQ(lined->CopyToPicture(), framed->CopyToPicture());
    }
}

TEST_P(Scale, KeepsWhatIsWrittenInsideItsMeasure)
{
    const std::u16string_view text = u"Égypte (fjord) Щука";
    const sSize size = CreateNormalFont()->Measure(text);
    for (int x = 2; x < 6; ++x) {
        const std::unique_ptr<cWOffscreenCanvas> canvas = CreateOffscreenCanvas({200, 40});
        canvas->SetTextColours(0xFFFFFF);
        canvas->DrawText({x, x}, text);
        // The measured box is painted black over the white text, so a pixel of any other colour
        // lies outside of the measure.
        canvas->Fill(sRect::At({x, x}, size), 0);
        EXPECT_EQ(std::ranges::count(canvas->CopyToPicture().GetPixels(), 0xFF000000),
                  std::ssize(canvas->CopyToPicture().GetPixels()));
    }
}

TEST_P(Scale, ShowsAllPixelsOfWhatWasDrawnForTheScreen)
{
    const sSize size = scale_.ToPixels(sSize{10, 10});
    std::vector<uint32_t> pixels(size_t(size.width * size.height));
    // Each pixel gets its own opaque colour, so one that is dropped or doubled shows in the row
    // compared below.
    std::iota(pixels.begin(), pixels.end(), 0xFF000000);
    const cPicture picture(size, pixels, scale_);
    EXPECT_EQ(picture.GetSize(), (sSize{10, 10}));
    for (int x = 0; x < 8; ++x) {
        const std::unique_ptr<cWOffscreenCanvas> canvas = CreateOffscreenCanvas({20, 10});
        canvas->DrawPictureBlended({x, 0}, picture);
        const cPicture drawn = canvas->CopyToPicture();
        const auto first = drawn.GetPixels().begin() + scale_.ToPixels(x);
        EXPECT_TRUE(std::equal(first, first + size.width, pixels.begin()));
    }
}

TEST(Canvas, DrawsInPixelsOfTheScreen)
{
    cCanvas::SetScale(cScale(144));
    const std::unique_ptr<cWOffscreenCanvas> canvas = CreateOffscreenCanvas({14, 14});
    canvas->DrawRect({2, 2, 12, 12}, 0xFFFFFF, 0xFF);
    const cPicture picture = canvas->CopyToPicture();
    // At 144 two units are three pixels: 14 becomes 21, 2 becomes 3 and 12 becomes 18, so the
    // border, one pixel thick, is at 3 and 17.
    cPicture expected({21, 21}, 0xFF000000);
    for (int y = 3; y < 18; ++y) {
        for (int x = 3; x < 18; ++x)
            expected.GetPixels()[size_t(21 * y + x)] =
                x == 3 || x == 17 || y == 3 || y == 17 ? 0xFFFF0000 : 0xFFFFFFFF;
    }
    EXPECT_TRUE(std::ranges::equal(picture.GetPixels(), expected.GetPixels()));
    cCanvas::SetScale(cScale());
}

} // namespace
} // namespace tessaro
