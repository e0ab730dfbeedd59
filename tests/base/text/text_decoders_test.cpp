/*
 * Checks the decoders of HTML, percent escapes, Base64 and mail headers, the reader of mail dates,
 * and the two functions that bring Unicode text into one form. The tables show where each gives
 * up: some keep a broken piece as written, others end the text there, and a refused date is 0.
 * Last, random mixtures of special pieces go through the decoders and the date reader.
 */
#include "base/text/text_decoders.h"

#include "base/date_time.h"
#include "base/text/code_pages.h"
#include "base/text/unicode_composition.h"

#include <gtest/gtest.h>

#include <random>

using namespace tessaro;

TEST(TextDecoders, HtmlKeepsWhatIsNoReference)
{
    EXPECT_EQ(DecodeHtmlText("a&amp;b&lt;", kUtf8CodePage), u"a&b<");
    EXPECT_EQ(DecodeHtmlText("\xCA\xEE\xF2 &laquo;&#8470;1&raquo; &#128512;", 1251), u"Кот «№1» 😀");
    EXPECT_EQ(DecodeHtmlText("AT&T bills", kUtf8CodePage), u"AT&T bills");
    EXPECT_EQ(DecodeHtmlText("a&#12", kUtf8CodePage), u"a&#12");
    EXPECT_EQ(DecodeHtmlText("a&apos;&amp;", kUtf8CodePage), u"a&apos;&");
    // The number is 2^32 + 65, so a 32-bit value that overflowed would give A.
    EXPECT_EQ(DecodeHtmlText("a&#4294967361;b", kUtf8CodePage), u"a&#4294967361;b");
}

TEST(TextDecoders, EscapesEndAtTheFirstBrokenOne)
{
    EXPECT_EQ(DecodePercentText("my%20file+1%2Etxt"), "my file+1.txt");
    EXPECT_EQ(DecodePercentText("50%ab%zz"), "50\xAB");
    EXPECT_EQ(DecodePercentText("end%4"), "end");
}

TEST(TextDecoders, Base64GivesTheBytesBeforeThePadding)
{
    // One letter holds 6 bits, too few for a byte, so Z gives nothing. Missing padding is
    // accepted, and a line break ends the data.
    const struct {
        std::string_view text;
        std::string_view bytes;
    } cases[] = {{"", ""},        {"Z", ""},          {"Zg==", "f"},          {"Zm8=", "fo"},
                 {"Zm9v", "foo"}, {"Zm9vYg", "foob"}, {"Zm9vYmFy", "foobar"}, {"Zm9v\nYmFy", "foo"}};
    for (const auto &each : cases) {
        const std::vector<uint8_t> bytes = DecodeBase64(each.text);
        EXPECT_EQ(std::string(bytes.begin(), bytes.end()), each.bytes) << each.text;
    }
}

TEST(TextDecoders, MailHeadersAreReadInTheirOwnEncodings)
{
    // A word with an unknown character set, an unknown encoding letter or bad hex stays as
    // written. One cut off inside its text is still decoded, one cut off before it is not. Numeric
    // references are resolved, &eacute; is not, and an empty numeric one ends the text.
    const struct {
        std::string_view header;
        std::u16string text;
    } cases[] = {
        {" =?utf-8?B?w6k=?=", u"é"},
        {"=?iso-8859-1?Q?a_b?=", u"a b"},
        {"=?ISO-8859-1?Q?Patrik_F=E4ltstr=F6m?= <paf@nada.kth.se>", u"Patrik Fältström <paf@nada.kth.se>"},
        {"Re: =?koi8-r?b?8NLJ18XU?= =?utf-8?q?=F0=9F=98=80?=", u"Re: Привет 😀"},
        {"=?x-none?Q?a?= =?utf-8?X?a?= =?utf-8?Q?=zz?=", u"=?x-none?Q?a?= =?utf-8?X?a?= =?utf-8?Q?=zz?="},
        {"caf\xC3\xA9 &#233; &eacute; =?", u"café é &eacute; =?"},
        {"one&#;two", u"one"},
        {"=?utf-8?Q?cut", u"cut"},
        {"=?utf-8?Q", u"=?utf-8?Q"},
        {"", u""},
    };
    for (const auto &each : cases)
        EXPECT_EQ(DecodeMailHeaderText(each.header, kUtf8CodePage), each.text) << each.header;
}

