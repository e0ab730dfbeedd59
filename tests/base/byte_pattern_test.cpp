/*
 * Checks how patterns are read from their syntax, from text and from hex digits, and where they
 * are then found in bytes. A pattern is a row of items, each a set of the byte values allowed at
 * its place. Describe turns it into a short text, so the tables can compare whole patterns, and a
 * refused one, which is empty, reads as "refused".
 */
#include "base/byte_pattern.h"

#include "base/guards/exception.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace tessaro {
namespace {

// "41,61 00"; an item of more than four values as their count and the least: "16@20".
std::string Describe(const cBytePattern &pattern)
{
    std::string text;
    for (size_t i = 0; i < pattern.GetLength(); ++i) {
        const cBytePattern::cItem &item = pattern.ItemAt(i);
        std::string values;
        for (size_t value = 0; value < 256; ++value) {
            if (item[value])
                values += FormatText(values.empty() ? "%02X" : ",%02X", value);
        }
        text += i > 0 ? " " : "";
        // The values were gathered from the least up, so the first two characters are the least
        // one. The sixteen values 20 to 2F become "16@20".
        text += item.count() > 4 ? FormatText("%d@%s", item.count(), values.substr(0, 2)) : values;
    }
    return pattern.IsEmpty() ? "refused" : text;
}

TEST(BytePattern, ReadsEveryFormOfTheSyntax)
{
    // A question mark leaves half a byte open, so "0?" allows the 16 values from 00 and "?1" the
    // 16 from 01. "*2*" stands for two free bytes, "!0!" for all values but 00. In brackets a
    // value is followed by its mask: 20/f0 allows 20 to 2F. A minus before a quote allows both
    // cases, as in 53,73 for "s"; a digit has just one. Double quotes give two bytes per
    // character, backquotes UTF-8.
    const std::pair<std::u16string_view, std::string_view> kCases[] = {
        {u"4D5a 9", "4D 5A 09"},
        {u"abc", "AB 0C"},
        {u"0?11 ?1 ? ??", "16@00 11 16@01 16@00 256@00"},
        {u"a*2*b *0x1*", "0A 256@00 256@00 0B 256@00"},
        {u"!0!!Ff!", "255@01 255@00"},
        {u"{00,?1,1f}{??,!00!}{1, 2 ,!2!}", "18@00 255@01 01"},
        {u"1{}2", "01  02"},
        {u"[20 1/f0 ff]", "16@20 01"},
        {u"-'s1'+'t'", "53,73 31 74"},
        {u"-'\u00FF'", "FF"},
        {u"\"A\"-\"я\"", "41 00 2F,4F 04"},
        {u"`é\U0001F600`", "C3 A9 F0 9F 98 80"},
        {u"'a\\'\\b'", "61 27 5C 62"},
    };
    for (const auto &[text, items] : kCases) {
        cBytePattern pattern;
        EXPECT_TRUE(pattern.Parse(text));
        EXPECT_EQ(Describe(pattern), items) << WideToHostText(text);
    }
}

TEST(BytePattern, RefusesWhatIsMalformedOrEmptyOrHuge)
{
    // One hundred skips come to 1638300 free bytes, which is refused for the sum.
    std::u16string huge;
    for (int i = 0; i < 100; ++i)
        huge += u"*16383*";
    for (const std::u16string_view text :
         {u"",         u"+",     u"g",    u"*0*",   u"*16384*", u"*12",      u"*1x*", u"!!",
          u"!1?!",     u"!123!", u"{1,}", u"{123}", u"{1 2}",   u"{1!2!}",   u"{1",   u"[1/]",
          u"[1 2/ff]", u"[1/ff", u"''",   u"'a",    u"'a\\'",   huge.c_str()}) {
        cBytePattern pattern;
        // A good pattern goes in first, so the check for emptiness shows that a refusal also
        // clears what was there before.
        ASSERT_TRUE(pattern.Parse(u"00"));
        EXPECT_FALSE(pattern.Parse(text)) << WideToHostText(text);
        EXPECT_TRUE(pattern.IsEmpty());
        EXPECT_THROW(pattern.ItemAt(0), cException);
    }
}

TEST(BytePattern, HoldsExactlyTheBytesOfATextOrRefusesIt)
{
    // A question mark in the text is a real 3F, but a letter that the code page lacks must not
    // turn into one: the whole text is refused. In the last case the small letter would take three
    // bytes instead of two, so only the given form is kept, while the "b" after it still allows
    // both.
    const struct {
        std::u16string_view text;
        int codePage;
        bool isCaseSensitive;
        std::string_view items;
    } kCases[] = {
        {u"Яz", 1251, false, "DF,FF 5A,7A"},
        {u"Я?", 1251, true, "DF 3F"},
        {u"Я", 1250, true, "refused"},
        {u"abc", 932, true, "refused"},
        {u"", 1250, true, "refused"},
        {u"\u023Ab", kUtf8CodePage, false, "C8 BA 42,62"}, // its small form is a byte longer
    };
    cBytePattern pattern;
    for (const auto &[text, codePage, isCaseSensitive, items] : kCases) {
        // ParseText takes the index of the code page plus one. The result shows in Describe, so
        // the answer of the call is not needed.
        pattern.ParseText(text, FindCodePageIndex(codePage) + 1, isCaseSensitive);
        EXPECT_EQ(Describe(pattern), items) << WideToHostText(text);
    }
    EXPECT_TRUE(pattern.ParseText(u"a", cBytePattern::kUtf16, false));
    EXPECT_EQ(Describe(pattern), "41,61 00");
    EXPECT_FALSE(pattern.ParseText(u"a", 42, false));

    // White space ends a byte, so the single "a" becomes 0A, and the odd digit at the end becomes
    // 01.
    EXPECT_TRUE(pattern.ParseHex(u"a\t4d5A1"));
    EXPECT_EQ(Describe(pattern), "0A 4D 5A 01");
    EXPECT_FALSE(pattern.ParseHex(u"4?"));
    EXPECT_FALSE(pattern.ParseHex(u" "));
}

TEST(BytePattern, IsFoundAtEveryPlaceOfBytesOfAnyLength)
{
    // The three patterns fit "woRd" at its first byte and nowhere else among zeros. In the last,
    // 6F takes the "o", one byte is free and the "d" is not 00.
    for (const std::u16string_view text : {u"-'W'", u"-'word'", u"?? {57,6F} *1* !00!"}) {
        cBytePattern pattern;
        ASSERT_TRUE(pattern.Parse(text));
        // Sizes 4 to 99 with the word at each place in them, so a match is also tried at the very
        // end and across whatever blocks a search may work in.
        for (size_t size = 4; size < 100; ++size) {
            for (size_t at = 0; at + 4 <= size; ++at) {
                std::vector<uint8_t> bytes(size);
                std::ranges::copy(std::string_view("woRd"), bytes.data() + at);
                ASSERT_EQ(pattern.FindFirst(bytes), at) << size;
                ASSERT_EQ(pattern.FindLast(bytes), at) << size;
                // Looks at the start alone, and further bytes behind the pattern do not matter.
                ASSERT_EQ(pattern.Matches(bytes), at == 0);
            }
        }
    }
}

} // namespace
} // namespace tessaro
