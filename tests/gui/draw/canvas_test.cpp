/*
 * Paints on small canvases and compares pixels, or the rectangles that the calls return, to check
 * clipping, text placement and scaled pictures. Several tests start from a white canvas and let
 * Ink find what was painted. Rectangles leave out their right and lower edges, and pictures store
 * their lowest row first, so expected pixel lists read from the bottom up.
 */
#include "gui/draw/canvas.h"

#include "gui/draw/fonts.h"
#include "gui/draw/narrow_text.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

constexpr uint32_t kWhite = 0xFFFFFF;

// The smallest rectangle around all that is not white.
sRect Ink(const cWOffscreenCanvas &canvas)
{
    const cPicture picture = canvas.CopyToPicture();
    // Starts inside out, so that the first pixel found sets all four sides; a canvas that stayed
    // white gives this inverted rectangle back.
    sRect ink{canvas.GetWidth(), canvas.GetHeight(), 0, 0};
    for (int y = 0; y < picture.GetHeight(); ++y) {
        for (int x = 0; x < picture.GetWidth(); ++x) {
            const int row = picture.GetHeight() - 1 - y;
            if (picture.GetPixels()[size_t(row * picture.GetWidth() + x)] != 0xFFFFFFFF)
                ink = {std::min(ink.left, x), std::min(ink.top, y), std::max(ink.right, x + 1),
                       std::max(ink.bottom, y + 1)};
        }
    }
    return ink;
}

std::unique_ptr<cWOffscreenCanvas> WhiteCanvas(int width, int height)
{
    auto canvas = CreateOffscreenCanvas({width, height});
    canvas->Fill({0, 0, width, height}, kWhite);
    return canvas;
}

TEST(Canvas, PaintsChildrenAtTheirPlaceAndOnlyWhereTheyMayBeSeen)
{
    const auto canvas = WhiteCanvas(100, 100);
    // Scrolled half out to the left, and reaching out to the right.
    std::optional<cCanvas> child = canvas->CreateSubCanvas({-20, 10, 30, 40});
    // In the canvas this is {-20, 10, 30, 40}, of which columns 0 to 29 show. The child's width
    // stays 50, hidden part included.
    child->DrawRect({0, 0, 50, 30}, 0, 0);
    EXPECT_EQ(child->GetWidth(), 50);
    EXPECT_EQ(Ink(*canvas), (sRect{0, 10, 30, 40}));

    child = canvas->CreateSubCanvas({90, 90, 200, 200});
    std::optional<cCanvas> grandchild = child->CreateSubCanvas({5, 5, 10, 10});
    grandchild->Fill({-50, -50, 50, 50}, 0);
    EXPECT_EQ(Ink(*canvas), (sRect{0, 10, 100, 100}));
    // The grandchild starts at 90 + 5 = 95, so of the four pixels around that corner only the
    // lower right one is black, which is second in the list.
    EXPECT_EQ(canvas->CopyToPicture({94, 94, 96, 96}),
              cPicture({2, 2}, std::vector<uint32_t>{0xFFFFFFFF, 0xFF000000, 0xFFFFFFFF, 0xFFFFFFFF}));
    EXPECT_FALSE(canvas->CreateSubCanvas({100, 0, 120, 20}));
}

TEST(Canvas, LeavesAloneWhatIsExcludedAndWhatIsNotDamaged)
{
    const auto window = cSurface::Make({100, 100});
    cCanvas canvas(*window, sRect{0, 0, 50, 100});
    canvas.ExcludeClipRect({10, 10, 20, 20});
    EXPECT_FALSE(canvas.IsRectVisible({12, 12, 18, 18}));
    EXPECT_FALSE(canvas.IsRectVisible({60, 0, 90, 90}));
    canvas.Fill({0, 0, 100, 100}, kWhite);
    const auto isWhite = [&](int x, int y) { return (window->Row(y)[size_t(x)] & kWhite) == kWhite; };
    EXPECT_TRUE(isWhite(9, 9));
    EXPECT_FALSE(isWhite(15, 15));
    EXPECT_FALSE(isWhite(50, 50));

    // Gives back the part of the excluded square from 15 on, but nothing beyond the damaged area:
    // column 50 stays untouched although this rectangle reaches to 60.
    canvas.AddClipRect({15, 15, 60, 20});
    EXPECT_FALSE(canvas.IsRectVisible({10, 10, 20, 15}));
    canvas.Fill({0, 0, 100, 100}, kWhite);
    EXPECT_FALSE(isWhite(14, 15));
    EXPECT_TRUE(isWhite(15, 15));
    EXPECT_FALSE(isWhite(50, 15));
}