TEST(TextDecoders, MailDatesAreMomentsInLocalTime)
{
    // The expected value passes through the local conversion too, so the machine's time zone does
    // not matter. 10:20:30 +0100 and 14:50:30 +0530 are both 09:20:30 UTC; 04:20 -0500 names no
    // seconds and so lies 30 earlier.
    const uint32_t local = UnixTimeUtcToLocal(1425374430); // 2015-03-03 09:20:30
    EXPECT_EQ(ParseMailDate("Tue, 3 Mar 2015 10:20:30 +0100"), local);
    EXPECT_EQ(ParseMailDate(" 03 Mar 2015 14:50:30 +0530 (IST)"), local);
    EXPECT_EQ(ParseMailDate("Tue, 03 Mar 2015 04:20 -0500"), local - 30);
    EXPECT_EQ(ParseMailDate("Tue, 03 Mar 2015 09:20:30 GMT"), local);

    for (const std::string_view text :
         {"", "Tue", "Tue, 3 Mar 2015 10:20:30 EST", "3 mar 2015 10:20 +0100", "3 Mar 15 10:20 +0100",
          "3 Mar 1960 10:20 -0500", "3 Mar 2015 10 +0100", "3 Mar 2015+", "Mar 2015 10:20 +0100",
          "3 Mar +2015 10:20", "3 Mar 2015 -1:20 +0100", "3 Mar 2015 25:20 +0100"})
        EXPECT_EQ(ParseMailDate(text), 0u) << text;
}

TEST(UnicodeComposition, PutsNamesTogether)
{
    EXPECT_EQ(ComposeUnicodeText(u"A\u0308pfel, cafe\u0301, \u0439 = \u0438\u0306"), u"Äpfel, café, й = й");
    EXPECT_EQ(ComposeUnicodeText(u"\u0391\u03B8\u03B7\u030D\u03BD\u03B1, \u03C5\u0308\u030D"), u"Αθήνα, ΰ");
    // Hangul follows Unicode's formula: consonant 18, vowel 20 and no final give 0xAC00 + (18 * 21
    // + 20) * 28 = 0xD788.
    EXPECT_EQ(ComposeUnicodeText(u"\u1100\u1161\u11A8\u1112\u1175"), u"\uAC01\uD788");
    // Marks join their letter one after another. The line break comes out as a dot, and the accent
    // after it stays apart.
    EXPECT_EQ(ComposeUnicodeText(u"Tie\u0302\u0301ng Vie\u0323\u0302t\n\u0301"), u"Tiếng Việt.\u0301");
    EXPECT_EQ(ComposeUnicodeText(u"\u1100"), u"\u1100");
    // Unicode has single characters for these but excludes them from composition.
    for (const auto *apart : {u"\u0921\u093C", u"\u09AF\u09BC", u"\u05E9\u05C1", u"\u0308\u0301"})
        EXPECT_EQ(ComposeUnicodeText(apart), apart) << "nobody writes these with one character";
}

TEST(UnicodeComposition, GivesTextsThatReadTheSameOneForm)
{
    const auto unified = [](std::u16string text) {
        UnifyUnicodeText(text);
        return text;
    };
    EXPECT_EQ(unified(u"Vie\u0323\u0302t"), u"Vi\u1EC7t");
    // The dot below sorts before the circumflex, so ê has to come apart before everything can join
    // as ệ.
    EXPECT_EQ(unified(u"Vi\u00EA\u0323t"), u"Vi\u1EC7t"); // as the Vietnamese keyboard writes it
    EXPECT_EQ(unified(u"\u095C"), u"\u0921\u093C");       // the Hindi one
    EXPECT_EQ(unified(u"\uFB2C"), unified(u"\u05E9\u05C1\u05BC"));
    EXPECT_EQ(unified(u"\u1112\u1161\u11AB"), u"\uD55C");
    EXPECT_EQ(unified(u"Łódź\tйод 漢"), u"Łódź\tйод 漢");
}

// These read what is left of other people's files.
TEST(TextDecoders, SurviveAnything)
{
    // Several pieces open something that the next one may not finish: the escape \x1B$B starts a
    // two-byte set in ISO-2022-JP, \x8F a three-byte character in EUC-JP, and \xF0\x9F is half of
    // a UTF-8 one.
    const std::string_view pieces[] = {"&",   "#",  "&#",     ";",           "1",      "99999999999999999999",
                                       "amp", "=?", "utf-8",  "iso-2022-jp", "euc-jp", "big5",
                                       "?",   "B",  "Q",      "?=",          "=",      "%",
                                       "A",   "4",  "\x1B$B", "\x8F",        "\xFE",   "\xF0\x9F",
                                       "Tue", "3",  " ",      "Mar",         "2015",   ":",
                                       "+",   "-",  "\n"};
    std::mt19937 random(1);
    for (int round = 0; round < 30000; ++round) {
        std::string text;
        for (size_t i = random() % 12; i > 0; --i)
            text += pieces[random() % std::size(pieces)];
        const int codePage = CodePageTable()[random() % CodePageTable().size()].codePage;
        // The results are ignored; what counts is that each call returns.
        DecodeHtmlText(text, codePage);
        DecodeMailHeaderText(text, codePage);
        DecodePercentText(text);
        DecodeBase64(text);
        ParseMailDate(text);
    }
}
