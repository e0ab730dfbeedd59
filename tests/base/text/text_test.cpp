/*
 * Checks that text in fixed-size fields ends at its first zero and loses blanks and line ends.
 */
#include "base/text/text.h"

#include <gtest/gtest.h>

using namespace tessaro;

TEST(Text, FieldsOfAFixedSizeHoldTheirText)
{
    EXPECT_EQ(TrimEnd(UpToZero(std::string_view("DATA \r\n\0junk", 12))), "DATA");
    EXPECT_EQ(TrimStart(u"\t two words "), u"two words ");
    EXPECT_EQ(TrimEnd(TrimStart(u"\t ")), u"");
    EXPECT_EQ(UpToZero(u"whole"), u"whole");
}