TEST(Canvas, WritesUtf8AsItWritesWideText)
{
    const auto wide = WhiteCanvas(60, 90);
    const auto narrow = WhiteCanvas(60, 90);
    const std::u16string_view text = u"Файлы и папки";
    const std::string_view bytes = "Файлы и папки";
    wide->DrawText({}, text);
    DrawTextUtf8(*narrow, {}, bytes);
    EXPECT_EQ(DrawTextInBoxUtf8(*narrow, {0, 20, 60, 40}, bytes, eAlign::Right, 3, 5),
              wide->DrawTextInBox({0, 20, 60, 40}, text, eAlign::Right, 3, 5));
    EXPECT_EQ(DrawWrappedTextUtf8(*narrow, {0, 40, 60, 90}, bytes),
              wide->DrawWrappedText({0, 40, 60, 90}, text));
    EXPECT_EQ(narrow->CopyToPicture(), wide->CopyToPicture());
    EXPECT_EQ(MeasureTextA(*narrow, bytes), wide->MeasureText(text));
    // The 24 bytes hold 13 characters, 11 letters of two bytes and two spaces, and there is one
    // extent for each character.
    EXPECT_EQ(GetCharExtentsA(*CreateNormalFont(), bytes).size(), text.size());
}

TEST(Canvas, CutsATextThatIsTooLongForItsBox)
{
    const auto canvas = WhiteCanvas(300, 30);
    const int width = canvas->MeasureText(u"Documents").width;
    const sRect whole = canvas->DrawTextInBox({10, 0, 10 + width, 30}, u"Documents", eAlign::Centre);
    EXPECT_EQ(whole, sRect::At({10, 8}, {width, 13}));

    // One pixel less than the text needs is enough to have it cut; a box of 4 pixels leaves
    // nothing to draw.
    const sRect cut = canvas->DrawTextInBox({10, 0, 9 + width, 30}, u"Documents");
    EXPECT_LT(cut.Width(), width);
    EXPECT_EQ(cut.left, 10);
    EXPECT_TRUE(canvas->DrawTextInBox({10, 0, 14, 30}, u"Documents").IsEmpty());
    EXPECT_EQ(canvas->DrawTextInBox({0, 0, 200, 13}, u"a", eAlign::Right).right, 200);
}

TEST(Canvas, FillsTheBoxOfATextThatHasABackground)
{
    const auto canvas = WhiteCanvas(100, 30);
    canvas->SetTextColours(0, 0xFF0000);
    canvas->DrawTextInBox({10, 5, 90, 25}, u"x");
    EXPECT_EQ(Ink(*canvas), (sRect{10, 5, 90, 25}));
}

TEST(Canvas, ZoomsOnlyWhatShowsOfAPicture)
{
    // Seen from the top: red, green; blue, white.
    const cPicture picture({2, 2}, {0xFF0000FF, 0xFFFFFFFF, 0xFFFF0000, 0xFF00FF00});
    const auto canvas = WhiteCanvas(10, 10);
    const auto pixel = [&](int x, int y) {
        return canvas->CopyToPicture({x, y, x + 1, y + 1}).GetPixels()[0];
    };
    // Each source pixel becomes 50 x 50. Moved left by 45, red ends at column 4 and green begins
    // at 5. Moved up by 60, as in the next call, the lower row covers the canvas.
    canvas->DrawPictureScaled(picture, {100, 100}, {-45, 0}, eFilter::AreaAverage);
    EXPECT_EQ(pixel(4, 9), 0xFFFF0000);
    EXPECT_EQ(pixel(5, 9), 0xFF00FF00);
    canvas->DrawPictureScaled(picture, {100, 100}, {0, -60});
    EXPECT_EQ(pixel(5, 5), 0xFF0000FF);
    // The cut reaches to column 5 but the picture ends at 2, so a single green pixel is left,
    // which is stretched over the whole canvas.
    canvas->DrawPicture({}, picture.Cut({1, 0, 5, 1}), {10, 10});
    EXPECT_EQ(pixel(9, 9), 0xFF00FF00);
}

TEST(Canvas, KeepsTextOutOfItsMargins)
{
    const auto canvas = WhiteCanvas(100, 20);
    EXPECT_EQ(canvas->DrawTextInBox({0, 0, 100, 20}, u"a", eAlign::Right, 0, 7).right, 93);
    EXPECT_TRUE(canvas->DrawTextInBox({0, 0, 10, 20}, u"a", eAlign::Left, 5, 5).IsEmpty());
}

} // namespace
} // namespace tessaro
