// Forms that the tools behind the scene's files do not write, put together here. Through the decoder process.

#include "pictures/pict_base.h"
#include "support/pictures.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// A letter for each pixel, from the top row down.
std::string LettersOf(const std::string &file, int page = 0)
{
    // Pages are drawn on white, so transparent pixels come out as W. An unknown format gives an
    // empty string. The pixels hold the bottom row first, hence the loop from the last row down.
    const std::unique_ptr<cPictBase> document = DetectPictureFormat(StreamOf(file));
    const sPixels picture = document ? document->DecodePage(page, kWhitePixel) : sPixels{};
    std::string letters;
    for (int y = picture.size.height; y-- > 0;) {
        for (int x = 0; x < picture.size.width; ++x)
            letters += ColourLetter(picture.pixels[size_t(y * picture.size.width + x)]);
        letters += y > 0 ? " " : "";
    }
    return letters;
}

// Makes the 40 bytes that follow the file header in a BMP; a positive height means that the bottom
// row comes first.
std::string BitmapHeader(int width, int height, int bits, int coding = 0)
{
    return LittleEndian(40, 4) + LittleEndian(uint64_t(width), 4) + LittleEndian(uint64_t(height), 4) +
           LittleEndian(1, 2) + LittleEndian(uint64_t(bits), 2) + LittleEndian(uint64_t(coding), 4) +
           std::string(20, '\0');
}

TEST(BuiltPictures, ABitmapOfRunsMayJumpAndEndEarly)
{
    const std::string palette = Literal("\0\0\0\0\xFF\xFF\xFF\0") + std::string(254 * 4, '\0');
    const std::string rows = Literal("\0\3\1\0\1\0\0\0" // three plain pixels, and the end of the row
                                     "\0\2\1\1"         // one to the right and one row up
                                     "\2\1\0\1");       // two white ones, and the end
    // After the bottom row the position is row 1, column 0. The jump leads to row 2, column 1,
    // where the two white pixels go, and what was passed over comes out black.
    EXPECT_EQ(LettersOf(BitmapHeader(4, 4, 8, 1) + palette + rows), "KKKK KWWK KKKK WKWK");
}

TEST(BuiltPictures, AnIconIsTransparentByItsAlphaOrElseByItsMask)
{
    // Red, and as high again for the mask, which hides the lower left pixel.
    const auto iconWithAlphaAtUpperRight = [](const std::string &alpha) {
        // Pixels start at the lower left, so the three clear ones leave the given alpha to the
        // upper right. The mask also starts with the lower row, four bytes for each.
        const std::string red = Literal("\0\0\xFF"), clear = red + Literal("\0");
        const std::string bitmap =
            BitmapHeader(2, 4, 32) + clear + clear + clear + red + alpha + Literal("\x80\0\0\0\0\0\0\0");
        return Literal("\0\0\1\0\1\0\2\2\0\0\1\0\x20\0") + LittleEndian(bitmap.size(), 4) +
               LittleEndian(22, 4) + bitmap;
    };
    // One alpha above 0 is enough for the alpha to count and the mask to be ignored. With 0
    // throughout, the mask decides.
    EXPECT_EQ(LettersOf(iconWithAlphaAtUpperRight("\xFF")), "WR WW");
    EXPECT_EQ(LettersOf(iconWithAlphaAtUpperRight(Literal("\0"))), "RR WR");
}

TEST(BuiltPictures, AnAppleIconMayHoldItsAlphaInFront)
{
    // A length byte from 0x80 up repeats the next byte that many times less 125: 130 and 126 make
    // the 256 pixels of a 16 by 16 channel.
    const auto channel = [](const std::string &value) { return "\xFF" + value + "\xFB" + value; };
    // A length byte below 0x80 is followed by one plain byte more than it says, so two runs of 128
    // fill a channel.
    const std::string plain = "\x7F" + std::string(128, '\xFF');
    const std::string data =
        "ARGB" + channel("\xFF") + plain + plain + channel(Literal("\0")) + channel(Literal("\0"));
    // Both lengths include their own eight bytes of header.
    const std::string file =
        "icns" + BigEndian(data.size() + 16, 4) + "ic04" + BigEndian(data.size() + 8, 4) + data;
    EXPECT_EQ(LettersOf(file).substr(0, 17), std::string(16, 'R') + " ");
}

