#include "rawdetect/name_check.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(NameCheck, KnowsWhichNamesFitAContent)
{
    EXPECT_TRUE(IsCompatible(u"photo.JPEG", u"jpg"));
    EXPECT_TRUE(IsCompatible(u"a.b.Zip", u"zip"));
    EXPECT_TRUE(IsCompatible(u"x.vsixmanifest", u"xml"));
    EXPECT_TRUE(IsCompatible(u"program.jar", u"zip"));
    EXPECT_TRUE(IsCompatible(u"places.kmz", u"zip"));
    EXPECT_TRUE(IsCompatible(u"saved by a browser.jfif", u"jpg"));
    EXPECT_TRUE(IsCompatible(u"film.m4v", u"mp4"));
    EXPECT_TRUE(IsCompatible(u"song.oga", u"ogg"));
    EXPECT_TRUE(IsCompatible(u"voice message.opus", u"ogg"));
    EXPECT_TRUE(IsCompatible(u"VTS_01_1.VOB", u"mpg"));
    EXPECT_TRUE(IsCompatible(u"page.htm", u"xhtml"));
    EXPECT_TRUE(IsCompatible(u"slide show.pps", u"ppt"));
    EXPECT_TRUE(IsCompatible(u"report.pages", u"zip"));
    EXPECT_TRUE(IsCompatible(u"talk of 2012.key", u"pages"));
    EXPECT_TRUE(IsCompatible(u"notes.sqlite", u"db"));
    EXPECT_TRUE(IsCompatible(u"walk.gpx", u"xml"));
    EXPECT_FALSE(IsCompatible(u"photo.jp", u"jpg"));
    EXPECT_FALSE(IsCompatible(u"jpg", u"jpg"));
    EXPECT_FALSE(IsCompatible(u"photo.", u""));
}

} // namespace
} // namespace tessaro
