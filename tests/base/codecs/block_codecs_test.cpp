/*
 * Runs block decoders that share one signature over a table of small streams. Each row names the
 * room offered, the bytes that must arrive and whether they count as the whole result. The same
 * rows then seed a second test, which damages the streams and checks only that the reported size
 * fits the buffer.
 */
#include "base/codecs/block_codecs.h"

#include <gtest/gtest.h>

#include <random>

using namespace std::string_literals;

namespace tessaro {
namespace {

struct sCase {
    const char *what;
    sDecoded (*decode)(cByteView, std::span<uint8_t>);
    std::string stream;
    size_t room;
    std::string expected;
    // False also for streams whose bytes all arrived but whose ending is wrong, such as a bad
    // checksum.
    bool isWhole;
};

// The s suffix keeps the zero bytes, at which a plain literal would end when turned into a string.
const std::string kLzoEnd = "\x11\0\0"s;
// The block header 0x2B holds the last-block bit, type 1 for a repeated byte and, above these
// three bits, the size 5.
const std::string kZstd = "\x28\xB5\x2F\xFD\x20\x05\x2B\0\0z"s; // one block that repeats a byte
const std::string kZlib = "\x78\x9C\x4B\x4C\x4A\x06\x00\x02\x4D\x01\x27"s;

// In the first row 0x22 announces 2 literals and a match of 2 + 4 bytes at distance 2, then 0x10
// one literal: 2 + 6 + 1 = 9 bytes.
const sCase kCases[] = {
    {"LZ4", DecodeLz4, "\x22xy\2\0\x10z"s, 64, "xyxyxyxyz", true},
    {"LZ4, long match", DecodeLz4, "\x1Fx\1\0\xFF\2\0"s, 400, std::string(277, 'x'), true},
    {"LZ4, cut in the literals", DecodeLz4, "\x50xy", 64, "xy", false},
    {"LZ4, cut in the distance", DecodeLz4, "\x20xy\2", 64, "xy", false},
    {"LZ4, from before the start", DecodeLz4, "\x20xy\3\0\x10z"s, 64, "xy", false},
    {"LZ4, too long", DecodeLz4, "\x22xy\2\0\x10z"s, 5, "xyxyx", false},
    {"LZO", DecodeLzo1x, "\x13xy\x65\0z"s + kLzoEnd, 64, "xyxyxyz", true},
    {"LZO, short match after few literals", DecodeLzo1x, "\x13xy\4\0"s + kLzoEnd, 64, "xyxy", true},
    {"LZO, long match", DecodeLzo1x, "\1wxyz\x20\0\1\0\0"s + kLzoEnd, 400, "wxy" + std::string(290, 'z'),
     true},
    {"LZO, without end", DecodeLzo1x, "\1wxyz", 64, "wxyz", false},
    {"LZO, input behind the end", DecodeLzo1x, "\1wxyz" + kLzoEnd + "x", 64, "wxyz", false},
    {"LZO, from before the start", DecodeLzo1x, "\1wxyz\x60\1" + kLzoEnd, 64, "wxyz", false},
    {"LZJB", LzjbDecompress, "\2x\x1C\1", 11, std::string(11, 'x'), true},
    {"LZJB, cut", LzjbDecompress, "\0xy"s, 11, "xy", false},
    {"LZJB, from before the start", LzjbDecompress, "\2x\x1C\2", 11, "x", false},
    {"ZLE", ZleDecompress, "\x3F" + std::string(64, 'x') + "\x80", 129,
     std::string(64, 'x') + std::string(65, 0), true},
    {"ZLE, cut", ZleDecompress, "\x40\3xy", 129, "\0xy"s, false},
    {"zstd, padded", DecodeZstdFrame, kZstd + "\0\0"s, 64, "zzzzz", true},
    {"zstd, cut", DecodeZstdFrame, kZstd.substr(0, 9), 64, "", false},
    {"zstd, too long", DecodeZstdFrame, kZstd, 4, "", false},
    {"zlib, padded", DecodeZlib, kZlib + "\0\0"s, 3, "abc", true},
    {"zlib, wrong checksum", DecodeZlib, kZlib.substr(0, 10) + "x", 3, "abc", false},
};

TEST(BlockCodecs, TellWhatCameAndWhetherThatIsAll)
{
    for (const sCase &test : kCases) {
        std::vector<uint8_t> output(test.room);
        const sDecoded decoded = test.decode(test.stream, output);
        EXPECT_EQ(cByteView(output).Sub(0, decoded.size).Text(), test.expected) << test.what;
        EXPECT_EQ(decoded.isWhole, test.isWhole) << test.what;
    }
}

TEST(BlockCodecs, StayInsideTheirBuffers)
{
    std::mt19937 random(1);
    for (const sCase &test : kCases) {
        for (int round = 0; round < 300; ++round) {
            std::vector<uint8_t> stream(test.stream.begin(), test.stream.end());
            // Cuts or pads to 1 to 60 bytes; an empty stream would make the modulo below divide by
            // zero.
            stream.resize(1 + random() % 60, static_cast<uint8_t>(random() % 32));
            stream[random() % stream.size()] = static_cast<uint8_t>(random());
            std::vector<uint8_t> output(random() % 100);
            // A shortened vector keeps its capacity, whereas the copy is normally allocated to
            // fit, so a memory checker can notice reads behind the end.
            EXPECT_LE(test.decode(std::vector(stream), output).size, output.size());
        }
    }
}

} // namespace
} // namespace tessaro
