/*
 * Unpacks LZNT1 streams of one or more chunks and checks the text, the padding of short chunks and
 * what remains after damage. A helper cuts its buffer down to the size the decoder returns, so
 * each comparison covers length and content.
 */
#include "base/codecs/lznt1.h"

#include "support/hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace tessaro {
namespace {

std::string Unpack(const std::vector<uint8_t> &stream, size_t most = 65536)
{
    std::string output(most, '?');
    output.resize(DecompressLznt1(stream, {reinterpret_cast<uint8_t *>(output.data()), output.size()}));
    return output;
}

// Fills up with zero bytes, because a short chunk still stands for 4096 bytes when the stream goes
// on to another header or the end mark.
std::string Padded(std::string text)
{
    text.resize(4096);
    return text;
}

TEST(Lznt1, UnpacksAChunk)
{
    const auto stream =
        FromHex("38b08846232000204720410010a24701a045204400084501507900c045200524138805b4024a44ef"
                "0358028c091601484500be009e0004011890000000000000000000");
    EXPECT_EQ(
        Unpack(stream),
        Padded("F# F# G A A G F# E D D E F# F# E E F# F# G A A G F# E D D E F# E D D E E F# D E F# G F# "
               "D E F# G F# E D E A F# F# G A A G F# E D D E F# E D D"));
}

TEST(Lznt1, UnpacksChunkAfterChunk)
{
    // After one literal, a copy item has 12 bits of length: 0x0FFC is distance 1 and 4092 + 3 =
    // 4095 bytes, which completes the 4096.
    std::vector<uint8_t> stream = FromHex("03b00261fc0f" // an a, repeated 4095 times
                                          "ff3f");       // as it is
    stream.insert(stream.end(), 4096, 'b');
    const std::vector<uint8_t> last = FromHex("02b0006364"
                                              "0000");
    stream.insert(stream.end(), last.begin(), last.end());
    const std::string all = std::string(4096, 'a') + std::string(4096, 'b') + Padded("cd");
    EXPECT_EQ(Unpack(stream), all);
    // Two chunks take 8192 bytes; the 1808 left cannot hold the third, so nothing of it counts.
    EXPECT_EQ(Unpack(stream, 10000), all.substr(0, 8192)) << "less than a chunk has room";
}

TEST(Lznt1, StopsAtDamage)
{
    // In the second row 0x2000 asks for distance 3 after only 2 bytes. In the third, 0x0FFD copies
    // 4096 bytes behind the first, one more than a chunk holds.
    const struct {
        const char *stream;
        const char *before;
    } kCases[] = {
        {"03b0010000ff", ""},       // repeats before there is anything
        {"05b00461620020ff", "ab"}, // reaches back before the chunk
        {"03b00261fd0f", "a"},      // more than a chunk
        {"02b0026100", "a"},        // half an item
        {"ffb00061", ""},           // longer than the stream
        {"0330aabbccdd", ""},       // not compressed, and no whole chunk
    };
    for (const auto &one : kCases)
        EXPECT_EQ(Unpack(FromHex(one.stream)), one.before) << one.stream;
}

} // namespace
} // namespace tessaro
