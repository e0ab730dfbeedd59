/*
 * Checks two judgments on a file name: IsCompatible sets its last extension against the extension
 * of a recognised content, and MayBeginWith sets it against the first bytes of a file. The first
 * test lists pairs on both sides of the line. The second lets doubtful beginnings pass and refuses
 * clear misfits.
 */
#include "rawdetect/name_check.h"

#include <gtest/gtest.h>

#include <utility>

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
    EXPECT_TRUE(IsCompatible(u"film of a phone.mp4", u"3gp"));
    EXPECT_TRUE(IsCompatible(u"song.oga", u"ogg"));
    EXPECT_TRUE(IsCompatible(u"voice message.opus", u"ogg"));
    EXPECT_TRUE(IsCompatible(u"VTS_01_1.VOB", u"mpg"));
    EXPECT_TRUE(IsCompatible(u"page.htm", u"xhtml"));
    EXPECT_TRUE(IsCompatible(u"letter.doc", u"rtf"));
    EXPECT_TRUE(IsCompatible(u"slide show.pps", u"ppt"));
    EXPECT_TRUE(IsCompatible(u"slide show.ppsx", u"zip"));
    EXPECT_TRUE(IsCompatible(u"report.pages", u"zip"));
    EXPECT_TRUE(IsCompatible(u"talk of 2012.key", u"pages"));
    EXPECT_TRUE(IsCompatible(u"notes.sqlite", u"db"));
    EXPECT_TRUE(IsCompatible(u"walk.gpx", u"xml"));
    // Near misses: part of an extension is not enough, a bare word without a dot has no extension,
    // and an empty one does not fit an empty content.
    EXPECT_FALSE(IsCompatible(u"photo.jp", u"jpg"));
    EXPECT_FALSE(IsCompatible(u"letter.doc", u"mp4"));
    EXPECT_FALSE(IsCompatible(u"jpg", u"jpg"));
    EXPECT_FALSE(IsCompatible(u"photo.", u""));
}

TEST(NameCheck, KnowsWhichNamesCannotBelongToABeginning)
{
    using namespace std::string_view_literals;
    // The sv suffix keeps zero bytes in the data, as a plain literal would end at the first of
    // them when it becomes a string_view. Adobe is a literal of its own because its A would
    // otherwise be read as another digit of \x0E.
    const std::pair<std::u16string_view, std::string_view> fitting[] = {
        {u"saved anew.jpg", "\xFF\xD8\xFF\xEE\0\x0E"
                            "Adobe"sv},
        {u"really a png.JPG", "\x89PNG\r\n"},
        {u"without a tag.mp3", "\xFF\xF3\x90\x64"},
        {u"its index comes first.mov", "\0\0\0\x6Cmoov"sv},
        {u"protected.docx", "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1"},
        {u"exported.xls", "Date\tAmount\r\n"},
        {u"letter.pdf", "\r\n%PDF-1.5"},
        {u"drawing.svg", "<svg xmlns="},
        {u"page.html", "\xEF\xBB\xBF<!-- saved"},
        {u"minutes.doc", "Протокол"}, // and half a letter
        {u"mail.eml", "Delivered-To: b@"},
        {u"short.sh", "#!/bin/sh\n\0\0\0\0\0\0"sv},
        {u"._photo.jpg", "\0\x05\x16\x07"sv},
        {u"film.unknown", "\1\2\3\4"},
    };
    for (const auto &[name, start] : fitting)
        EXPECT_TRUE(MayBeginWith(name, start)) << start;
    // The last name passes above with the bytes 00 05 16 07, so the prefix ._ asks for a beginning
    // of its own.
    for (const char16_t *name :
         {u"photo.jpg", u"a.mp3", u"a.mov", u"a.docx", u"a.pdf", u"a.svg", u"._photo.jpg"})
        EXPECT_FALSE(MayBeginWith(name, "\x12\x93\xF0\x04\xA2\x55\x01\x80"sv));
    EXPECT_FALSE(MayBeginWith(u"photo.jpg", "%PDF-1.5"sv));
    EXPECT_FALSE(MayBeginWith(u"a.mp3", "Dear Ann, I was "sv));
    EXPECT_FALSE(MayBeginWith(u"letter.pdf", "\xFF\xD8\xFF\xE0"sv));
}

} // namespace
} // namespace tessaro
