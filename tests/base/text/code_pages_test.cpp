/*
 * Compares the program's own tables of encodings with those of the C library's iconv, byte by byte
 * and pair by pair. Where the two differ on purpose, the tables in the tests say so: bytes without
 * a character, private characters, and ranges left out. cIconv gives the library's answer for a
 * few bytes as one character or 0, and MultiByteToWideText has to agree with it. The last tests
 * cover damaged input, the way back to bytes, and finding a code page by its place or by a name.
 */
#include "base/text/code_pages.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include <cstdlib>
#include <functional>
#include <map>

using namespace tessaro;

namespace {

// The C library's opinion of an encoding.
class cIconv {
public:
    explicit cIconv(const char *encoding) : converter_(iconv_open("UTF-16LE", encoding))
    {
        EXPECT_NE(converter_, reinterpret_cast<iconv_t>(-1)) << encoding;
    }
    ~cIconv() { iconv_close(converter_); }

    // The one character that the bytes are, or 0.
    char16_t Character(std::string bytes)
    {
        char16_t text[8];
        char *from = bytes.data();
        char *to = reinterpret_cast<char *>(text);
        size_t fromLeft = bytes.size();
        size_t toLeft = sizeof text;
        // Back to the initial state, so that a shift or an incomplete character from the previous
        // call does not change this one.
        iconv(converter_, nullptr, nullptr, nullptr, nullptr);
        iconv(converter_, &from, &fromLeft, &to, &toLeft);
        iconv(converter_, nullptr, nullptr, &to, &toLeft); // what it kept to compose it
        // Counts when all bytes were used and exactly one unit of two bytes was written. Two
        // characters or a surrogate pair therefore give 0, as does an error.
        return fromLeft == 0 && toLeft == sizeof text - 2 ? text[0] : u'\0';
    }

private:
    iconv_t converter_;
};

std::string Bytes(std::initializer_list<int> bytes)
{
    std::string text;
    for (const int byte : bytes)
        text += static_cast<char>(byte);
    return text;
}

} // namespace

TEST(CodePages, SingleBytesAreThePublishedOnes)
{
    // What the program gives for bytes that are published without a character, or with another one.
    constexpr int kQuestionMark = 0;
    constexpr int kOwnValue = 1;
    const struct {
        int codePage;
        const char *encoding;
        int unassigned = kQuestionMark; // or the first of a row of private characters
        std::map<int, char16_t> changed = {};
    } pages[] = {
        {37, "IBM037"},
        {500, "IBM500"},
        {737, "CP737"},
        {850, "IBM850"},
        {852, "IBM852"},
        {855, "IBM855"},
        {857, "IBM857", 0xF8BB},
        {858, "CP858"},
        {862, "IBM862"},
        {866, "IBM866"},
        {870, "IBM870"},
        {1250, "CP1250"},
        {1251, "CP1251"},
        {1252, "CP1252", kOwnValue},
        {1254, "CP1254", kOwnValue},
        {1255, "CP1255"},
        {1256, "CP1256", kQuestionMark, {{0xFF, 0x00FF}}},
        {10007, "MAC-CYRILLIC", kQuestionMark, {{0xA2, 0x00A2}, {0xB6, 0x2202}}},
        {10029, "MAC-CENTRALEUROPE"},
        {20866, "KOI8-R"},
        {21866, "KOI8-U", kQuestionMark, {{0xAE, 0x045E}, {0xBE, 0x040E}}},
        {28591, "ISO-8859-1"},
        {28592, "ISO-8859-2"},
        {28593, "ISO-8859-3", 0xF7F5},
        {28595, "ISO-8859-5"},
        {28596, "ISO-8859-6", 0xF7C8},
        {28597,
         "ISO-8859-7",
         0xF7C5,
         {{0xA1, 0x02BD}, {0xA2, 0x02BC}, {0xA4, 0xF7C2}, {0xA5, 0xF7C3}, {0xAA, 0xF7C4}}},
        {28598, "ISO-8859-8", 0xF79C, {{0xAF, 0x203E}, {0xFD, 0xF7BF}, {0xFE, 0xF7C0}, {0xFF, 0xF7C1}}},
        {28599, "ISO-8859-9"},
        {28605, "ISO-8859-15"},
    };
    for (const auto &page : pages) {
        cIconv iconv(page.encoding);
        // A copy that counts up: in 857 the first byte without a character gets 0xF8BB, the next
        // one 0xF8BC.
        int unassigned = page.unassigned;
        // Starts at 1 because a zero ends the text.
        for (int byte = 1; byte < 256; ++byte) {
            char16_t expected = iconv.Character(Bytes({byte}));
            if (expected == 0)
                expected = static_cast<char16_t>(unassigned == kQuestionMark ? '?'
                                                 : unassigned == kOwnValue   ? byte
                                                                             : unassigned++);
            // Looked up last, so an entry here wins over iconv's character as well as over the
            // replacement.
            if (const auto changed = page.changed.find(byte); changed != page.changed.end())
                expected = changed->second;
            EXPECT_EQ(MultiByteToWideText(Bytes({byte}), page.codePage), std::u16string(1, expected))
                << page.encoding << " " << std::hex << byte;
        }
    }
    // In 437 the control bytes read as pictures, 0x01 as ☺ for one.
    EXPECT_EQ(MultiByteToWideText("\x01\x1F\x7F\x80", 437), u"☺▼⌂Ç");
}