TEST(BuiltPictures, AFrameOfAGifMayBeTakenAwayAgain)
{
    const std::string &frames = PictureFile("frames.gif");
    // The fourth byte of this block holds the disposal in bits 2 to 4: 1 leaves the frame, 2
    // clears its area, and 3 brings back what was there before. It shows in the frame after, which
    // is page 2.
    const size_t secondControl = frames.find("\x21\xF9", frames.find("\x21\xF9") + 1);
    // Row 12, column 16, where a row is 64 letters and a space.
    constexpr size_t kMiddleOfTheSquare = 12 * 65 + 16;
    for (const auto &[disposal, letter] : {std::pair('\4', 'K'), {'\x08', 'W'}, {'\x0C', 'R'}}) {
        const std::string file = Patched(frames, {{secondControl + 3, std::string(1, disposal)}});
        EXPECT_EQ(LettersOf(file, 2)[kMiddleOfTheSquare], letter);
    }
}

TEST(BuiltPictures, SmallFormsOfOldFormats)
{
    // Two pixels of 16 bits with five for each colour: 0x7C00 is full red and 0x001F full blue.
    const std::string targa =
        Patched(std::string(18, '\0'), {{2, "\2"}, {12, "\2"}, {14, "\1"}, {16, "\x10"}});
    EXPECT_EQ(LettersOf(targa + Literal("\0\x7C\x1F\0")), "RB");
    // The last column is 3, so four pixels of one bit: 0x50 begins with 0101, and the second byte
    // only fills up the row.
    const std::string pcx = Patched(std::string(128, '\0'), {{0, "\x0A\5\1\1"}, {8, "\3"}, {65, "\1\2"}});
    EXPECT_EQ(LettersOf(pcx + "\x50" + Literal("\0")), "KWKW");
    // A colour name may hold a space, and the colour after c goes before the one after m.
    EXPECT_EQ(
        LettersOf("/* XPM */ {\"3 1 3 1\", \"a c Light Grey\", \"b c grey0\", \"c m white c red\", \"abc\"}"),
        "WKR");
    const std::string &old = PictureFile("old.bmp");
    EXPECT_EQ(LettersOf(old.substr(14)), LettersOf(old));
}

TEST(BuiltPictures, ASegmentOfAJpegThatNobodyNeedsIsSkipped)
{
    // The length 0xFFFF counts its own two bytes, so 65533 follow, the most a segment can hold.
    const std::string comment = "\xFF\xFE\xFF\xFF" + std::string(65533, 'c');
    const std::string &photo = PictureFile("a.jpg");
    EXPECT_EQ(LettersOf(photo.substr(0, 2) + comment + comment + photo.substr(2)), LettersOf(photo));
}

// --- DICOM

class Dicom : public testing::Test {
protected:
    using cNumber = std::string (*)(uint64_t number, size_t bytes);

