/*
 * Checks wildcard masks, where * stands for any run of letters and ? for exactly one, against
 * whole names. A table covers single masks, then come lists divided by semicolons, then a mask
 * with countless ways to share out a name.
 */
#include "base/text/masks.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(Masks, MatchAsPeopleExpect)
{
    struct sCase {
        std::u16string_view mask, name;
        bool matches;
    };
    constexpr sCase kCases[] = {
        {u"a*b*c", u"axxbyyc", true},
        {u"a*b*c", u"axxbyy", false},
        {u"?", u"", false},
        {u"?", u"x", true},
        {u"", u"", true},
        {u"", u"x", false},
        {u"**", u"", true},
        {u"*ab", u"aab", true},
        {u"*.txt", u"a.txt.txt", true},
        {u"a?c*", u"abc", true},
        {u"*a?b", u"xaab", true},
        {u"abc", u"abcd", false},
    };
    for (const sCase &one : kCases)
        EXPECT_EQ(MatchMask(one.mask, one.name, eCase::Exact), one.matches)
            << std::string(one.mask.begin(), one.mask.end()) << " "
            << std::string(one.name.begin(), one.name.end());
}

TEST(Masks, AreTriedInTurn)
{
    EXPECT_TRUE(MatchMaskList(u"*.jpg;*.png", u"A.PNG", eCase::Ignore));
    EXPECT_FALSE(MatchMaskList(u"*.jpg;*.png", u"A.PNG", eCase::Exact));
    EXPECT_TRUE(MatchMaskList(u"", u"anything", eCase::Exact));
    // The empty item after the semicolon matches the empty name but not a.png, while a list that
    // is empty altogether matches anything.
    EXPECT_TRUE(MatchMaskList(u"*.jpg;", u"", eCase::Exact));
    EXPECT_FALSE(MatchMaskList(u"*.jpg;", u"a.png", eCase::Exact));
}

// A mask tried by recursion needs longer than anyone lives for this one.
TEST(Masks, StayQuickWithManyStars)
{
    std::u16string mask;
    for (int i = 0; i < 100; ++i)
        mask += u"*a";
    // The name has no b, so every split fails; returning to the latest star alone costs about 201
    // * 10000 steps at most.
    EXPECT_FALSE(MatchMask(mask + u"b", std::u16string(10000, u'a'), eCase::Ignore));
}

} // namespace
} // namespace tessaro