TEST(CodePages, DoubleBytesAreThePublishedOnes)
{
    const struct {
        int codePage;
        const char *encoding;
        // Pairs for which iconv is not asked, and which must read as if they had no character.
        std::function<bool(int, int)> isLeftOut;
    } pages[] = {
        {932, "CP932", [](int lead, int) { return lead >= 0xF0 && lead <= 0xF9; }},
        {936, "CP936", [](int, int) { return false; }},
        {949, "CP949", [](int, int) { return false; }},
        {950, "CP950",
         [](int lead, int trail) { return lead >= 0xC6 && lead <= 0xC8 && (lead > 0xC6 || trail >= 0xA1); }},
    };
    for (const auto &page : pages) {
        cIconv iconv(page.encoding);
        for (int lead = 0x81; lead < 0xFF; ++lead) {
            for (int trail = 0x40; trail < 0x100; ++trail) {
                const char16_t published =
                    page.isLeftOut(lead, trail) ? 0 : iconv.Character(Bytes({lead, trail}));
                const bool isKatakana = page.codePage == 932 && lead >= 0xA1 && lead <= 0xDF;
                // In 932 the bytes 0xA1 to 0xDF are characters by themselves: 0xB1 gives 0xFF61 +
                // 0x10 = 0xFF71, which is ｱ.
                const auto alone = static_cast<char16_t>(isKatakana ? 0xFF61 + lead - 0xA1 : '?');
                const std::u16string text = MultiByteToWideText(Bytes({lead, trail}), page.codePage);
                // Compares the first character alone. If the pair has no character, the second
                // byte is read again by itself and may add more text.
                ASSERT_EQ(text.front(), published ? published : alone)
                    << page.encoding << " " << std::hex << lead << trail;
                ASSERT_TRUE(text.size() == 1 || !published);
            }
        }
    }
}

TEST(CodePages, CharacterSetsAreThePublishedOnes)
{
    const struct {
        int codePage;
        const char *encoding;
        std::string before;
        // The EUC sets are the same rows with the top bit set, so 0x21 becomes 0xA1. The ISO-2022
        // sets keep seven bits and switch by the sequences before and after.
        int highBit;
        std::string after = "";
    } sets[] = {
        {51932, "EUC-JP", "", 0x80},
        {51932, "EUC-JP", "\x8F", 0x80},
        {51936, "EUC-CN", "", 0x80},
        {51949, "EUC-KR", "", 0x80},
        {50221, "ISO-2022-JP", "\x1B$B", 0, "\x1B(B"},
        {50221, "ISO-2022-JP-2", "\x1B$(D", 0, "\x1B(B"},
        {50227, "ISO-2022-CN", "\x1B$)A\x0E", 0, "\x0F"},
        {50227, "ISO-2022-CN", "\x1B$)G\x0E", 0, "\x0F"},
        {50227, "ISO-2022-CN", "\x1B$*H\x1BN", 0},
    };
    for (const auto &set : sets) {
        cIconv iconv(set.encoding);
        for (int first = 0x21; first < 0x7F; ++first) {
            // The last rows of the Japanese EUC are left to their users.
            if (set.codePage == 51932 && first >= 0x75)
                break;
            for (int second = 0x21; second < 0x7F; ++second) {
                const std::string bytes =
                    set.before + Bytes({first | set.highBit, second | set.highBit}) + set.after;
                const char16_t published = iconv.Character(bytes);
                // A pair without a character gives no text at all here, unlike the question mark
                // of the double-byte pages.
                ASSERT_EQ(MultiByteToWideText(bytes, set.codePage),
                          std::u16string(published ? 1 : 0, published))
                    << set.encoding << set.before << " " << std::hex << first << " " << second;
            }
        }
    }
}

