/*
 * Holds FormatText and FormatWideText to printf's rules, except that the type of the argument, not
 * the pattern, decides how it is read. Fixed examples come first, then patterns that do not fit
 * their arguments, then 20000 random patterns compared with snprintf.
 */
#include "base/text/format.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

using namespace tessaro;

TEST(Format, WritesWhatThePatternsAsk)
{
    const std::u16string name = u"фото";
    EXPECT_EQ(FormatWideText(u"%s: %lld bytes", name, int64_t{1} << 40), u"фото: 1099511627776 bytes");
    EXPECT_EQ(FormatWideText(u"%I64x %I64d %hs %S", 255, -5, "narrow", u"wide"), u"ff -5 narrow wide");
    EXPECT_EQ(FormatWideText(u"$Folder%08llX", uint64_t{0xBEEF}), u"$Folder0000BEEF");
    // Precision counts letters, so %.3s keeps three of фото, and * takes 4 as the width before 7
    // is printed.
    EXPECT_EQ(FormatWideText(u"[%c] %.3s|%-6s|%6s|%*d", u'W', name, "ab", "cd", 4, 7),
              u"[W] фот|ab    |    cd|   7");
    EXPECT_EQ(FormatWideText(u"%.01f%% of %02d.%02d.%04d", 99.96, 3, 12, 2015), u"100.0% of 03.12.2015");
    EXPECT_EQ(FormatText("%s (%ls)", "диск", name), "диск (фото)");
    EXPECT_EQ(FormatText("%c%s", '\xE9', "\xFF"), "\xE9\xFF");
    // The argument keeps its own width: an int16_t of -1 is 65535, where printf would see a
    // promoted int.
    EXPECT_EQ(FormatText("%x %u", int32_t{-1}, int16_t{-1}), "ffffffff 65535");
}

// Translators make mistakes; the program shows what it can and goes on.
TEST(Format, NoPatternDoesHarm)
{
    EXPECT_EQ(FormatWideText(u"%d of %s files", "three", 5), u"three of 5 files");
    EXPECT_EQ(FormatWideText(u"%s and %s%n", u"one"), u"one and %n");
    EXPECT_EQ(FormatWideText(u"100%"), u"100%");
    EXPECT_EQ(FormatWideText(u"%5"), u"%5");
    EXPECT_EQ(FormatWideText(u"%d %s", 42.0, 1.5), u"42 1.5");
    EXPECT_EQ(FormatWideText(u"[%s]", static_cast<const char *>(nullptr)), u"[]");
    // Width and precision stop at 1000, so -1e308 needs a sign, 309 digits, the point and 1000
    // decimals.
    EXPECT_EQ(FormatWideText(u"%99999999999999999999d", 1).size(), 1000u);
    EXPECT_EQ(FormatWideText(u"%.99999999999f", -1e308).size(), 1u + 309 + 1 + 1000);
}

TEST(Format, AgreesWithPrintfOnNumbers)
{
    std::mt19937_64 random(1);
    const auto any = [&](auto... choices) {
        const std::string all[] = {choices...};
        return all[random() % sizeof...(choices)];
    };
    for (int round = 0; round < 20000; ++round) {
        const std::string layout = "%" + any("", "-", "0", "+", " ", "#", "+0", "-0") +
                                   any("", "1", "7", "30") + any("", ".1", ".12");
        // The shift spreads the numbers over all magnitudes; only an unshifted draw with its top
        // bit set turns negative.
        const auto number = static_cast<int64_t>(random() >> random() % 64);
        const double real = std::ldexp(static_cast<double>(number), static_cast<int>(random() % 200) - 150);
        // Real numbers reach 2^112 at most, 34 digits before the point and 12 after it, so the
        // buffer holds any of them.
        char expected[512];

        const std::string integer = layout + "ll" + any("d", "i", "u", "x", "X");
        std::snprintf(expected, sizeof expected, integer.c_str(), number);
        ASSERT_EQ(FormatText(integer, number), expected) << integer;

        if (layout.find('#') != std::string::npos)
            continue;
        const std::string floating = layout + any("f", "e", "g", "E", "G");
        std::snprintf(expected, sizeof expected, floating.c_str(), real);
        ASSERT_EQ(FormatText(floating, real), expected) << floating;
    }
}
