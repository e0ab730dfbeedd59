/*
 * Checks the arithmetic of regions and the drawing of rectangles, lines, pictures and copies on
 * tiny surfaces. Look turns a surface into rows of letters, so that a failed expectation can be
 * read as a picture. The tests count on a new surface being black, and several draw on the same
 * one repeatedly, so a later expectation includes what earlier calls left there.
 */
#include "platform/surface.h"

#include <gtest/gtest.h>

namespace tessaro::platform {
namespace {

// One letter for each pixel, from the top row: W white, . black, R G B, ? anything else.
std::vector<std::string> Look(const cSurface &surface)
{
    std::vector<std::string> rows;
    for (int y = 0; y < surface.Size().height; ++y) {
        rows.emplace_back();
        for (const uint32_t pixel : surface.Row(y)) {
            // The top byte is dropped, as it is no part of the colour.
            switch (pixel & 0xFFFFFF) {
            case 0xFFFFFF:
                rows.back() += 'W';
                break;
            case 0:
                rows.back() += '.';
                break;
            case 0xFF0000:
                rows.back() += 'R';
                break;
            case 0x00FF00:
                rows.back() += 'G';
                break;
            case 0x0000FF:
                rows.back() += 'B';
                break;
            default:
                rows.back() += '?';
            }
        }
    }
    return rows;
}

using cRows = std::vector<std::string>;

constexpr uint32_t kRed = 0x0000FF; // as colours are given
constexpr uint32_t kBlue = 0xFF0000;

TEST(Region, IsMadeOfRectanglesThatDoNotOverlap)
{
    cRegion region(sRect{0, 0, 10, 10});
    region.Subtract(sRect{2, 2, 8, 8});
    // The hole leaves a strip above, one at each side and one below. The comparison also fixes
    // their order, from top to bottom and then from left to right.
    EXPECT_EQ(region.Rects(),
              (std::vector<sRect>{{0, 0, 10, 2}, {0, 2, 2, 8}, {8, 2, 10, 8}, {0, 8, 10, 10}}));
    // Right and bottom edges are exclusive, so the hole itself touches nothing, while one more
    // column reaches the strip that starts at 8.
    EXPECT_FALSE(region.Touches({2, 2, 8, 8}));
    EXPECT_TRUE(region.Touches({2, 2, 9, 8}));

    region.Unite(sRect{2, 2, 8, 8});
    EXPECT_EQ(region, cRegion(sRect{0, 0, 10, 10}));
    region.Move(5, 0);
    // The moved region spans the columns 5 to 14, of which only column 5 lies left of 6.
    region.Intersect(sRect{0, 0, 6, 6});
    EXPECT_EQ(region.Bounds(), (sRect{5, 0, 6, 6}));
    region.Intersect(sRect{0, 0, 5, 6});
    EXPECT_TRUE(region.IsEmpty());
    EXPECT_EQ(region, cRegion());
    region.Unite(sRect{1, 1, 2, 2});
    EXPECT_EQ(region.Rects(), (std::vector<sRect>{{1, 1, 2, 2}}));
}

TEST(Surface, DrawsRectanglesWithTheirFrameInsideAndOnlyWhereItMay)
{
    const auto surface = cSurface::Make({6, 5});
    cRegion clip(surface->Bounds());
    // Takes two pixels out of row 1, which must stay black through both drawings.
    clip.Subtract(sRect{1, 1, 3, 2});
    surface->DrawRect(clip, {0, 0, 5, 4}, kBlue, kRed);
    EXPECT_EQ(Look(*surface), (cRows{"RRRRR.", "R..BR.", "RBBBR.", "RRRRR.", "......"}));
    surface->DrawRect(clip, {-3, -3, 90, 90}, kBlue, kBlue);
    EXPECT_EQ(Look(*surface), (cRows{"BBBBBB", "B..BBB", "BBBBBB", "BBBBBB", "BBBBBB"}));
}

TEST(Surface, DrawsLinesWithoutTheirEndPoint)
{
    const auto surface = cSurface::Make({6, 6});
    const cRegion clip(surface->Bounds());
    surface->DrawLine(clip, {0, 0}, {3, 0}, kRed);
    surface->DrawLine(clip, {5, 5}, {5, 2}, kRed);
    // Covers (0,5), (1,4), (2,3) and (3,2) but not (4,1). A line that ends where it starts, like
    // the next one, therefore draws nothing.
    surface->DrawLine(clip, {0, 5}, {4, 1}, kBlue);
    surface->DrawLine(clip, {2, 2}, {2, 2}, kRed);
    EXPECT_EQ(Look(*surface), (cRows{"RRR...", "......", "...B..", "..B..R", ".B...R", "B....R"}));
}

TEST(Surface, ShowsPicturesWithTheirBottomRowFirst)
{
    // The bottom row is red and a fully transparent blue, the top row a half transparent green and
    // white. DrawPicture ignores the transparency; BlendPicture leaves black for the blue and
    // 0x008000 for the green.
    const std::vector<uint32_t> pixels{0xFFFF0000, 0x000000FF, 0x8000FF00, 0xFFFFFFFF};
    const sPicture picture{pixels, {2, 2}};
    const auto surface = cSurface::Make({4, 2});
    const cRegion clip(surface->Bounds());
    surface->DrawPicture(clip, {0, 0}, picture);
    surface->BlendPicture(clip, {2, 0}, picture);
    EXPECT_EQ(Look(*surface), (cRows{"GW?W", "RBR."}));
    EXPECT_EQ(surface->Row(0)[2] & 0xFFFFFF, 0x008000U);

    // Just the top right pixel, a white one, falls on the surface, at its lower left corner.
    surface->DrawPicture(clip, {-1, 1}, picture);
    surface->DrawPicture(clip, {0, 0}, {pixels, {2, 3}}); // has too few pixels
    EXPECT_EQ(Look(*surface), (cRows{"GW?W", "WBR."}));
    // Pixels come back in the order that pictures use, bottom row first, with the top byte set to
    // 0xFF.
    EXPECT_EQ(surface->Pixels({0, 0, 2, 2}),
              (std::vector<uint32_t>{0xFFFFFFFF, 0xFF0000FF, 0xFF00FF00, 0xFFFFFFFF}));
    // An area that sticks out gives nothing at all, not the part that lies inside.
    EXPECT_TRUE(surface->Pixels({3, 0, 5, 2}).empty());
}

TEST(Surface, CopiesPartsOfAnotherAndOfItself)
{
    const auto source = cSurface::Make({3, 2});
    source->Fill(source->Bounds(), {0, 0, 1, 1}, kRed);
    source->Fill(source->Bounds(), {1, 1, 2, 2}, kBlue);
    const auto surface = cSurface::Make({4, 3});
    // The source area starts one column left of the source, so its red pixel lands at column 2 and
    // not at 1.
    surface->Copy(surface->Bounds(), {1, 1}, *source, {-1, 0, 90, 90});
    EXPECT_EQ(Look(*surface), (cRows{"....", "..R.", "...B"}));
    // The areas overlap at column 2 of row 1: its red must be read before the blue from (3,2) is
    // written over it.
    surface->Copy(surface->Bounds(), {1, 0}, *surface, {2, 1, 4, 3});
    EXPECT_EQ(Look(*surface), (cRows{".R..", "..B.", "...B"}));
}

TEST(Surface, IsNotMadeForImpossibleSizes)
{
    EXPECT_EQ(cSurface::Make({0, 10}), nullptr);
    EXPECT_EQ(cSurface::Make({-5, -5}), nullptr);
    // This makes 4 * 10^18 pixels, which still fit a signed 64-bit number, but their bytes, four
    // for each, do not.
    EXPECT_EQ(cSurface::Make({2'000'000'000, 2'000'000'000}), nullptr);
}

} // namespace
} // namespace tessaro::platform
