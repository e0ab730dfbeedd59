/*
 * Checks how a picture page is placed in a window, and that drawing it from tiles gives the same
 * pixels as the whole page. PlanDecode first decides whether a page is decoded smaller; the
 * geometry then works out zoom, rotation and scroll from page, decoded size and window. A view
 * asks for the tiles it wants, is given the missing ones, and composes the window from them.
 * Scrolling counts up from the bottom of the page, which both the expected scroll positions and
 * the comparison of pixels rely on.
 */
#include "viewers/picture/sheet_view.h"

#include <gtest/gtest.h>
#include <numeric>

namespace tessaro {
namespace {

cSheetGeometry Sheet(sSize page, sSize window, std::optional<sSize> decoded = {})
{
    cSheetGeometry geometry;
    geometry.Resize(window);
    geometry.SetPage(page, decoded.value_or(page));
    return geometry;
}

TEST(SheetGeometry, ReducesOnlyPagesMuchLargerThanTheScreen)
{
    // Page, whether it is standard, decoded size and tile. A reduced page fits into twice the
    // screen, 3840 by 2160: 5000 by 4000 shrinks by 0.54 to 2700 by 2160. No side falls below 1,
    // and a tile is no larger than the page. An empty tile means that the page is decoded whole.
    const std::tuple<sSize, bool, sSize, sSize> cases[] = {
        {{3000, 2000}, true, {3000, 2000}, {}},    {{5000, 4000}, true, {2700, 2160}, {1920, 1920}},
        {{5000, 4000}, false, {5000, 4000}, {}},   {{10000, 10000}, false, {2160, 2160}, {1920, 1920}},
        {{100000, 1}, true, {3840, 1}, {1920, 1}}, {{1000, 4320}, true, {500, 2160}, {1000, 1920}}};
    for (const auto &[page, isStandard, size, tile] : cases) {
        const sDecodePlan plan = PlanDecode(page, isStandard, {1920, 1080});
        EXPECT_EQ(plan.size, size) << page.width;
        EXPECT_EQ(plan.tile, tile) << page.width;
    }
}

TEST(SheetGeometry, ZoomsBetweenFitAndActualSize)
{
    cSheetGeometry sheet = Sheet({1200, 1200}, {600, 600});
    sheet.ZoomIn(3, {600, 150});
    // From the fit of 0.5 each step multiplies by 1.1: 0.5 * 1.331.
    EXPECT_NEAR(sheet.GetZoom(), 0.6655, 1e-9);
    // The point under the anchor stays in place. 150 from the top is page row 300, now at 199.65,
    // so the top lies 49.65 down. Of the 198.6 that can be scrolled, 148.95 remain below.
    EXPECT_EQ(sheet.GetScroll(), (sPoint{199, 149}));
    sheet.ZoomOut(1);
    // At 0.605 the page is 726 wide, so 126 is as far as it scrolls.
    EXPECT_EQ(sheet.GetScroll(), (sPoint{126, 94}));
    sheet.ZoomIn(20, {});
    EXPECT_EQ(sheet.GetZoom(), 1);
    sheet.ZoomOut(20);
    EXPECT_EQ(sheet, Sheet({1200, 1200}, {600, 600}));

    sheet.ZoomIn(1, {});
    // The zoom of 0.55 is below the new fit of 800 / 1200, so the page is fitted again.
    sheet.Resize({800, 800});
    EXPECT_TRUE(sheet.IsFitted());

    cSheetGeometry small = Sheet({100, 100}, {600, 600});
    small.ZoomIn(1, {});
    small.ScrollTo({5, 5});
    EXPECT_EQ(small, Sheet({100, 100}, {600, 600}));
}

TEST(SheetGeometry, AReducedPageJumpsToItsActualSizeAndBack)
{
    cSheetGeometry sheet = Sheet({5000, 4000}, {2500, 2000}, sSize{2700, 2160});
    sheet.ZoomIn(1, {});
    EXPECT_EQ(sheet.GetZoom(), 1);
    sheet.Rotate(90);
    sheet.ZoomOut(1);
    // 0.54 is the scale of the decoded picture, 2700 / 5000. Between it and 1 there is no step.
    EXPECT_DOUBLE_EQ(sheet.GetZoom(), 0.54);
}

TEST(SheetGeometry, TurningFitsAnewAndNeverScrollsBesideThePage)
{
    cSheetGeometry sheet = Sheet({1000, 500}, {600, 600});
    sheet.Rotate(-90);
    EXPECT_EQ(sheet.GetRotation(), 270);
    EXPECT_DOUBLE_EQ(sheet.GetZoom(), 0.6);
    sheet.ActualSize();
    sheet.ScrollTo({999, 999});
    // Turned, the page is 500 wide in a window of 600 and can't scroll sideways, while 1000 - 600
    // = 400 remain in height.
    EXPECT_EQ(sheet.GetScroll(), (sPoint{0, 400}));
    sheet.Rotate(90);
    EXPECT_EQ(sheet.GetScroll(), sPoint{});
}

TEST(SheetView, TilesShowTheSameAsTheWholePageHoweverItIsTurnedAndScrolled)
{
    cPicture page({50, 40}, 0);
    // Each pixel gets its own value, so a tile put in the wrong place or turned wrongly can't go
    // unnoticed.
    std::iota(page.GetPixels().begin(), page.GetPixels().end(), 0xFF000000);
    sSheetView view{
        Sheet({50, 40}, {9, 7}, sSize{5, 4}), std::make_shared<cPicture>(sSize{5, 4}, 0), {12, 12}, {}};
    // While fitted, the reduced picture is enough and no tile is needed.
    EXPECT_TRUE(view.GetMissingTiles().IsEmpty());
    view.geometry.ActualSize();
    for (int angle = 0; angle < 360; angle += 90, view.geometry.Rotate(90)) {
        cPicture turned = page;
        turned.Rotate(angle);
        // Each of these stays within reach however the page is turned: 31 is 40 - 9 and 33 is 40 -
        // 7.
        for (const sPoint scroll : {sPoint{0, 0}, {8, 11}, {31, 33}, {30, 2}}) {
            view.geometry.ScrollTo(scroll);
            std::vector<sSheetTile> decoded;
            for (const sRect &place : view.GetWantedTiles()) {
                // Only what is missing is decoded, so tiles kept from the step before have to be
                // right as well.
                if (place.Intersected(view.GetMissingTiles()) == place)
                    decoded.push_back({place, std::make_shared<cPicture>(page.Cut(place))});
            }
            view.AddTiles(decoded);
            // A window of 9 by 7 touches at most two tiles of 12 each way, so those out of view
            // must have been dropped.
            EXPECT_LE(view.tiles.size(), 4u);
            EXPECT_TRUE(view.Compose() ==
                        turned.Cut(sRect::At({scroll.x, turned.GetHeight() - 7 - scroll.y}, {9, 7})))
                << angle << " " << scroll.x;
        }
    }
}

} // namespace
} // namespace tessaro
