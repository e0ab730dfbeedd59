#include "base/byte_pattern.h"
#include "base/text/code_pages.h"
#include "base/text/utf8.h"
#include "viewers/templates/value_types.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

using enum eStructType;

std::vector<uint8_t> Hex(std::u16string_view text) { return ParseHexString(text).value(); }

TEST(StructValues, AreShownAndEnteredAgain)
{
    const struct {
        eStructType type;
        std::u16string_view bytes;
        int64_t number;
        std::u16string_view text;
    } cases[] = {
        {Byte, u"1F", 31, u"0x1F"},
        {Word, u"FF FF", 65535, u"0xFFFF"},
        {DWord, u"01 02 03 00", 0x030201, u"0x00030201"},
        {QWord, u"01 02 03 04 05 06 07 F8", int64_t(0xF807060504030201), u"0xF807060504030201"},
        {Int16, u"00 80", -32768, u"-32768"},
        {Int32, u"FF FF FF 7F", INT32_MAX, u"2147483647"},
        {Int64, u"FE FF FF FF FF FF FF FF", -2, u"-2"},
        {WordBe, u"01 02", 0x0102, u"0x0102"},
        {DWordBe, u"01 02 03 04", 0x01020304, u"0x01020304"},
        {QWordBe, u"01 02 03 04 05 06 07 08", 0x0102030405060708, u"0x0102030405060708"},
        {Int16Be, u"FF FE", -2, u"-2"},
        {Int32Be, u"FF FF FF FE", -2, u"-2"},
        {Int64Be, u"00 00 00 00 00 00 01 00", 256, u"256"},
        {Char, u"41", 65, u"A"},
        {WideChar, u"16 04", 0x416, u"Ж"},
        {WideCharBe, u"04 16", 0x416, u"Ж"},
        {UnixTime, u"00 CA 9A 3B", 1'000'000'000, u"09.09.2001 01:46:40"},
        {UnixTimeBe, u"3B 9A CA 00", 1'000'000'000, u"09.09.2001 01:46:40"},
        {LongUnixTime, u"00 00 00 00 01 00 00 00", int64_t{1} << 32, u"01.01.1970 00:00:01"},
        {LongUnixTimeBe, u"00 00 00 01 00 00 00 00", int64_t{1} << 32, u"01.01.1970 00:00:01"},
        {WindowsTime, u"00 80 3E D5 DE B1 9D 01", 116444736000000000, u"01.01.1970 00:00:00"},
        {DosDate, u"21 00", 0x21, u"01.01.1980"},
        {DosDate, u"9F FF", 0xFF9F, u"31.12.2107"},
        {DosTime, u"7D BF", 0xBF7D, u"23:59:58"},
        {Chs, u"01 01 00", 63, u"0/1/1"},
        {Chs, u"FE FF FF", 16'450'559, u"1023/254/63"},
        {PackedTime, u"C4 20 42 04", -1, u"01.01.2001 02:03:04"},
    };
    for (const auto &[type, bytes, number, text] : cases) {
        SCOPED_TRACE(WideToHostText(StructTypeName(type)));
        const sStructValue value = DecodeStructValue(type, Hex(bytes)).value();
        EXPECT_EQ(value.number, number);
        EXPECT_EQ(WideToHostText(value.text), WideToHostText(text));
        EXPECT_EQ(ParseStructValue(type, text), Hex(bytes));
        EXPECT_FALSE(DecodeStructValue(type, cByteView(Hex(bytes)).Sub(1)));
    }
    EXPECT_EQ(DecodeStructValue(Char, Hex(u"1F"))->text, u"");
    EXPECT_EQ(DecodeStructValue(Char, Hex(u"E8"))->text, u"č");
    EXPECT_EQ(DecodeStructValue(Char, Hex(u"E8"), 1251)->text, u"и");
    EXPECT_EQ(ParseStructValue(Char, u"и", 1251), Hex(u"E8"));
}

TEST(StructValues, RefuseWhatTheyCannotHold)
{
    const std::pair<eStructType, std::u16string_view> cases[] = {
        {Byte, u"256"},
        {Byte, u"-1"},
        {Byte, u""},
        {Int16, u"32768"},
        {QWord, u"many"},
        {DosDate, u"01.01.2108"},
        {DosDate, u"31.12.1979"},
        {DosTime, u"24:00:00"},
        {Chs, u"1024/0/1"},
        {UnixTime, u"01.01.2001"},
        {PackedTime, u"01.01.2032 00:00:00"},
        {Structure, u"1"},
    };
    for (const auto &[type, text] : cases)
        EXPECT_FALSE(ParseStructValue(type, text)) << WideToHostText(text);
}

TEST(StructValues, ArraysOfBytesAndCharactersAreOneText)
{
    EXPECT_EQ(DecodeStructArray(Byte, Hex(u"00 AB")), u"00AB");
    EXPECT_EQ(DecodeStructArray(Char, Hex(u"41 E8 00 42")), u"Ač");
    EXPECT_EQ(DecodeStructArray(Char, Hex(u"D0 96"), kUtf8CodePage), u"Ж");
    EXPECT_EQ(DecodeStructArray(WideCharBe, Hex(u"04 16 00 41 00")), u"ЖA");
    EXPECT_EQ(DecodeStructArray(Word, Hex(u"41 00")), u"");

    EXPECT_EQ(ParseStructArray(Byte, u"00 ab"), Hex(u"00AB"));
    EXPECT_EQ(ParseStructArray(Char, u"Ж"), Hex(u"D0 96"));
    EXPECT_EQ(ParseStructArray(WideChar, u"ЖA"), Hex(u"16 04 41 00"));
    EXPECT_FALSE(ParseStructArray(Word, u"1"));
}

} // namespace
} // namespace tessaro