    std::string Element(uint16_t group, uint16_t element, const std::string &type,
                        const std::string &value) const
    {
        // These types have two reserved bytes and a length of four bytes; the others used here
        // have a length of two.
        const bool isLong = type == "OW" || type == "OB";
        // Group 2 is little-endian even in a big-endian file, since it is what names the byte
        // order.
        const cNumber number = group == 2 ? LittleEndian : order;
        return number(group, 2) + number(element, 2) + type +
               (isLong ? Literal("\0\0") + number(value.size(), 4) : number(value.size(), 2)) + value;
    }
    // Of one row.
    std::string File(int width, int bits, const std::string &colours, const std::string &more,
                     const std::string &pixels) const
    {
        const auto word = [this](uint16_t element, int value) {
            return Element(0x28, element, "US", order(uint64_t(value), 2));
        };
        // Values need an even length, hence the byte of padding at the end.
        const std::string syntax =
            order == BigEndian ? Literal("1.2.840.10008.1.2.2\0") : "1.2.840.10008.1.2.1 ";
        return std::string(128, '\0') + "DICM" + Element(2, 0x10, "UI", syntax) +
               word(2, colours.starts_with("YBR") ? 3 : 1) + Element(0x28, 4, "CS", colours) + word(0x10, 1) +
               word(0x11, width) + word(0x100, bits) + word(0x101, bits) + more +
               Element(0x7FE0, 0x10, "OW", pixels);
    }

    cNumber order = LittleEndian;
};

TEST_F(Dicom, GreysGoFromTheLeastToTheGreatestOrByTheWindow)
{
    for (const cNumber one : {LittleEndian, BigEndian}) {
        order = one;
        const std::string pixels = order(1000, 2) + order(1100, 2) + order(3000, 2);
        // Spans about 1000 to 1100, so 1100 is already white. Without it the greys run from 1000
        // to 3000, and 1100 stays dark.
        const std::string window = Element(0x28, 0x1050, "DS", "1050") + Element(0x28, 0x1051, "DS", "101 ");
        EXPECT_EQ(LettersOf(File(3, 16, "MONOCHROME2 ", "", pixels)), "KKW");
        EXPECT_EQ(LettersOf(File(3, 16, "MONOCHROME2 ", window, pixels)), "KWW");
        EXPECT_EQ(LettersOf(File(3, 16, "MONOCHROME1 ", window, pixels)), "WKK");
    }
    // The lowest bit is the first pixel: 0x05 gives 1, 0, 1, 0.
    EXPECT_EQ(LettersOf(File(4, 1, "MONOCHROME2 ", "", Literal("\x05\0"))), "WKWK");
}

TEST_F(Dicom, TheSizeOfItsIconIsNotThatOfThePicture)
{
    const std::string item = "\xFE\xFF", open = "\xFF\xFF\xFF\xFF", closed = Literal("\0\0\0\0");
    // Neither the sequence nor its item gives a length, so the reader has to follow them to their
    // end marks. The 9 columns inside must not replace the picture's 2.
    const std::string icon = Literal("\x88\0\0\2SQ\0\0") + open + item + Literal("\0\xE0") + open +
                             Element(0x28, 0x11, "US", LittleEndian(9, 2)) + item + "\x0D\xE0" + closed +
                             item + "\xDD\xE0" + closed;
    EXPECT_EQ(LettersOf(File(2, 8, "MONOCHROME2 ", icon, Literal("\0\xFF"))), "KW");
}

TEST_F(Dicom, ColoursMayComeFromAPaletteOrAsLumaAndChroma)
{
    // Two entries of 16 bits, of which the first is for the value 7.
    const std::string shape = LittleEndian(2, 2) + LittleEndian(7, 2) + LittleEndian(16, 2);
    const std::string palette =
        Element(0x28, 0x1101, "US", shape) + Element(0x28, 0x1201, "OW", Literal("\0\xFF\0\0")) +
        Element(0x28, 0x1202, "OW", Literal("\0\0\0\0")) + Element(0x28, 0x1203, "OW", Literal("\0\0\0\xFF"));
    // 6 lies below the first value and takes the first entry, red; 9 lies above the last and takes
    // the last, blue.
    EXPECT_EQ(LettersOf(File(4, 8, "PALETTE COLOR ", palette, "\6\7\x08\x09")), "RRBB");
    EXPECT_EQ(LettersOf(File(2, 8, "YBR_FULL", "", "\x4C\x55\xFF\x1D\xFF\x6B")), "RB");
}

} // namespace
} // namespace tessaro
