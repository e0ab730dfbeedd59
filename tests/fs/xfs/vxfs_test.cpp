/*
 * Tests the XFS reader on images of versions 4 and 5. Some tests compare a whole volume with its
 * list; others patch single on-disk fields through Put, with big-endian bytes built by the helpers
 * of xfs_image.h, and check that the reader refuses, reports damage or copes. Patch positions come
 * from the mounted volume, through RecordOf for inodes and StartOf for file data, so they are
 * worked out while the structures that lead there are still intact.
 */
#include "fs/xfs/vxfs.h"

#include "fs/xfs/xfs_image.h"
#include "support/fs/image_volume.h"
#include "support/images.h"

namespace tessaro {
namespace {

using cNames = std::vector<std::u16string>;

// The cast throws if the image holds another file system. The reference belongs to the mounted
// volume, so callers that change the image keep a copy.
const sXfsSuperblock &SuperblockOf(cImageVolume &image)
{
    return dynamic_cast<cVXFS &>(*image).GetSuperblock();
}

// Gives the byte position in the image of the file's first byte, so the path needs data, not a
// hole, at offset 0.
uint64_t StartOf(cImageVolume &image, std::u16string_view path)
{
    return static_cast<uint64_t>(image->OpenObject(image.Find(path))->MapToDevice(0));
}

class XfsImage : public testing::TestWithParam<const char *> {
protected:
    cImageVolume image{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(All, XfsImage, kXfsImages);

// Among the files are reserved space, stale extent records, a reused link, a bmap tree, remote attributes.
TEST_P(XfsImage, HoldsWhatTheDriverWrote)
{
    const auto ignores = [](std::string_view path) { return IsUnreadAttribute(GetParam(), path); };
    EXPECT_TRUE(HoldsExactly(*image->Clone(), ListOfImage(GetParam()), {.ignores = ignores}));
}

TEST_P(XfsImage, HasAsManyFreeBlocksAsItsGroupsSayAndNoFileInThem)
{
    const sXfsSuperblock superblock = SuperblockOf(image);
    uint64_t said = 0;
    // The second sector of each group holds its free space header, with the count of free blocks
    // at byte 52.
    for (uint64_t group = 0; group < superblock.agCount; ++group)
        said += image.Bytes().U32Be(group * superblock.geometry.GetGroupBytes() + superblock.sectorSize + 52);
    sFreeSpaceHolder space = image->CreateFreeSpaceInfo(nullptr, {}).value();
    // A file's blocks must be marked as used already. If one of them were free in the bitmap, this
    // would lower the count below what the groups say.
    space.MarkUsed(image->OpenObject(image.Find(u"/tree"))->GetExtents());
    uint64_t free = 0;
    for (uint64_t block = 0; block < image->GetBlockCount(); ++block)
        free += !space.used.TestBit(block);
    EXPECT_EQ(free, said);
}

TEST(Xfs, TellsOfTheVolumeAndFindsObjectsByTheirIds)
{
    cImageVolume image("xfs");
    EXPECT_EQ(image.GetLabel(), u"TwelveLetter");
    EXPECT_EQ(cByteView(image->GetIdentity()).Sub(1, 16), image.Bytes().Sub(32, 16));
    EXPECT_GT(image->GetCreationTime(), 1'700'000'000u);
    EXPECT_EQ(image.RecordOf(u"/"), 65536u);
    EXPECT_EQ(image->GetObjectPath(*image->GetObjectById(image.Find(u"/deep/er/and").id)), u"/deep/er/and");
    EXPECT_EQ(image->GetObjectPath(*image->GetObjectById(image.Find(u"/big-a").id)), u"/big-a");
    // A file with several links has no single name to give back, so a lookup by id makes one up.
    EXPECT_TRUE(image->GetObjectById(image.Find(u"/linked").id)->name.starts_with(u"file"));
    EXPECT_EQ(image.Find(u"/linked").attributes, fs_attribute::kHardLinked | 6);
    EXPECT_EQ(image.Find(u"/empty folder/..").id, image->GetRootId());
    EXPECT_EQ(image.Read(u"/reused-link"), "short");
    EXPECT_FALSE(image->OpenStream(image.Find(u"/attributes"), u"absent"));
}

TEST(Xfs, MountsNeitherAnImpossibleGeometryNorALaterGroup)
{
    // In order: a block size that is no power of two, groups of no blocks, inodes larger than a
    // block, a shift of 200 bits, and folder blocks of 4096 << 5 = 128 KiB, past the limit of 64
    // KiB. The last one numbers the first group's header as 1, as in a later group, whose copy of
    // the superblock must not pass for the start of a volume.
    const std::pair<uint64_t, std::string> kChanges[] = {
        {4, BigEndian(1000, 4)},  {84, BigEndian(0, 4)},  {104, BigEndian(8192, 2)},
        {124, BigEndian(200, 1)}, {192, BigEndian(5, 1)}, {512 + 8, BigEndian(1, 4)},
    };
    for (const auto &[at, bytes] : kChanges) {
        cImageVolume image("xfs");
        image.Put(at, bytes);
        EXPECT_FALSE(image.Mount()) << at;
    }
}

TEST(Xfs, MountsFromAHintWhenTheSuperblockIsLost)
{
    cImageVolume image("xfs-v4");
    // Taken before the superblock is wiped, since nothing could be mounted to ask for it
    // afterwards.
    const cVXFS::sHint hint = SuperblockOf(image);
    image.Put(0, std::string(512, '\0'));
    cVXFS volume;
    EXPECT_FALSE(volume.MountFromHint(image.record, {}));
    ASSERT_TRUE(volume.MountFromHint(image.record, hint));
    EXPECT_TRUE(HoldsExactly(volume, ListOfImage("xfs-v4")));
}

TEST(Xfs, HasATableOfAllInodesOnVersion4Only)
{
    cImageVolume image("xfs-v4");
    const auto table = dynamic_cast<cVXFS &>(*image).OpenInodeTableHandle()->ReadAll(1 << 20).value();
    // Byte 128 of the superblock counts the allocated inodes, each of 256 bytes in this image.
    EXPECT_EQ(table.size(), image.Bytes().U64Be(128) * 256);
    for (size_t at = 0; at < table.size(); at += 256)
        ASSERT_TRUE(sXfsInode{cByteView(table).Sub(at)}.IsValid()) << at;
    cImageVolume newer("xfs");
    EXPECT_FALSE(dynamic_cast<cVXFS &>(*newer).OpenInodeTableHandle());
}

// The trees of the images are one leaf each, so a node is put above it, in the group's last block.
TEST(Xfs, GoesDownTheTreesOfAGroupButNotTwiceToOneChild)
{
    constexpr uint64_t kNode = 4351;
    // Builds a node of level 1: magic, level, number of pointers, then zeros up to the place where
    // the pointers start. That place follows from the room for keys: 56 + 336 * 8 = 2744 for free
    // space in version 5, and 16 + 510 * 4 = 2056 for inodes in version 4. Keys, siblings and
    // checksum stay zero, so the walk may not depend on them.
    const auto node = [](std::string magic, uint64_t pointersAt, const std::string &pointers) {
        magic.append(BigEndian(1, 2) + BigEndian(pointers.size() / 4, 2)).resize(pointersAt);
        return magic + pointers;
    };
    cImageVolume image("xfs");
    const uint64_t used = image->CreateFreeSpaceInfo(nullptr, {})->used.CountSetRun(0);
    const std::string leaf(image.Bytes().Sub(512 + 16, 4).Text());
    image.Put(512 + 16, BigEndian(kNode, 4));
    image.Put(kNode * 4096, node("AB3B", 2744, leaf));
    EXPECT_EQ(image->CreateFreeSpaceInfo(nullptr, {}).value().used.CountSetRun(0), used);
    // The same leaf twice would count its free runs twice, so the whole result is refused.
    image.Put(kNode * 4096, node("AB3B", 2744, leaf + leaf));
    EXPECT_FALSE(image->CreateFreeSpaceInfo(nullptr, {}));

    cImageVolume older("xfs-v4");
    const uint64_t size = dynamic_cast<cVXFS &>(*older).OpenInodeTableHandle()->GetSize();
    // Reads the old root from the header, so it has to come before the next line overwrites that
    // root and sets the height to 2.
    older.Put(kNode * 4096, node("IABT", 2056, std::string(older.Bytes().Sub(8192 + 20, 4).Text())));
    older.Put(8192 + 20, BigEndian(kNode, 4) + BigEndian(2, 4));
    EXPECT_EQ(dynamic_cast<cVXFS &>(*older).OpenInodeTableHandle()->GetSize(), size);
}

TEST(Xfs, LetsALaterRecordOfATreeReplaceTheEndOfAnEarlierOne)
{
    cImageVolume image("xfs");
    // The first record puts file blocks 0 to 2 at 20 to 22, the second puts block 1 at 30. Block 0
    // stays at 20, block 1 moves to 30, and block 2 is dropped with the rest of the earlier
    // record, so the map ends at 8192.
    const auto runs = MapXfsExtents(XfsExtent(0, 20, 3) + XfsExtent(1, 30, 1), SuperblockOf(image).geometry,
                                    std::nullopt, eXfsOverlap::Replaces);
    EXPECT_EQ(std::tuple(runs.value().MapOffset(0), runs->MapOffset(4096), runs->GetEnd()),
              std::tuple(20 * 4096, 30 * 4096, 8192u));
}

TEST(Xfs, DecodesTheExtremesOfTimesAndExtents)
{
    // Flag 8 selects the wide time format. Without it the upper half is signed seconds, so
    // 0xFFFFFFFF is -1. With it the number is nanoseconds counted from INT32_MIN seconds:
    // 6147483648 - 2147483648 = 4000000000, with the fraction dropped.
    const auto timeOf = [](uint64_t stored, uint64_t flags) {
        std::string bytes = "IN" + BigEndian(3, 3);
        bytes.resize(40);
        bytes.append(BigEndian(stored, 8)).resize(120);
        bytes += BigEndian(flags, 8);
        return sXfsInode{bytes}.GetTime(sXfsInode::kModified);
    };
    EXPECT_EQ(timeOf(0xFFFFFFFF'00000005, 0), -1);
    EXPECT_EQ(timeOf(0, 8), INT32_MIN);
    EXPECT_EQ(timeOf(6'147'483'648'999'999'999, 8), 4'000'000'000);

    // Each number sets the top bit of its field, of 54, 52 and 21 bits. The file block's top bit
    // lies right beside the unwritten flag, and the start block is split over both words.
    const sXfsExtent extent =
        UnpackXfsBmbtRecord(XfsExtent((1ull << 53) + 3, (1ull << 51) + 5, (1 << 20) + 7));
    EXPECT_EQ(std::tuple(extent.isUnwritten, extent.fileBlock, extent.startBlock, extent.blockCount),
              std::tuple(false, (1ull << 53) + 3, (1ull << 51) + 5, (1u << 20) + 7));
}

TEST(Xfs, ListsFilesWhoseDataItCannotPlaceButDoesNotOpenThem)
{
    // Groups have 4352 blocks but are numbered in steps of 8192, so block 4352 belongs to none. In
    // the last case both extents claim file block 5, which is refused here and not replaced.
    const std::pair<uint64_t, std::string> kChanges[] = {
        {90, BigEndian(1, 2)},                            // real-time
        {24, BigEndian(1000, 8)},                         // more extents than fit
        {176, XfsExtent(0, 4352, 1)},                     // in the gap between two groups
        {176, XfsExtent(4, 20, 2) + XfsExtent(5, 30, 1)}, // overlapping
    };
    for (const auto &[at, bytes] : kChanges) {
        cImageVolume image("xfs");
        image.Put(image.RecordOf(u"/holes") + at, bytes);
        EXPECT_EQ(image.Find(u"/holes").size, 200000u);
        EXPECT_FALSE(image.Read(u"/holes")) << at;
    }
}

TEST(Xfs, ReadsATreeWithoutItsFirstPointerButNoChainThatLeadsBack)
{
    cImageVolume image("xfs");
    const auto whole = image.Read(u"/tree");
    const uint64_t inode = image.RecordOf(u"/tree");
    // The root in the inode has 4 bytes of header, then room for all keys, then the pointers.
    // Dividing first matters: a fork of 336 bytes has room for 332 / 16 = 20 keys, so the pointers
    // start 160 bytes after the header, not 166.
    const uint64_t pointers =
        inode + 176 + 4 + (sXfsInode{image.Bytes().Sub(inode, 512)}.GetDataFork().Size() - 4) / 16 * 8;
    const uint64_t first = image.Bytes().U64Be(pointers);
    const auto second =
        SuperblockOf(image).geometry.PositionOfBlocks(image.Bytes().U64Be(pointers + 8)).value();
    image.Put(pointers, BigEndian(7, 8));
    EXPECT_TRUE(image.Read(u"/tree") == whole);
    // Byte 16 of a tree block names its right sibling. The second block now leads back to the
    // first, and following that chain would never end.
    image.Put(static_cast<uint64_t>(second) + 16, BigEndian(first, 8));
    EXPECT_FALSE(image.Read(u"/tree"));
}

TEST(Xfs, LosesOnlyTheDamagedBlockOfAFolderAndSaysSo)
{
    // The second damage has a valid header, then a free entry of length 0, on which a careless
    // walk would stand still. Names from later blocks must arrive in both cases.
    for (const std::string &damage :
         {std::string(4096, '\0'), "XDD3" + std::string(60, '\0') + BigEndian(0xFFFF0000, 4)}) {
        cImageVolume image("xfs");
        image.Put(StartOf(image, u"/big-b"), damage);
        cNames names;
        EXPECT_EQ(image.List(u"/big-b", &names), eListing::Damaged);
        EXPECT_EQ(names.back(), u"big-b file 199.x");
    }
}

TEST(Xfs, TakesNoEntriesFromARootThatIsNotItsOwnParent)
{
    cImageVolume image("xfs-v4");
    image.Put(image.RecordOf(u"/") + 100 + 2, BigEndian(image.Find(u"/small").id, 4));
    cNames names;
    EXPECT_EQ(image.List(u"/", &names), eListing::Damaged);
    EXPECT_TRUE(names.empty());
}

TEST(Xfs, ListsAnEntryWithoutItsInodeAsBad)
{
    cImageVolume image("xfs");
    const uint64_t record = image.RecordOf(u"/small/one");
    const std::string other(image.Bytes().Sub(image.RecordOf(u"/linked"), 512).Text());
    // The first is a valid inode in the wrong place, told apart by the inode number that version 5
    // stores in it. The second spoils only the magic.
    for (const std::string &inode : {other, std::string("??")}) {
        image.Put(record, inode);
        EXPECT_EQ(image.Find(u"/small/one").kind, eFsObject::Bad);
    }
    EXPECT_EQ(image.List(u"/small"), eListing::Damaged);
}

TEST(Xfs, ListsOldAndWideFormsOfFolders)
{
    cImageVolume image("xfs-v4-1k");
    const uint64_t root = image->GetRootId();
    const uint64_t file = image.Find(u"/linked").id;
    const uint64_t small = image.RecordOf(u"/small");
    const std::string wide =
        "\1\1" + BigEndian(root, 8) + "\3" + BigEndian(48, 2) + "old" + BigEndian(file, 8);
    for (const std::string &fork : {XfsPaddedShortform(root, file), wide}) {
        // The size must follow the fork, since it says how many bytes of it are in use: 26 for the
        // padded form, 24 for the wide one.
        image.Put(small + 56, BigEndian(fork.size(), 8));
        image.Put(small + 100, fork);
        EXPECT_EQ(image.Find(u"/small/old").id, file);
        EXPECT_EQ(image.Find(u"/small/..").id, root);
    }
    image.Put(StartOf(image, u"/block"), XfsVersion1Leaf(image.Find(u"/block").id, root, file));
    EXPECT_EQ(image.Find(u"/block/old").id, file);
    EXPECT_EQ(image.List(u"/block"), eListing::Complete);
}

TEST(Xfs, LeavesOutParentPointersAndIncompleteAttributes)
{
    cImageVolume image("xfs");
    const uint64_t inode = image.RecordOf(u"/attributes");
    // In the short form the flags byte stands right before the name, and the value follows the
    // name. So the search text is "plain" with its value "user.plain", and the byte before it
    // becomes 0x08, a parent pointer. Likewise 0x82 marks "t" as incomplete.
    image.Put(image.Search("plainuser.plain", inode) - 1, "\x08");
    image.Put(image.Search("ttrusted.t", inode) - 1, "\x82");
    const std::vector<sFsStream> streams = image->GetStreams(image.Find(u"/attributes"));
    ASSERT_EQ(streams.size(), 1u);
    EXPECT_EQ(streams[0].name, u"security.s");
}

} // namespace
} // namespace tessaro
