/*
 * Holds the naming functions to exact results: which characters change for which target, where a
 * long name is cut, where a number goes, and how the target of a link is rewritten. A call that
 * names no rule gets the Linux outcome. In these cases a name for Anyone has the characters
 * allowed on Windows and the length allowed on Linux.
 */
#include "copyout/target/target_names.h"

#include "support/fs/fake_vfs.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(TargetNames, AreWhatAPersonWouldWrite)
{
    EXPECT_EQ(MakeTargetFileName(u"", 42), u"object00000042");
    EXPECT_EQ(MakeTargetFileName(u"cafe\u0301.txt", 42), u"café.txt"); // as Macs store it
    EXPECT_EQ(NumberedName(u"archive.tar.gz", 1, eNumberAt::BeforeExtension), u"archive.tar(1).gz");
    EXPECT_EQ(NumberedName(u"README", 12, eNumberAt::BeforeExtension), u"README(12)");
    EXPECT_EQ(NumberedName(u"folder.old", 2, eNumberAt::End), u"folder.old(2)");
}

TEST(TargetNames, ChangeOnlyWhereTheTargetCannotHoldThem)
{
    // A name of dots alone cannot be mended by replacing characters, so it falls back to the
    // object's number, padded to eight digits. Windows also loses spaces and dots at the ends: "
    // end. " becomes "end".
    const struct {
        const char16_t *name, *onLinux, *onWindows;
    } cases[] = {
        {u"12:34 \"Who?\" <a>|b*\\c", u"12:34 \"Who?\" <a>|b*\\c", u"12_34 'Who~' =a=_b@-c"},
        {u" end. ", u" end. ", u"end"},
        {u"a/b", u"a=b", u"a=b"},
        {u"x\u202Egpj.exe\n", u"x gpj.exe ", u"x gpj.exe"}, // or it would look like another
        {u"..", u"object00000042", u"object00000042"},
    };
    for (const auto &[name, onLinux, onWindows] : cases) {
        EXPECT_EQ(MakeTargetFileName(name, 42), onLinux);
        EXPECT_EQ(MakeTargetFileName(name, 42, eNamesFor::Windows), onWindows);
        EXPECT_EQ(MakeTargetFileName(name, 42, eNamesFor::Anyone), onWindows);
    }
}

TEST(TargetNames, AreCutWhereTheTargetCounts)
{
    // Each я is one UTF-16 unit but two bytes in UTF-8. Windows counts units, so 250 + 4 fit its
    // 255. Linux counts bytes: 125 letters and ".pdf" make 254, and one more letter would make
    // 256. The title gives way to the extension and to the number: 248 + 3 + 4 is 255.
    const std::u16string title(250, u'я');
    EXPECT_EQ(MakeTargetFileName(title + u".pdf", 42, eNamesFor::Windows), title + u".pdf");
    EXPECT_EQ(MakeTargetFileName(title + u".pdf", 42), title.substr(0, 125) + u".pdf");
    EXPECT_EQ(MakeTargetFileName(title + u".pdf", 42, eNamesFor::Anyone), title.substr(0, 125) + u".pdf");
    EXPECT_EQ(ProposeFileName(title + u".pdf", 42), title + u".pdf");
    EXPECT_EQ(NumberedName(title + u".pdf", 1, eNumberAt::BeforeExtension, eNamesFor::Windows),
              title.substr(0, 248) + u"(1).pdf");
    EXPECT_EQ(NumberedName(title + u".pdf", 1, eNumberAt::BeforeExtension),
              title.substr(0, 124) + u"(1).pdf");
}

TEST(TargetNames, AreNoDevicesOfWindowsOnItsDisks)
{
    const auto onDiskOfWindows = [](std::u16string_view name) {
        return MakeTargetFileName(name, 42, eNamesFor::Windows);
    };
    EXPECT_EQ(onDiskOfWindows(u"aux.c"), u"aux_.c");
    EXPECT_EQ(onDiskOfWindows(u"Con.tar.gz"), u"Con_.tar.gz");
    EXPECT_EQ(onDiskOfWindows(u"lpt1"), u"lpt1_");
    // Near misses: only the part before the first dot counts, and it must be a device name in
    // full.
    for (const char16_t *name : {u"comb.txt", u"lpt10", u".aux", u"auxiliary"})
        EXPECT_EQ(onDiskOfWindows(name), name);
    EXPECT_EQ(MakeTargetFileName(u"aux.c", 42), u"aux.c");
}

// Some file systems search a whole folder for the name of one in it: thousands of links would take very long.
TEST(TargetNames, OfPlainLinksTakeNoSearchOfTheDisk)
{
    struct cCounted : cFakeVFS {
        std::optional<cFSObject> GetObjectById(uint64_t id) override
        {
            ++lookUps;
            return cFakeVFS::GetObjectById(id);
        }
        int lookUps = 0;
    } files;
    files.type = eFsType::Ext;
    cFSObject link = files.Add(u"packages/one/needs").object;
    link.fileSystem = &files;
    const auto targetOf = [&](const char16_t *written) {
        link.linkTarget = written;
        return MakeLinkTarget(link, 2);
    };
    EXPECT_EQ(targetOf(u"../two/./tool"), "../two/tool");
    EXPECT_EQ(files.lookUps, 0);
    // An absolute target has to become relative to packages/one, the folder of the link, and that
    // takes look-ups.
    EXPECT_EQ(targetOf(u"/packages/two"), "../two");
    EXPECT_GT(files.lookUps, 0);
}

} // namespace
} // namespace tessaro
