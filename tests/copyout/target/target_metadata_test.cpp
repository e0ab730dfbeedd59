/*
 * Copies files with streams and attributes and checks where these end up: in extended attributes,
 * in a "._" file beside the copy, in the streams of a mounted NTFS disk or, where they find no
 * place, in the log. The fixture is itself the event sink and keeps the names of lost streams,
 * while the owner of the copy hears which files are flawed. Tests that mount a disk are skipped
 * without the right to do so, and they look at the target before they unmount it. The last tests
 * check the DOS attributes and the AppleDouble head without a copy.
 */
#include "copyout/events.h"
#include "copyout/target/apple_double.h"
#include "copyout/target/target_metadata.h"

#include "copyout/copy_fixture.h"

#include <cstdlib>
#include <set>
#include <sys/xattr.h>

namespace tessaro {
namespace {

class TargetMetadata : public cCopyTest, public cEventSink {
protected:
    TargetMetadata() { InstallEventSink(this); }
    // The sink is a plain pointer to this object, so it has to be taken back before the object is
    // gone.
    ~TargetMetadata() override { InstallEventSink(nullptr); }

    void AddEvent(const sEvent &event) override
    {
        // Events of other kinds give a null pointer here and are passed over.
        if (const auto *copy = dynamic_cast<const sCopyEvent *>(&event))
            lost.emplace_back(copy->stream);
    }
    // A disk of Windows as desktops mount it, in the place of the target.
    bool MountNtfs() const
    {
        const std::string target = folder / "target", image = folder / "image";
        std::filesystem::create_directory(target);
        // The image is formatted on the first call only. A second mount in the same test finds
        // what was written before.
        if (!std::filesystem::exists(image)) {
            WriteContent(image, "");
            std::filesystem::resize_file(image, 8 << 20);
            if (std::system(("mkfs.ntfs -FQq " + image + " > /dev/null 2>&1").c_str()) != 0)
                return false;
        }
        // With windows_names the driver refuses names that Windows forbids, so the copy has to
        // change them beforehand.
        return std::system(("ntfs-3g -o windows_names " + image + ' ' + target).c_str()) == 0;
    }
    void UnmountNtfs() const { EXPECT_EQ(std::system(("umount " + (folder / "target")).c_str()), 0); }

    std::string Attribute(const std::string &path, const char *name) const
    {
        // Linux allows 64 KB for the value of an attribute, so any value fits.
        char value[65536];
        const ssize_t size = getxattr((folder / "target/" + path).c_str(), name, value, sizeof(value));
        return size < 0 ? "none" : std::string(value, static_cast<size_t>(size));
    }
    // The names of which the owner has heard that they lack a stream.
    std::vector<std::u16string> Flawed() const
    {
        std::vector<std::u16string> names;
        for (const auto &[path, result] : owner.problems) {
            // A lost stream must not count as a failed copy: the data itself has arrived.
            EXPECT_EQ(result, eCopyResult::DoneWithoutStreams);
            // In a path without a slash, npos + 1 wraps to 0 and the whole path is the name.
            names.push_back(path.substr(path.rfind(u'/') + 1));
        }
        return names;
    }

