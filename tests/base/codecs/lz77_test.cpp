/*
 * Feeds hand-made plain LZ77 streams to the decoder and compares both its verdict and the whole
 * output buffer. The buffer is exactly as large as the expected text, so a row also sets the room,
 * and too much or too little of it counts as a fault.
 */
#include "base/codecs/lz77.h"

#include <gtest/gtest.h>

#include <string>

namespace tessaro {
namespace {

using namespace std::string_literals;

std::string Repeated(const std::string &text, size_t times)
{
    std::string all;
    while (times-- > 0)
        all += text;
    return all;
}

TEST(Lz77, DecodesEveryFormOfLengthAndKeepsWhatCameBeforeAFault)
{
    const std::string alphabet = "abcdefghijklmnopqrstuvwxyz";
    // Flags are 32-bit words read from the top bit, 0 for a literal and 1 for a match. In the
    // second row, three literals precede 0x0017: distance 2 + 1 and a length that continues
    // through 15 and 255 to 0x0126. That makes 294 + 3 = 297 bytes, 300 with the literals.
    const struct {
        std::string stream;
        std::string output; // '.' where nothing is written
        bool isSound;
    } kCases[] = {
        {"\x3f\0\0\0"s + alphabet, alphabet, true},
        {"\xff\xff\xff\x1f"
         "abc\x17\0\x0f\xff\x26\x01"s,
         Repeated("abc", 100), true},
        {"\xff\xff\xff\x7f"
         "a\x07\0\x0f\xff\0\0\0\0\x01\0"s,
         Repeated("a", 65540), true},
        // Two matches share a byte of length: 10 + 2, and 25 + 5.
        {"\xff\xff\xff\x5f"
         "a\x07\0\xf2"
         "b\x07\0\x05"s,
         Repeated("a", 13) + Repeated("b", 31), true},
        {"\x3f\0\0\0"s + alphabet, alphabet + ".", false},
        {"\x3f\0\0\0"s + alphabet, alphabet.substr(0, 25), false},
        {"\0\0\0\0ab"s, "ab", false},                                // literals are announced behind the end
        {"\0\0\0\0"s + Repeated("a", 34), Repeated("a", 32), false}, // half a word of flags
        {"\xff\xff\xff\x7f"
         "a\x08\0"s,
         "a...", false}, // reaches back before the start
        {"\xff\xff\xff\x7f"
         "a\x01\0"s,
         "a...", false}, // longer than the room
        {"\xff\xff\xff\x7f"
         "a\x07\0\x0f\xff\x01"s,
         "a...", false},
        {"\xff\xff"s, "", false},
    };
    for (const auto &one : kCases) {
        // The dots reveal a faulty match that was partly copied: it must leave its place
        // untouched.
        std::vector<uint8_t> output(one.output.size(), '.');
        EXPECT_EQ(DecompressLz77Plain(one.stream, output), one.isSound) << &one - kCases;
        EXPECT_EQ(cByteView(output).Text(), one.output) << &one - kCases;
    }
}

} // namespace
} // namespace tessaro
