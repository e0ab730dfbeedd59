/*
 * Compresses generated bytes with zlib and checks how they are inflated again, into a growing
 * vector or a fixed buffer. The vector form returns false when its limit cuts the output, yet true
 * for a stream that merely breaks off. The buffer forms return a count of bytes. Random damage at
 * the end checks that the limit holds.
 */
#include "base/codecs/decompress.h"

#include <gtest/gtest.h>

#include <random>
#include <zlib.h>

namespace tessaro {
namespace {

// Fewer distinct values make the noise compress better. The fixed seed gives the same bytes on
// each call with the same arguments.
std::vector<uint8_t> Noise(size_t size, uint32_t values)
{
    std::mt19937 random(1);
    std::vector<uint8_t> noise(size);
    std::generate(noise.begin(), noise.end(), [&] { return static_cast<uint8_t>(random() % values); });
    return noise;
}

std::vector<uint8_t> Deflate(const std::vector<uint8_t> &bytes)
{
    // compress() needs the room in size and replaces it with the length written, hence the second
    // resize. The result has a zlib header and checksum.
    uLongf size = compressBound(bytes.size());
    std::vector<uint8_t> deflated(size);
    EXPECT_EQ(compress(deflated.data(), &size, bytes.data(), bytes.size()), Z_OK);
    deflated.resize(size);
    return deflated;
}

TEST(Decompress, InflatesMoreThanItExpected)
{
    const std::vector<uint8_t> bytes = Noise(1000000, 3);
    std::vector<uint8_t> output;
    EXPECT_TRUE(cZDecompress().Decompress(Deflate(bytes), output));
    EXPECT_EQ(output, bytes);
}

TEST(Decompress, StopsAtTheLimitWithTheBeginning)
{
    const std::vector<uint8_t> bytes = Noise(200000, 3);
    std::vector<uint8_t> output;
    EXPECT_TRUE(cZDecompress().Decompress(Deflate(bytes), output, bytes.size()));
    EXPECT_EQ(output, bytes);
    // One byte too little is enough for false, but the bytes up to the limit must still be
    // delivered.
    EXPECT_FALSE(cZDecompress().Decompress(Deflate(bytes), output, bytes.size() - 1));
    EXPECT_EQ(output, std::vector(bytes.begin(), bytes.end() - 1));
}

TEST(Decompress, DeliversWhatCameBeforeTheDamage)
{
    const std::vector<uint8_t> bytes = Noise(200000, 3);
    std::vector<uint8_t> deflated = Deflate(bytes);
    deflated.resize(deflated.size() / 2);
    std::vector<uint8_t> output;
    EXPECT_TRUE(cZDecompress().Decompress(deflated, output));
    // Half the stream should give about half the bytes; a third leaves slack for uneven blocks.
    EXPECT_GT(output.size(), bytes.size() / 3);
    EXPECT_TRUE(std::equal(output.begin(), output.end(), bytes.begin()));

    std::vector<uint8_t> buffer(bytes.size());
    EXPECT_EQ(InflateAll(deflated, buffer), output.size());
}

TEST(Decompress, InflatesIntoABufferOfAnySize)
{
    const std::vector<uint8_t> bytes = Noise(1000, 3);
    const std::vector<uint8_t> deflated = Deflate(bytes);
    std::vector<uint8_t> buffer(2000);
    EXPECT_EQ(InflateAll(deflated, buffer), 1000u);
    EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), buffer.begin()));
    // Skipping the 2 bytes of zlib header leaves raw deflate data, with the checksum as unused
    // input behind it.
    EXPECT_EQ(InflateAll(cByteView(deflated).Sub(2), buffer, eDeflate::Raw), 1000u);
    EXPECT_EQ(InflateAll(deflated, std::span(buffer).first(10)), 10u);
    EXPECT_EQ(InflateVerified(deflated, buffer), 1000u);
    // Unlike InflateAll, which reports the 10 bytes that fit above, the verified form reports
    // nothing unless all fits.
    EXPECT_EQ(InflateVerified(deflated, std::span(buffer).first(999)), 0u);
    EXPECT_EQ(InflateAll(deflated, {}), 0u);
    EXPECT_EQ(InflateAll({}, buffer), 0u);
}

TEST(Decompress, SurvivesAnyInput)
{
    std::mt19937 random(1);
    const std::vector<uint8_t> deflated = Deflate(Noise(3000, 5));
    std::vector<uint8_t> output;
    for (int round = 0; round < 3000; ++round) {
        std::vector<uint8_t> input = deflated;
        for (uint32_t i = random() % 4; i > 0; --i)
            input[random() % input.size()] = static_cast<uint8_t>(random());
        // Limits from 0 to 4999 fall on both sides of the 3000 bytes that the undamaged stream
        // holds.
        const size_t limit = random() % 5000;
        cZDecompress().Decompress(input, output, limit);
        ASSERT_LE(output.size(), limit);
    }
}

} // namespace
} // namespace tessaro
