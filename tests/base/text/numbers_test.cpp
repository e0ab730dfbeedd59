/*
 * Checks how numbers, hex bytes and GUIDs are read from text. ParseUnsigned, ParseInt64 and their
 * wide forms take a leading number and ignore what follows, ParseWholeNumber wants the whole text
 * to be one, and the Scan functions collect numbers along a pattern until it stops fitting.
 */
#include "base/text/numbers.h"
#include "base/text/utf8.h"

#include <gtest/gtest.h>

using namespace tessaro;

TEST(Numbers, AreReadAsPeopleTypeThem)
{
    // An empty optional is a refusal, while blank text is 0. A minus wraps for the unsigned
    // reader, so -5 becomes 2^64 - 5, and 2^63 fits that reader only.
    const struct {
        std::u16string_view text;
        std::optional<uint64_t> asUnsigned;
        std::optional<int64_t> asSigned;
    } cases[] = {
        {u"  0x1F", 31, 31},
        {u"12abc", 12, 12},
        {u"", 0, 0},
        {u" \t", 0, 0},
        {u"xyz", {}, {}},
        {u"0x", {}, {}},
        {u"-5", UINT64_MAX - 4, -5},
        {u"-0x10", 0, -16},
        {u"--5", {}, {}},
        {u"9223372036854775807", INT64_MAX, INT64_MAX},
        {u"9223372036854775808", uint64_t{1} << 63, {}},
        {u"0XffffFFFFffffFFFF", UINT64_MAX, {}},
        {u"18446744073709551616", {}, {}},
        {u"１", {}, {}},
    };
    for (const auto &each : cases) {
        const std::string narrow(each.text.begin(), each.text.end());
        EXPECT_EQ(ParseWideUnsigned(each.text), each.asUnsigned) << narrow;
        EXPECT_EQ(ParseWideInt64(each.text), each.asSigned) << narrow;
    }
    EXPECT_EQ(ParseUnsigned(" 0x10 sectors"), 16u);
    EXPECT_EQ(ParseInt64("-7"), -7);
}

TEST(Numbers, BytesAndGuidsAreReadFromHex)
{
    EXPECT_EQ(ParseHexByte("a9z"), 0xA9);
    EXPECT_EQ(ParseHexByte("Fg"), std::nullopt);
    // The literal is split so that the escape does not swallow the 1. Without its top bit, 0xC1
    // would be the letter A.
    EXPECT_EQ(ParseHexByte("\xC1"
                           "1"),
              std::nullopt);
    EXPECT_EQ(ParseHexByte("4"), std::nullopt);
    EXPECT_EQ(ParseWideHexByte(u"a9z"), 0xA9);
    // U+0139 cut to one byte would be 0x39, the digit 9.
    EXPECT_EQ(ParseWideHexByte(u"a\u0139"), std::nullopt);

    const std::string guid = "00112233-4455-6677-8899-aabbCCDDeeff";
    ASSERT_TRUE(ParseGuidText(guid));
    EXPECT_EQ(ParseGuidText(guid)->at(15), 0xFF);
    // Bytes come in the order of the text; a GUID structure in the memory of Windows would have
    // 0x55 here.
    EXPECT_EQ(ParseGuidText(guid)->at(4), 0x44);
    EXPECT_FALSE(ParseGuidText("00112233"));
    EXPECT_FALSE(ParseGuidText("{0112233-4455-6677-8899-aabbCCDDeeff"));
}

TEST(Numbers, AreFoundWhereThePatternHasThem)
{
    using tNumbers = std::vector<int>;
    EXPECT_EQ(ScanText("2015:03:12 10:20:30\n", "%04d:%02d:%02d %02d:%02d:%02d"),
              (tNumbers{2015, 3, 12, 10, 20, 30}));
    // Nothing divides these numbers, so the widths alone must end them after four and two digits.
    EXPECT_EQ(ScanText("20150312T102030Z", "%04d%02d%02dT%02d%02d%02d"), (tNumbers{2015, 3, 12, 10, 20, 30}));
    EXPECT_EQ(ScanWideText(u"1023/ 254/-6", u"%d/%d/%d"), (tNumbers{1023, 254, -6}));
    EXPECT_EQ(ScanText("12.3", "%02d.%02d.%04d"), (tNumbers{12, 3}));
    EXPECT_EQ(ScanText("99999999999", "%d"), tNumbers{});
}

TEST(Numbers, AreAllOfTheTextWhereAWrongOneDoesHarm)
{
    EXPECT_EQ(ParseWholeNumber(u" 1 048 576 "), 1048576);
    EXPECT_EQ(ParseWholeNumber(u"0x1f0"), 0x1F0);
    // Empty text is no zero here, and 1F0 without its 0x is refused instead of being read as 1.
    for (const std::u16string_view text :
         {u"", u"1F0", u"-1", u"0x", u"0x-1", u"9223372036854775808", u"\u0131"})
        EXPECT_EQ(ParseWholeNumber(text), std::nullopt) << WideToHostText(text);
}
