/*
 * Checks the LZW decoder for the GIF and TIFF flavours against pictures, generated streams and
 * damaged input. The generator does not compress a given text: it draws random codes, keeps the
 * dictionary a decoder would have at that point, and records both the packed codes and the text
 * they mean. The decoder must then reproduce that text, stop at a limit with the beginning intact,
 * and keep its output within the limit for noise.
 */
#include "base/codecs/lzw.h"

#include "support/hex.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>
#include <string>

namespace tessaro {
namespace {

// The pixels of one grey picture, 32 x 20, which netpbm wrote as a GIF and as a TIFF.
std::vector<uint8_t> Picture()
{
    std::vector<uint8_t> pixels;
    uint32_t random = 1;
    for (int i = 0; i < 32 * 20; ++i) {
        // Keeping 31 bits makes the overflow of the 32-bit product harmless. The pixel is bits 16
        // to 18, a value from 0 to 7.
        random = (random * 1103515245 + 12345) & 0x7FFFFFFF;
        pixels.push_back(random >> 16 & 7);
    }
    return pixels;
}

const std::vector<uint8_t> kGifPicture = FromHex(
    "6816d332c494434838372871bac102600986530422311dd2200828e12ad8e59540519086101996c26701000c30b95c40b61b"
    "00020f81f0202539a11a4268493a7d5801614825a230bc8727e63838e5748586706810f51883d8c1556420a96d4f173b0500"
    "2c0b10695e0f75005f113b224e475c7c391f2b049210564c1a2f4e711a0b0435334d9a1a6714301e21273b7b5298759a7116"
    "32147ba81201be451d4b3a4ebb16650b0f07712f0f9a0b403b3e42be2e1733b8216d9a6d2f3d75054112d9146d0da1734f75"
    "79480bbe60d4721e706d17d85a691fa38b7ba55a0c1617004811b165190c47d09c40ca73a2941143454e3080c2418726402f"
    "347488c0a148a98c2f04927234684b1e7f523008696081d2846961684c5800ae878a0861fa503042411cae9a0afccd0c36c1"
    "c60417a50a2400");

const std::vector<uint8_t> kTiffPicture = FromHex(
    "800180c0101c140403020180a0702010020787806040203c540d10010021c02034180a018d01216078500c0402900124d028"
    "843e2d1d000140b1c0300a1206870162f0300000071098cc4032a9980c00018380a7407a54728d488901233438e47e2f2400"
    "cea33228d432095603d1e213f01c7e633202c16753b0346a6b0401ca40f269ec12814cb2d1e1f3302802490384586ad07b68"
    "02af0999c6a8d3faa5d26317918131508a75122527a35a62503024b65745c944abf0c9445a331f99dce9590b6e4ad30e9543"
    "2e7a0850076d3d8ad0e6546d9c3abb038381ed32783e4a073899cda75b69343e57b08cd97256593cd6da059cc2ba30cb2c17"
    "336ba3db6e34081edab1ccb545ad16587f42a5618be6f0773ced4a090e87802951aa9f0e50c3390a3310b8a3ecea7cbf27a8"
    "fa08a422899324bc24e8922a84a289eb3b08a4efd338c32f6a9ae2fb2948827482a1cc6216e5ab29621681bb09aa4484ab2b"
    "aa189f218ed36116a04fb456dca16972169333a02a02");

// Random codes, and what a plain dictionary makes of them.
struct sStream {
    std::vector<uint8_t> codes;
    std::vector<uint8_t> text;
};

// Between codes, entries_ and last_ mirror a decoder that has read everything so far. Entry n has
// the code clear_ + 2 + n, as the clear and end codes come first: a width of 9 gives 256, 257 and
// entries from 258.
class cStreamMaker {
public:
    cStreamMaker(eLZW format, uint32_t firstWidth, uint32_t seed)
        : isTiff_(format == eLZW::Tiff), firstWidth_(firstWidth), clear_(1u << (firstWidth - 1)),
          random_(seed)
    {
    }

