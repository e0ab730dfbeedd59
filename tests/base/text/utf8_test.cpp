/*
 * Checks two pairs of converters between bytes and UTF-16. WideToUtf8Text writes each unit by
 * itself, so even half a pair survives the way back through Utf8ToWideText. The host pair writes
 * true UTF-8 and works the other way round: any bytes of a name survive becoming wide text and
 * back.
 */
#include "base/text/utf8.h"

#include <gtest/gtest.h>

#include <random>

using namespace tessaro;

TEST(Utf8, DecodesWhatDisksHold)
{
    // Bytes that form no character stand for themselves, as in Latin-1: E4 BA is cut short, and F4
    // 90 80 80 lies beyond U+10FFFF. The overlong C1 81 is still read, as (1 << 6) + 1 = 65.
    const struct {
        std::string_view bytes;
        std::u16string text;
    } cases[] = {
        {"caf\xC3\xA9", u"café"},
        {"caf\xE9", u"café"},
        {"\xE9t\xE9", u"été"},
        {"\xE4\xBA\x9C", u"亜"},
        {"\xE4\xBA", {0xE4, 0xBA}},
        {"\xF0\x9F\x98\x80", u"😀"},
        {"\xED\xA0\xBD\xED\xB8\x80", u"😀"},
        {"\xF4\x90\x80\x80", {0xF4, 0x90, 0x80, 0x80}},
        {"\xF0\x80\x80\x80", {0xF0, 0x80, 0x80, 0x80}},
        {"\xC1\x81", u"A"},
        {{"A\0B", 3}, {u'A', 0, u'B'}},
        {"", u""},
    };
    for (const auto &each : cases)
        EXPECT_EQ(Utf8ToWideText(each.bytes), each.text) << each.bytes;
}

TEST(Utf8, StoredTextKeepsEveryUnit)
{
    EXPECT_EQ(WideToUtf8Text(u"😀"), "\xED\xA0\xBD\xED\xB8\x80");

    std::u16string all;
    for (int unit = 0; unit < 0x10000; ++unit)
        all += static_cast<char16_t>(unit);
    EXPECT_EQ(Utf8ToWideText(WideToUtf8Text(all)), all);
}

TEST(Utf8, HostTextIsTrueUtf8)
{
    EXPECT_EQ(WideToHostText(u"é亜😀"), "é亜😀");
    EXPECT_EQ(HostToWideText("é亜😀"), u"é亜😀");
    EXPECT_EQ(WideToHostText(std::u16string{0xD83D, u'.'}), "\xED\xA0\xBD.");
}

// A file that an old program named in Latin-1, or with half a character, must open after it was listed.
TEST(Utf8, HostNamesComeBackToTheSameBytes)
{
    // A byte that fits nowhere becomes 0xDC00 plus itself, a lone half that WideToHostText turns
    // back into the byte.
    EXPECT_EQ(HostToWideText("\xE9.txt"), (std::u16string{0xDCE9, u'.', u't', u'x', u't'}));

    std::mt19937 random(1);
    const std::string_view pieces[] = {"a",    "\xC3", "\xA9", "\xED", "\xA0", "\xBD",
                                       "\xB8", "\x80", "\xF0", "\x9F", "\xFF", "\xC0"};
    for (int round = 0; round < 20000; ++round) {
        std::string name;
        for (int i = 0; i < 8; ++i)
            name += pieces[random() % std::size(pieces)];
        ASSERT_EQ(WideToHostText(HostToWideText(name)), name);
    }
}
