/*
 * Tries the helpers for paths, file names and folder listings, partly on a real disk and partly
 * against tables of cases. The tests on disk turn the path of a cTemporaryFolder into UTF-16,
 * append names to it and pass it on, so the conversion between wide text and the host's bytes
 * takes part in their results. The name tests are pure text in and text out, with the limits of
 * length worked out by hand.
 */
#include "base/host_files.h"
#include "base/text/utf8.h"
#include "platform/places.h"
#include "support/temporary_folder.h"

#include <chrono>
#include <gtest/gtest.h>

#include <algorithm>

using namespace tessaro;

TEST(HostFiles, PathsAreWhatTheySayAndNothingElse)
{
    EXPECT_EQ(HostPath(u"/media/x/a\\b "), "/media/x/a\\b ");
    EXPECT_EQ(HostPath(u"./😀"), "./\xF0\x9F\x98\x80");
    // A bare name and a path with a zero inside both come back empty. The explicit length 4 keeps
    // the literal from ending at its zero.
    EXPECT_EQ(HostPath(u"vym"), "");
    EXPECT_EQ(HostPath({u"/a\0b", 4}), "");

    const cTemporaryFolder folder;
    const std::u16string path = HostToWideText(folder.Path());
    std::filesystem::create_symlink("nowhere", folder / "dangling");
    WriteContent(folder / "file", "");
    EXPECT_EQ(GetPathKind(path), ePathKind::Folder);
    EXPECT_EQ(GetPathKind(path + u"/file"), ePathKind::File);
    // The link itself is there although its target is not, so it must not count as Missing.
    EXPECT_EQ(GetPathKind(path + u"/dangling"), ePathKind::Device);
    EXPECT_EQ(GetPathKind(path + u"/nowhere"), ePathKind::Missing);
    EXPECT_EQ(GetPathKind(u"/dev/null"), ePathKind::Device);

    // A folder that already exists is a success, but a file of that name is a failure, and so is a
    // path that leads through a file.
    EXPECT_TRUE(CreateFolder(path));
    EXPECT_FALSE(CreateFolder(path + u"/file"));
    EXPECT_FALSE(EnsureFolderPath(path + u"/file/a"));
    EXPECT_TRUE(EnsureFolderPath(path + u"/a/b/c/"));
    EXPECT_EQ(GetPathKind(path + u"/a/b/c"), ePathKind::Folder);
}

TEST(HostFiles, TakePathsAsPeoplePasteThem)
{
    EXPECT_EQ(NormalizeEnvPath(u"\"C:\\My files\\a\" "), u"C:/My files/a");
    EXPECT_EQ(NormalizeEnvPath(u"/home/me/a b  "), u"/home/me/a b");
    EXPECT_EQ(NormalizeEnvPath(u"\" \""), u"");
}

TEST(HostFiles, SetTimesOfFolders)
{
    const cTemporaryFolder folder;
    const std::u16string path = HostToWideText(folder.Path());
    EXPECT_FALSE(SetFileTimes(path, 0, kNoTime));
    EXPECT_TRUE(SetFileTimes(path, 1425374430, 0));
    // SetFileTimes takes local time while the disk gives UTC, hence the conversion before
    // comparing.
    EXPECT_EQ(platform::InfoOf(folder.Path()).modified, platform::LocalToUtc(1425374430));
    EXPECT_FALSE(SetFileTimes(path + u"/missing", 1425374430, 0));
}

TEST(HostFiles, MatchWildcards)
{
    const struct {
        std::u16string_view name, pattern;
        bool matches;
    } cases[] = {
        {u"Photo.JPG", u"*.jpg", true},
        {u"a.b", u"a?", false},
        {u"a.b", u"", true},
        {u"", u"*", true},
        {u"", u"?", false},
        {u"ab", u"ab*", true},
        {u"ab", u"ab**?", false},
        {u"aab", u"*ab", true},
        {u"abcabd", u"*ab?", true},
        {u"abcabd", u"a*c", false},
        {u"ÄÖ", u"äö", true},
    };
    // A star may stand for nothing, so ab* fits ab, but in ab**? the question mark still needs a
    // character that ab does not have.
    for (const auto &each : cases)
        EXPECT_EQ(WildcardMatch(each.name, each.pattern), each.matches) << WideToHostText(each.pattern);
    // Nine stars over 10000 letters without a single b: a matcher that tries every split for every
    // star would practically not come back.
    EXPECT_FALSE(WildcardMatch(std::u16string(10000, u'a'), u"*a*a*a*a*a*a*a*a*b")) << "and soon";

    EXPECT_TRUE(MatchesAnyPattern(u"notes.TXT", u"*.doc;*.txt"));
    EXPECT_FALSE(MatchesAnyPattern(u"notes.TXT", u"*.doc;"));
    // An empty pattern fits everything, so the one between the two semicolons lets notes.TXT
    // through. The semicolon at the end of the case before adds no pattern.
    EXPECT_TRUE(MatchesAnyPattern(u"notes.TXT", u"*.doc;;*.c"));
    EXPECT_TRUE(MatchesAnyPattern(u"notes.TXT", u""));
}

