/*
 * Mounts the classic HFS image, in some tests with bytes changed first, and checks the label, ids,
 * paths and listings that the volume answers. Each test builds its own cHfsDisk, and a change has
 * to be written before the Mount that it is meant to influence.
 */
#include "fs/hfs/vhfs.h"

#include "support/fs/hfs_disk.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(ClassicHfs, ReadsEverythingOfAFragmentedVolume)
{
    cHfsDisk disk("hfs");
    auto &volume = dynamic_cast<cVHFS &>(*disk.Mount());
    EXPECT_GT(volume.GetCatalog().GetRuns().GetExtents().size(), 3u);
    EXPECT_EQ(disk.range->Find<cPartNameData>()->name, u"Twenty-seven-letters-long.x");
    EXPECT_EQ(volume.GetCreationTime(), disk.From(1024).U32Be(2) - 2'082'844'800);
    EXPECT_EQ(volume.GetIdentity().size(), 5u);
    EXPECT_TRUE(HoldsExactly(*volume.Clone(), ListOfImage("hfs"), {.comparesTimes = false}));
}

TEST(ClassicHfs, CutsTheLabelAtItsLength)
{
    cHfsDisk disk("hfs");
    // Written big-endian, the 2 becomes the length of the label and 0x8E its first character, é in
    // Mac Roman. The w is still the second letter of the old label.
    disk.Put(1024 + 36, 0x028E, 2);
    disk.Mount();
    EXPECT_EQ(disk.range->Find<cPartNameData>()->name, u"éw");
}

TEST(ClassicHfs, ListsTheDotsFirstAndFindsItsWayUp)
{
    cHfsDisk disk("hfs");
    cVFS &volume = *disk.Mount();
    const cFSObject folder = volume.FindObjectByPath(u"/d17", 0).value();
    EXPECT_EQ(volume.FindChildByName(folder, u".")->id, folder.id);
    EXPECT_EQ(volume.FindChildByName(folder, u"..")->id, volume.GetRootId());
    EXPECT_EQ(volume.FindObjectByPath(u"/..", 0)->id, volume.GetRootId());

    const cFSObject file = volume.GetObjectById(volume.FindChildByName(folder, u"file1704")->id).value();
    EXPECT_EQ(volume.GetObjectPath(file), u"/d17/file1704");
    EXPECT_EQ(file.modified, kNoTime);
}

TEST(ClassicHfs, SaysWhatItCannotReadWithoutTheExtentsTree)
{
    cHfsDisk disk("hfs");
    disk.Wipe(1024 + 134, 12);
    EXPECT_EQ(ListFileSystem(*disk.Mount()).front(), "live\tdamaged\t\t\t\t");
}

TEST(ClassicHfs, LeavesAWrapperAlone)
{
    cHfsDisk disk("hfs");
    // 0x482B is the "H+" mark of an embedded HFS Plus volume, which the classic reader must not
    // claim.
    disk.Put(1024 + 124, 0x482B, 2);
    EXPECT_FALSE(disk.Mount());
}

} // namespace
} // namespace tessaro