    // Clear codes come on top of codeCount, and the end code closes the stream. Nothing is reset
    // here, so one maker is good for one stream.
    sStream Make(int codeCount)
    {
        for (int i = 0; i < codeCount; ++i) {
            // Rare enough that the dictionary can fill up and stay full for a while before it is
            // cleared.
            if (Random(6000) == 0)
                Put(clear_);
            PutString(RandomCode());
        }
        Put(clear_ + 1);
        return stream_;
    }

private:
    using cString = std::vector<uint8_t>;

    // The code that the next entry will get; 4096 means that the dictionary is full.
    uint32_t FirstFree() const { return clear_ + 2 + static_cast<uint32_t>(entries_.size()); }

    uint32_t Random(uint32_t below) { return static_cast<uint32_t>(random_() % below); }

    // A third of them is the newest entry, which gives long strings.
    uint32_t RandomCode()
    {
        // Normally the newest code is the one still being defined, which a decoder must derive
        // from the previous string. Right after a clear there is no previous string, and a full
        // dictionary defines nothing more, so then the last existing code is the limit.
        const uint32_t newest = FirstFree() - (last_.empty() || FirstFree() == 4096 ? 1 : 0);
        const uint32_t code = Random(3) == 0 ? newest : Random(newest + 1);
        // A clear or end code drawn by chance would change the stream's state, so it becomes the
        // byte 0.
        return code == clear_ || code == clear_ + 1 ? 0 : code;
    }

    void PutString(uint32_t code)
    {
        cString string = {static_cast<uint8_t>(code)};
        // A code that is not in the dictionary yet means the previous string plus its own first
        // byte: after "ab" it stands for "aba".
        if (code >= clear_)
            string = code < FirstFree() ? entries_[code - clear_ - 2] : With(last_, last_[0]);
        // Must come before the new entry is added, since the width depends on the entries known
        // before this code.
        Put(code);
        stream_.text.insert(stream_.text.end(), string.begin(), string.end());
        // The first string after a clear has no predecessor and so adds no entry.
        if (!last_.empty() && FirstFree() < 4096)
            entries_.push_back(With(last_, string[0]));
        last_ = string;
    }

    void Put(uint32_t code)
    {
        // TIFF widens one code earlier: with first width 9 it goes to 10 bits when the next free
        // code is 511, GIF when it is 512. The clamp keeps 12 bits once the dictionary is full.
        const uint32_t next = FirstFree() + (isTiff_ ? 1 : 0);
        const uint32_t width = std::clamp(static_cast<uint32_t>(std::bit_width(next)), firstWidth_, 12u);
        for (uint32_t i = 0; i < width; ++i, ++bitCount_) {
            if (bitCount_ % 8 == 0)
                stream_.codes.push_back(0);
            // TIFF puts the highest bit of a code first, into the highest free bit of a byte; GIF
            // starts with the lowest in both. Code 4 in 3 bits begins a byte as 0b10000000 or as
            // 0b100.
            const uint32_t bit = code >> (isTiff_ ? width - 1 - i : i) & 1;
            stream_.codes.back() |=
                static_cast<uint8_t>(bit << (isTiff_ ? 7 - bitCount_ % 8 : bitCount_ % 8));
        }
        // Only now, because the clear code itself still has the old width; the next code is back
        // at the first width.
        if (code == clear_) {
            entries_.clear();
            last_.clear();
        }
    }

    static cString With(cString string, uint8_t byte)
    {
        string.push_back(byte);
        return string;
    }

