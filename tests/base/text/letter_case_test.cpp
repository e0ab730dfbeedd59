/*
 * Checks that folding swaps single letters both ways, on examples and then on all 65536 units, and
 * that the comparisons order texts by their folded letters.
 */
#include "base/text/letter_case.h"

#include <gtest/gtest.h>

using namespace tessaro;

TEST(LetterCase, FoldsOneLetterForOne)
{
    EXPECT_EQ(FoldWideText(u"ПРИВЕТ, Ångström ΣΑΣ ＡＢ Ⅷ Ⓩ 1"), u"привет, ångström σασ ａｂ ⅷ ⓩ 1");
    EXPECT_EQ(FoldCharUpper(u'я'), u'Я');

    // Letters whose partner is not mutual.
    for (const char16_t letter : u"\u00B5\u0130\u0131\u017F\u01C5\u03C2\u1E9E\u00DF") {
        // The upper case of U+00B5 is U+039C, whose lower case is U+03BC, so folding it would
        // leave no way back.
        EXPECT_EQ(FoldCharLower(letter), letter);
        EXPECT_EQ(FoldCharUpper(letter), letter);
    }

    int pairs = 0;
    for (int unit = 0; unit < 0x10000; ++unit) {
        const auto upper = static_cast<char16_t>(unit);
        const char16_t lower = FoldCharLower(upper);
        if (lower == upper)
            continue;
        ++pairs;
        EXPECT_EQ(FoldCharUpper(lower), upper);
        EXPECT_EQ(FoldCharLower(lower), lower);
    }
    EXPECT_EQ(pairs, 973);
}

TEST(LetterCase, ComparesIgnoringIt)
{
    EXPECT_TRUE(CompareWideTextNoCase(u"Отчёт.DOC", u"ОТЧЁТ.doc") == 0);
    EXPECT_TRUE(CompareWideTextNoCase(u"Straße", u"STRASSE") != 0);
    // '_' (0x5F) lies between 'A' (0x41) and 'a' (0x61), so this holds only if the lower-case
    // forms are compared.
    EXPECT_TRUE(CompareWideTextNoCase(u"_a", u"A") < 0);
    EXPECT_TRUE(CompareWideTextNoCase(u"Name", u"names") < 0);
    EXPECT_TRUE(CompareWideTextNoCase(u"B", u"a") > 0);

    EXPECT_TRUE(CompareTextNoCase("PhysicalDrive\xC0", "physicaldrive\xC0") == 0);
    // These are the two cases of one letter in Latin-1, yet the narrow comparison keeps them
    // apart.
    EXPECT_TRUE(CompareTextNoCase("\xC0", "\xE0") != 0);
}