TEST(HostFiles, CleanNamesOfRecoveredFiles)
{
    const std::pair<std::u16string_view, std::u16string_view> cases[] = {
        {u"a:b?c", u"a_b~c"},
        {u"report..", u"report"},
        {u" \t\x01.a.b. ", u".a.b"},
        {u"\"*/<>:|?\\", u"'@===__~-"},
        {u"a\x01\uFFFF.\x02z \n", u"a  . z"},
        {u"   ", u""},
        {u"...", u""},
        {u".. ", u""},
        {u"a. . \x01.", u"a"},
        {u"\u202Erlo\u202Egpj\u2066\u2028\u009B.exe\u007F", u"rlo gpj   .exe"},
        {u"\u0646\u200C\u0627\u200F", u"\u0646\u200C\u0627\u200F"}, // as Persian and Hebrew need them
    };
    // Dots, blanks and control characters are taken off the end in any mixture, so "a. . \x01."
    // shrinks to "a". At the front the blanks and controls go but a dot stays. Inside a name, a
    // control character becomes a space.
    for (const auto &[name, clean] : cases)
        EXPECT_EQ(SanitizeFileName(name), clean);
}

TEST(HostFiles, CutNamesBeforeTheirExtension)
{
    const auto repeated = [](std::u16string_view character, size_t count) {
        std::u16string text;
        while (count-- > 0)
            text += character;
        return text;
    };
    // The limit is 255 bytes of UTF-8 unless told otherwise: 125 letters of two bytes and the five
    // bytes of .jpeg make exactly 255.
    EXPECT_EQ(FitFileName(repeated(u"я", 200) + u".jpeg"), repeated(u"я", 125) + u".jpeg");
    // 64 of these take 256 bytes, and cutting one in half would leave broken text, so 63 remain
    // with 252 bytes.
    EXPECT_EQ(FitFileName(repeated(u"😀", 64)), repeated(u"😀", 63));
    EXPECT_EQ(FitFileName(repeated(u"a", 255)), repeated(u"a", 255));
    EXPECT_EQ(FitFileName(repeated(u"a", 256)), repeated(u"a", 255));
    // A dot at the very front starts no extension, so the name is cut at its end.
    EXPECT_EQ(FitFileName(u"." + repeated(u"a", 300)), u"." + repeated(u"a", 254));
    // This extension alone is over the limit and cannot be kept whole, so it is cut too: 2 + 253 =
    // 255.
    EXPECT_EQ(FitFileName(u"a." + repeated(u"b", 300)), u"a." + repeated(u"b", 253));
    EXPECT_EQ(FitFileName(u"name.txt", 6), u"na.txt");
    EXPECT_EQ(FitFileName(u"two words", 4), u"two"); // not "two "
    EXPECT_EQ(FitFileName(repeated(u".", 300)), repeated(u".", 255));
    EXPECT_EQ(FitFileName(repeated(u"я", 300) + u".jpeg", 255, eCounted::Characters),
              repeated(u"я", 250) + u".jpeg");
    // Characters counts UTF-16 units, two for each of these: 1 + 127 * 2 = 255.
    EXPECT_EQ(FitFileName(u"a" + repeated(u"😀", 128), 255, eCounted::Characters), u"a" + repeated(u"😀", 127));
}