    bool isTiff_;
    uint32_t firstWidth_;
    uint32_t clear_;
    std::mt19937 random_;
    std::vector<cString> entries_;
    cString last_;
    sStream stream_;
    // Bits written so far; the remainder by 8 is the place of the next one in the last byte.
    size_t bitCount_ = 0;
};

TEST(LZW, DecodesPicturesOfOtherPrograms)
{
    std::vector<uint8_t> pixels;
    // Pixels from 0 to 7 need 3 bits, and the clear and end codes 8 and 9 need a fourth.
    EXPECT_TRUE(cLZWDecompress(eLZW::Gif, 4).Decompress(kGifPicture, pixels));
    EXPECT_EQ(pixels, Picture());
    EXPECT_TRUE(cLZWDecompress(eLZW::Tiff).Decompress(kTiffPicture, pixels));
    EXPECT_EQ(pixels, Picture());
}

TEST(LZW, DecodesWhatAPlainDictionaryWould)
{
    for (const eLZW format : {eLZW::Gif, eLZW::Tiff})
        for (uint32_t firstWidth = 3; firstWidth <= 9; ++firstWidth) {
            const sStream stream = cStreamMaker(format, firstWidth, firstWidth).Make(6000);
            std::vector<uint8_t> output;
            EXPECT_TRUE(
                cLZWDecompress(format, static_cast<int>(firstWidth)).Decompress(stream.codes, output));
            EXPECT_EQ(output, stream.text) << firstWidth;
        }
}

TEST(LZW, StopsAtTheLimitWithTheBeginning)
{
    const sStream stream = cStreamMaker(eLZW::Tiff, 9, 1).Make(5000);
    const size_t size = stream.text.size();
    std::vector<uint8_t> output;
    // One decoder serves all five calls, so nothing of a stopped run may leak into the next.
    cLZWDecompress lzw(eLZW::Tiff);
    EXPECT_TRUE(lzw.Decompress(stream.codes, output, size));
    for (const size_t limit : {size - 1, size / 2, size_t{1}, size_t{0}}) {
        EXPECT_FALSE(lzw.Decompress(stream.codes, output, limit));
        EXPECT_EQ(output, std::vector(stream.text.data(), stream.text.data() + limit));
    }
}

TEST(LZW, DeliversWhatCameBeforeTheDamage)
{
    // Codes are packed from the low bit, so the 2 in the second row lies across both bytes. Code 6
    // is the entry "1 2", which gives 1 2 1 2. A stream that ends without an end code still counts
    // as whole, but an unknown code or an entry right after a clear does not.
    struct {
        std::string_view what;
        std::vector<uint8_t>
            input; // codes of 3 bits: 0 to 3 are bytes, 4 clears, 5 ends, 6 is the first entry
        bool isWhole;
        std::vector<uint8_t> output;
    } const cases[] = {
        {"nothing", {}, false, {}},
        {"4 1 2 6 5", {0b10'001'100, 0b0'101'110'0}, true, {1, 2, 1, 2}},
        {"4 1 2, cut", {0b10'001'100}, true, {1}},
        {"4 1 7", {0b11'001'100, 0b1}, false, {1}},
        {"4 6", {0b110'100}, false, {}},
        {"1 2 6 5, never cleared", {0b10'010'001, 0b1011}, true, {1, 2, 1, 2}},
    };
    for (const auto &[what, input, isWhole, expected] : cases) {
        // The old content must vanish even when nothing is decoded.
        std::vector<uint8_t> output = {9};
        EXPECT_EQ(cLZWDecompress(eLZW::Gif, 3).Decompress(input, output), isWhole) << what;
        EXPECT_EQ(output, expected) << what;
    }
}

TEST(LZW, SurvivesAnyInput)
{
    std::mt19937 random(1);
    std::vector<uint8_t> output;
    for (int round = 0; round < 3000; ++round) {
        std::vector<uint8_t> input = round % 2 == 0 ? kGifPicture : kTiffPicture;
        const bool isNoise = round % 3 == 0;
        for (int i = isNoise ? 0 : 1 + static_cast<int>(random() % 4); i > 0; --i)
            input[random() % input.size()] = static_cast<uint8_t>(random());
        if (isNoise)
            std::generate(input.begin(), input.end(), [&] { return static_cast<uint8_t>(random()); });
        const size_t limit = random() % 5000;
        // Widths from 0 to 10 go beyond the 3 to 9 tested above, so the constructor has to cope
        // with them too.
        const int firstWidth = static_cast<int>(random() % 11);
        cLZWDecompress(random() % 2 == 0 ? eLZW::Gif : eLZW::Tiff, firstWidth)
            .Decompress(input, output, limit);
        ASSERT_LE(output.size(), limit);
    }
}

} // namespace
} // namespace tessaro
