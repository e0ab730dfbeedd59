/*
 * Checks how pictures are unpacked, chosen by screen resolution, resampled and turned. Pack builds
 * the packed form that LoadPacked reads, and GreyRow makes one-row pictures whose averages can be
 * worked out by hand. Pixels are listed from the lowest row up.
 */
#include "gui/draw/canvas.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace tessaro {
namespace {

using cPixels = std::vector<uint32_t>;

// A row whose pixels have the value in every channel.
cPicture GreyRow(const std::vector<uint32_t> &values)
{
    cPixels pixels;
    // Multiplying repeats the byte in all four channels, so 50 gives 0x32323232; values must stay
    // below 256.
    for (const uint32_t value : values)
        pixels.push_back(value * 0x01010101);
    return {{int(values.size()), 1}, pixels};
}

std::vector<uint8_t> Pack(int32_t width, int32_t height, const cPixels &pixels)
{
    // Room for the worst case; compress then sets the size to what it used, and the rest is cut
    // off behind the 8 bytes of width and height.
    uLongf size = compressBound(4 * pixels.size());
    std::vector<uint8_t> data(8 + size);
    std::memcpy(&data[0], &width, 4);
    std::memcpy(&data[4], &height, 4);
    compress(&data[8], &size, reinterpret_cast<const Bytef *>(pixels.data()), 4 * pixels.size());
    data.resize(8 + size);
    return data;
}

TEST(Picture, LoadsWhatWasPackedAndRefusesAbsurdSizes)
{
    EXPECT_EQ(cPicture::LoadPacked(Pack(2, 1, {7, 8})), cPicture({2, 1}, cPixels{7, 8}));
    EXPECT_EQ(cPicture::LoadPacked(Pack(2, 2, {7, 8})), cPicture({2, 2}, cPixels{7, 8, 0, 0}));
    EXPECT_EQ(cPicture::LoadPacked(Pack(0x10000, 1, {})).GetWidth(), 0x10000);
    for (const auto &[width, height] : {std::pair{0x10001, 1}, {0x10000, 0x10000}, {0, 5}, {-1, -1}})
        EXPECT_TRUE(cPicture::LoadPacked(Pack(width, height, {7})).IsEmpty());
    EXPECT_TRUE(cPicture::LoadPacked({}).IsEmpty());
}

TEST(Picture, HasThePixelsThatTheScreenAsksFor)
{
    // 2 x 1 units: as they are, and for screens of 144 and 288 dots per inch.
    const std::vector<uint8_t> data =
        Pack(2, 1, {1, 1, 144, 2, 2, 2, 2, 2, 2, 288, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3});
    // The smallest variant that is not coarser than the screen is taken: 120 gets the one for 144,
    // 192 the one for 288, and 384, beyond them all, the largest.
    for (const auto &[dpi, pixels, pixel] : {std::tuple{96, sSize{2, 1}, 1U},
                                             {120, {3, 2}, 2},
                                             {144, {3, 2}, 2},
                                             {192, {6, 3}, 3},
                                             {384, {6, 3}, 3}}) {
        cCanvas::SetScale(cScale(dpi));
        const cPicture picture = cPicture::LoadPacked(data);
        EXPECT_EQ(picture.GetSize(), (sSize{2, 1}));
        EXPECT_EQ(picture.GetPixelSize(), pixels);
        EXPECT_EQ(std::ranges::count(picture.GetPixels(), pixel), std::ssize(picture.GetPixels()));
        EXPECT_EQ(picture.MakeForScreen().GetPixelSize(), cScale(dpi).ToPixels(sSize{2, 1}));
        EXPECT_EQ(picture.Cut({1, 0, 2, 1}).GetSize(), (sSize{1, 1}));
    }
    // The scale is not tied to one canvas, so later tests would run at 384 without this.
    cCanvas::SetScale(cScale());
}

TEST(Picture, BecomesSmallerByAveragingAndLargerByBlending)
{
    EXPECT_EQ(GreyRow({0, 100, 200, 255}).ResampleTo({2, 1}), GreyRow({50, 227}));
    // Each new pixel covers one and a half old ones: (0 + 45) / 1.5 = 30 and (45 + 255) / 1.5 =
    // 200.
    EXPECT_EQ(GreyRow({0, 90, 255}).ResampleTo({2, 1}), GreyRow({30, 200}));
    EXPECT_EQ(GreyRow({10, 20}).ResampleTo({4, 1}), GreyRow({10, 10, 15, 20}));
    EXPECT_TRUE(GreyRow({1}).ResampleTo({0, 5}).IsEmpty());

    // Both ways at once, and an even colour stays even.
    const cPicture even({31, 17}, 0xFF336699);
    for (const sSize size : {sSize{7, 40}, {100, 3}, {13, 13}, {64, 64}})
        EXPECT_EQ(even.ResampleTo(size), cPicture(size, 0xFF336699));
    const cPicture square({2, 2}, cPixels{0, 40, 80, 120});
    EXPECT_EQ(square.ResampleTo({1, 1}), cPicture({1, 1}, 60));
    EXPECT_EQ(cPicture({1, 1 << 20}, 7).ResampleTo({240, 190}), cPicture({240, 190}, 7));
}

TEST(Picture, TurnsToTheRight)
{
    // 3 4 5
    // 0 1 2
    const cPicture picture({3, 2}, cPixels{0, 1, 2, 3, 4, 5});
    cPicture turned = picture;
    EXPECT_TRUE(turned.Rotate(90));
    // Seen from the top this is 0 3, 1 4, 2 5: the left column has become the top row.
    EXPECT_EQ(turned, cPicture({2, 3}, cPixels{2, 5, 1, 4, 0, 3}));
    EXPECT_TRUE(turned.Rotate(180));
    // Refused, and the picture stays as it was, so 90 + 180 + 90 comes back to the start.
    EXPECT_FALSE(turned.Rotate(45));
    EXPECT_TRUE(turned.Rotate(90));
    EXPECT_EQ(turned, picture);
    EXPECT_TRUE(turned.Rotate(270));
    EXPECT_TRUE(turned.Rotate(90));
    EXPECT_EQ(turned, picture);
    turned.FlipVertical();
    EXPECT_EQ(turned, cPicture({3, 2}, cPixels{3, 4, 5, 0, 1, 2}));
}

} // namespace
} // namespace tessaro