TEST(HostFiles, ListFoldersInTheOrderOfNames)
{
    const cTemporaryFolder folder;
    for (const char *name : {"b", "C", "a", "A", ".hidden"})
        WriteContent(folder / name, "12345");
    // The byte 0xFF is not valid UTF-8. It is listed as the lone surrogate 0xDCFF, which must lead
    // back to the same folder when the path is used again.
    std::filesystem::create_directory(folder / "\xFFold");
    // A date before 1970, which the listing must show as year 0.
    std::filesystem::last_write_time(
        folder / "b", std::chrono::file_clock::from_sys(
                          std::chrono::sys_seconds{std::chrono::sys_days{std::chrono::year{1960} / 1 / 1}}));

    cFolderListing listing;
    ASSERT_TRUE(listing.List(HostToWideText(folder.Path())));
    std::u16string names;
    for (const sFolderEntry &entry : listing.GetEntries())
        names += entry.name + u' ';
    // Case decides only between equal letters, so A and a stand together before b. The folder is
    // sorted in among the files, and the indexes below rely on this order.
    EXPECT_EQ(names, u".hidden A a b C \xDCFFold ");
    EXPECT_TRUE(listing.GetEntries()[0].isHidden);
    EXPECT_EQ(listing.GetEntries()[1].size, 5u);
    EXPECT_EQ(listing.GetEntries()[1].modified.year, GetLocalDateTimeNow().year);
    EXPECT_EQ(listing.GetEntries()[3].modified.year, 0); // rather no date than a wrong one
    EXPECT_EQ(GetPathKind(listing.GetEntryPath(listing.GetEntries()[5])), ePathKind::Folder);

    EXPECT_FALSE(listing.List(HostToWideText(folder / "a")));
    EXPECT_TRUE(listing.GetEntries().empty());
    // The failed List above emptied the entries but left GetFolder at the folder listed before,
    // which this path builds on.
    EXPECT_TRUE(listing.List(listing.GetFolder() + u"/\xDCFFold"));
}

TEST(HostFiles, SayWhatAPlaceIs)
{
    using eKind = platform::sMountedPlace::eKind;
    // Divided by 2^30 this is 465.76, the figure in the texts below.
    constexpr uint64_t kSize = 500107862016;
    const std::pair<platform::sMountedPlace, std::u16string_view> cases[] = {
        {{"/data", eKind::Fixed, "/dev/sdb1", "", kSize}, u"Fixed disk /data (465.76GB)"},
        {{"/data", eKind::Fixed, "/dev/sdb1", "Photos", kSize}, u"Photos (/data, 465.76GB fixed drive)"},
        {{"/media/stick", eKind::Removable, "/dev/sdc1", "", kSize}, u"Disk /media/stick"},
        {{"/media/cdrom", eKind::Optical, "/dev/sr0", "", kSize}, u"CD/DVD drive /media/cdrom"},
        {{"/tmp", eKind::Memory, "tmpfs", "", kSize}, u"RAM drive /tmp"},
        {{"/net", eKind::Network, "nas:/all", "", kSize}, u"/net (465.76GB on nas:/all)"},
        {{"/run/x/gvfs/y", eKind::Network, "nas", "photos", kSize}, u"photos (465.76GB on nas)"},
        {{"/net", eKind::Network, "nas:/all", "", 0, true}, u"/net (nas:/all - Offline)"},
    };
    for (const auto &[place, text] : cases)
        EXPECT_EQ(DescribePlace(place), text);
}

TEST(HostFiles, ListThePlacesToChooseFrom)
{
    cFolderListing listing;
    listing.ListHostPlaces();
    // What else is mounted depends on the machine, so the test looks for the root alone.
    const auto root = std::ranges::find(listing.GetEntries(), u"/", &sFolderEntry::name);
    ASSERT_NE(root, listing.GetEntries().end());
    EXPECT_EQ(root->kind, ePathKind::Drive);
    EXPECT_FALSE(root->displayText.empty());
    EXPECT_EQ(listing.GetEntryPath(*root), u"/");
}

TEST(HostFiles, KnowAnEmptyFolder)
{
    const cTemporaryFolder folder;
    const std::u16string path = HostToWideText(folder.Path());
    EXPECT_TRUE(IsFolderEmpty(path));
    // False does not mean that something is inside: a missing folder and a file give it too.
    EXPECT_FALSE(IsFolderEmpty(path + u"/missing"));
    WriteContent(folder / ".hidden", "");
    EXPECT_FALSE(IsFolderEmpty(path));
    EXPECT_FALSE(IsFolderEmpty(path + u"/.hidden"));
}