    std::vector<std::u16string> lost;
};

TEST_F(TargetMetadata, StreamsBecomeExtendedAttributesOrTheLogHearsOfThem)
{
    WriteContent(folder / "probe", "");
    // Asks the disk below the test folder itself, as support depends on how it is mounted.
    if (setxattr((folder / "probe").c_str(), "user.a", "1", 1, 0) != 0)
        GTEST_SKIP() << "no extended attributes here";
    // 70000 bytes are more than an attribute can hold, so "big" has to be reported as lost while
    // its two neighbours are kept.
    files.Add(u"file", "data").streams = {
        {u"author", "Anna"}, {u"user.a:b", "2"}, {u"big", std::string(70000, 'x')}};
    // This stream and the next one are too large as well, but neither the log nor the owner may
    // mention them.
    files.Add(u"download", "data").streams = {{u"Zone.Identifier", std::string(70000, 'x')}};
    files.Add(u"$UpCase", "data").streams = {{u"$Info", std::string(70000, 'x')}};
    files.Add(u"folder/x");
    files.Add(u"folder/").streams = {{u"note", "of a folder"}, {u"big", std::string(70000, 'x')}};
    Copy();
    EXPECT_EQ(Attribute("file", "user.author"), "Anna");
    EXPECT_EQ(Attribute("file", "user.a:b"), "2");
    EXPECT_EQ(Attribute("folder", "user.note"), "of a folder");
    EXPECT_EQ(lost, (std::vector<std::u16string>{u"big", u"big"}));
    EXPECT_EQ(Flawed(), (std::vector<std::u16string>{u"file", u"folder"}));
    EXPECT_EQ(Found().size(), 4u);
}

TEST_F(TargetMetadata, WhatApplesSystemsKeepGoesBesideTheFile)
{
    files.type = eFsType::HfsPlus;
    files.Add(u"file", "data").streams = {{u"com.apple.FinderInfo", std::string(32, 'F')},
                                          {u"com.apple.ResourceFork", "the fork"},
                                          {u"ab", "value"}};
    files.Add(u"old", "data").streams = {{u"com.apple.FinderInfo", std::string(32, 'F')}};
    files.Add(u"plain", "data");
    files.Add(u"dated", "data").streams = {
        {u"com.apple.FinderInfo", std::string(8, '?') + std::string(2, 0) + std::string(22, 'D')}};
    std::filesystem::create_directory(folder / "target");
    // There is no "old" in the target, so this file belongs to nothing that is being replaced. It
    // must stay, and the stream that would have gone there is reported instead.
    WriteContent(folder / "target/._old", "of someone else");
    files.Add(u"replaced", "data").streams = {{u"com.apple.FinderInfo", std::string(32, 'R')}};
    WriteContent(folder / "target/replaced", "before");
    // Here the main file is replaced, and the file beside it has to go with it.
    WriteContent(folder / "target/._replaced", "of the one before");
    Copy({.conflictAnswer = eConflictAnswer::Replace});

    const auto found = Found();
    // Five copied files and the three beside "file", "old" and "replaced".
    EXPECT_EQ(found.size(), 8u);
    EXPECT_FALSE(found.contains("._dated")) << "nothing in it is the person's";
    // The AppleDouble header takes 26 bytes and its two entries 12 each, so the Finder info starts
    // at 50.
    EXPECT_EQ(found.at("._replaced").substr(50, 32), std::string(32, 'R'));
    EXPECT_EQ(found.at("._old"), "of someone else");
    EXPECT_EQ(lost, std::vector<std::u16string>{u"com.apple.FinderInfo"});
    EXPECT_EQ(Flawed(), std::vector<std::u16string>{u"old"});
    const cByteView beside(found.at("._file"));
    EXPECT_EQ(beside.Size(), 3810 + 8u);
    EXPECT_EQ(beside.Sub(3810).Text(), "the fork");
    // The first entry starts at 26 with its id, and the offset of its data follows at 30.
    EXPECT_EQ(beside.Sub(beside.U32Be(30), 32).Text(), std::string(32, 'F'));
}

// Only the administrator can mount.
TEST_F(TargetMetadata, WhatApplesSystemsKeepGoesToTheStreamsOfATargetThatHoldsThem)
{
    if (!MountNtfs())
        GTEST_SKIP() << "needs the right to mount";
    files.type = eFsType::HfsPlus;
    auto &file = files.Add(u"file", "data");
    file.object.modified = 1'500'000'000;
    file.streams = {{u"com.apple.FinderInfo", std::string(32, 'F')},
                    {u"com.apple.ResourceFork", "the fork"},
                    {u"a:b", "value"}};
    // Too long for an attribute, through which streams are written here, so this fork must go to a
    // file beside the copy even on NTFS.
    files.Add(u"large", "data").streams = {{u"com.apple.ResourceFork", std::string(70'000, 'x')}};
    files.Add(u"folder/x");
    files.Add(u"folder/").streams = {{u"com.apple.FinderInfo", std::string(16, 'D')}};
    Copy();

    // The length is given because the text would otherwise end at its first zero.
    const std::string head("AFP\0\0\0\1\0\0\0\0\0\0\0\0\0", 16);
    // 16 bytes of head, 32 of Finder info and 12 zeros make a record of 60 bytes.
    EXPECT_EQ(Attribute("file", "user.AFP_AfpInfo"), head + std::string(32, 'F') + std::string(12, '\0'));
    EXPECT_EQ(Attribute("file", "user.AFP_Resource"), "the fork");
    // A colon is not allowed in a stream's name and becomes a character of the private range.
    EXPECT_EQ(Attribute("file", "user.a\uF022b"), "value");
    EXPECT_EQ(Attribute("folder", "user.AFP_AfpInfo").substr(0, 32), head + std::string(16, 'D'));
    std::set<std::string> names;
    for (const auto &entry : std::filesystem::directory_iterator(folder / "target"))
        names.insert(entry.path().filename());
    EXPECT_EQ(names, (std::set<std::string>{"file", "folder", "large", "._large"}));
    UnmountNtfs();
}

// Only the administrator can mount.
TEST_F(TargetMetadata, ADiskOfWindowsHasItAllWhenItIsMountedAnew)
{
    if (!MountNtfs())
        GTEST_SKIP() << "needs the right to mount";
    // NTFS mounted this way tells "Letters" from "letters", Windows does not. The copy must
    // therefore step aside to "letters(1)" and leave the person's file alone.
    WriteContent(folder / "target/Letters", "of the person");
    const auto add = [this](std::u16string_view path, uint32_t attributes, const std::string &data = "data") {
        cFSObject &object = files.Add(path, data).object;
        object.created = 1'400'000'000;
        object.modified = 1'500'000'000;
        object.attributes |= attributes;
    };
    add(u"hidden", fs_attribute::kHidden);
    add(u"system", fs_attribute::kHidden | fs_attribute::kSystem, "x");
    add(u"Photos/nul.txt", 0);
    add(u"photos/a", 0);
    // The folder exists since the line above. Adding it again gives it the times that are checked
    // at the end.
    add(u"photos/", 0);
    add(u"letters", 0);
    Copy();
    EXPECT_EQ(owner.problems.size(), 0u);
    // What is read after a new mount comes from the image and not from the memory of the first
    // mount.
    UnmountNtfs();
    ASSERT_TRUE(MountNtfs());

    std::set<std::string> found;
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folder / "target"))
        found.insert(entry.path().lexically_relative(folder / "target"));
    EXPECT_EQ(found, (std::set<std::string>{"Letters", "letters(1)", "Photos", "Photos/nul_.txt", "photos(1)",
                                            "photos(1)/a", "hidden", "system"}));
    // A folder's time changes when a file is made in it, so it has to be set after its content is
    // written.
    for (const char *path : {"hidden", "system", "photos(1)", "photos(1)/a"})
        EXPECT_EQ(platform::InfoOfLink(folder / "target/" + path).modified, 1'500'000'000) << path;
    // Hidden is 0x02 and archive 0x20, together 0x22, with the highest byte first.
    EXPECT_EQ(Attribute("hidden", "system.ntfs_attrib_be"), std::string("\0\0\0\x22", 4));
    UnmountNtfs();
}

TEST_F(TargetMetadata, AFullStopHidesFilesOfSystemsWhereItDoes)
{
    files.Add(u".profile");
    // On the file system set by default a name with a full stop in front hides nothing. The same
    // object counts as hidden once the type is Ext.
    EXPECT_EQ(DosAttributesOf(Object(u"/.profile")), 0u);
    files.type = eFsType::Ext;
    EXPECT_EQ(DosAttributesOf(Object(u"/.profile")), platform::kDosHidden);
    files.Add(u"marked").object.attributes = fs_attribute::kHidden | fs_attribute::kSystem;
    EXPECT_EQ(DosAttributesOf(Object(u"/marked")), platform::kDosHidden | platform::kDosSystem);
}

// The offsets as readers of the format count them.
TEST(AppleDouble, EveryAttributeIsFoundWhateverTheLengthOfItsName)
{
    std::vector<sAppleAttribute> attributes;
    // Names of 1 to 40 letters leave every possible remainder by 4, so each padding occurs. Values
    // differ in length and content, so a wrong offset shows.
    for (size_t length = 1; length <= 40; ++length)
        attributes.push_back({std::string(length, 'n'), std::vector<uint8_t>(length * 10, uint8_t(length))});
    const auto head = MakeAppleDoubleHead({}, attributes, 286);
    ASSERT_TRUE(head);
    const cByteView view(*head);
    // The entries take 1360 bytes from 120 on and the values 8200, which end at 9680 at the
    // earliest. That is more than 3810 and 3810 + 4096, so the head grows by two steps.
    EXPECT_EQ(view.Size(), 3810 + 2 * 4096u);
    EXPECT_EQ(view.U32Be(42), view.Size());
    ASSERT_EQ(view.U16Be(118), attributes.size());
    size_t entry = 120;
    for (const sAppleAttribute &attribute : attributes) {
        // The stored length includes the zero at the end of the name.
        const size_t length = view.U8(entry + 10);
        EXPECT_EQ(view.Sub(entry + 11, length).Text(), attribute.name + '\0');
        EXPECT_EQ(view.Sub(view.U32Be(entry), view.U32Be(entry + 4)), cByteView(attribute.value));
        // Entries start at multiples of 4. The first name takes 2 bytes with its zero, so (120 +
        // 11 + 2 + 3) / 4 * 4 puts the next entry at 136.
        entry = (entry + 11 + length + 3) / 4 * 4;
    }
    // The values begin right where the last entry ends.
    EXPECT_EQ(entry, view.U32Be(96));

    // With its zero the name takes 256 bytes, one more than the single byte for its length can
    // say.
    EXPECT_FALSE(MakeAppleDoubleHead({}, std::vector<sAppleAttribute>{{std::string(255, 'n'), {}}}, 0));
    // A fork of this length leaves no room for the head within 32 bits, even without attributes.
    EXPECT_FALSE(MakeAppleDoubleHead({}, {}, UINT32_MAX));
}

} // namespace
} // namespace tessaro