TEST(CodePages, DamagedTextIsReadAsFarAsItMakesSense)
{
    const struct {
        int codePage;
        std::string_view bytes;
        std::u16string text;
    } cases[] = {
        {932, "\x82\xA0.txt", u"あ.txt"},
        {932, "\x85@\xB1", u"?@ｱ"},
        {932, "\x82.txt\x82", u"?.txt"}, // no second byte is below 40, and the last one is missing
        {932, "\x80\xA0\xFD\xFF", u"????"},
        {936, "\x80\xFF", u"€?"},
        {950, "A\xA4\0B", u"A"},
        {1252, std::string_view("a\0b", 3), u"a"},
        {65001, "caf\xC3\xA9", u"café"},
        {50221, "\x1B$B\x30\x21\x1B(BA", u"亜A"},
        {50221, "\x1B(J\\~\x1B(I\x31", u"¥‾ｱ"},
        {50221, "ab\x1B$Zcd", u"ab"},
        {50227, "\x0E\x30\x21", u""},
        {51932, "\x8E\xB1\xF5\xA1\x8F\xF5\xA1 \x80!", u"ｱ\uE000\uE3AC "},
        {1253, "Greek", u""},
        {28594, "Baltic", u""},
    };
    // A lead byte whose pair has no character becomes a question mark and the next byte is kept,
    // so \x85@ reads as ?@. An escape sequence that is not known ends the text. The private rows
    // of 51932 count on from 0xE000: ten rows of 94 make 940, so the second set starts at 0xE3AC.
    // Code pages that are not supported give empty text.
    for (const auto &each : cases)
        EXPECT_EQ(MultiByteToWideText(each.bytes, each.codePage), each.text)
            << each.codePage << " " << each.bytes;
}

TEST(CodePages, WrittenTextReadsBack)
{
    // A character that the page lacks is written as a question mark, here the 亜 before the real
    // one.
    EXPECT_EQ(WideToMultiByteText(u"Отчёт 亜?", 1251), "\xCE\xF2\xF7\xB8\xF2 ??");
    EXPECT_EQ(WideToMultiByteText(u"é", kUtf8CodePage), "é");
    // Writing is not offered for double-byte pages, so the result is empty, not a row of question
    // marks.
    EXPECT_EQ(WideToMultiByteText(u"あ", 932), "");

    for (const sCodePageName &page : CodePageTable()) {
        if (!IsSingleByteCodePage(page.codePage))
            continue;
        const auto table = SingleByteCodePageTable(page.codePage);
        for (int byte = 1; byte < 256; ++byte) {
            const char16_t character = table[static_cast<size_t>(byte)];
            const auto written = static_cast<uint8_t>(WideToMultiByteText({&character, 1}, page.codePage)[0]);
            // Several bytes may read as the same character, such as those that give a question
            // mark. The lowest of them is written, so the byte may change but the character does
            // not.
            EXPECT_LE(written, byte);
            EXPECT_EQ(table[written], character);
        }
    }
}

TEST(CodePages, AreChosenByTheirPlaceInTheTable)
{
    ASSERT_EQ(CodePageTable().size(), 41u);
    for (int i = 0; i < 41; ++i) {
        const int codePage = CodePageAtIndex(i).value();
        EXPECT_EQ(FindCodePageIndex(codePage), i);
        // The single-byte pages fill places 1 to 31 without a gap. A page added to the table moves
        // the places behind it, and these numbers with them.
        EXPECT_EQ(IsSingleByteCodePage(codePage), i >= 1 && i <= 31) << codePage;
    }
    EXPECT_EQ(FindCodePageIndex(1253), -1);
    EXPECT_FALSE(CodePageAtIndex(-1) || CodePageAtIndex(41));
}

TEST(CodePages, AreKnownByTheNamesInMails)
{
    const struct {
        std::string_view name;
        std::optional<int> codePage;
    } cases[] = {
        {"iso-8859-1", 28591},
        {"ISO-8859-15", 28605},
        {"iso-8859-4", {}},
        {"Windows-1251", 1251},
        {"windows-1253", {}},
        {"cp866", 866},
        {"cp932", {}},
        {"Shift_JIS", 932},
        {"UTF-8", 65001},
        {"GB2312", 51936},
        {"iso-2022-jp-2", 50221},
        {"us-ascii", kUserCodePage},
        {"csISO", kUserCodePage},
        {"unknown", {}},
        {"", {}},
        {"iso-8859-99999999999", {}},
    };
    // Case does not matter. A well-formed name of a page that is not supported gives nothing, and
    // so does a number too large for an int, which must not wrap round to some page. The names
    // us-ascii and csISO give kUserCodePage instead of a page of their own.
    for (const auto &each : cases)
        EXPECT_EQ(CodePageFromCharsetName(each.name), each.codePage) << each.name;
}
