/*
 * Runs the HFS Plus reader over sound, wrapped and deliberately damaged images and compares the
 * result with stored listings. Most damage is written into the image at offsets found through the
 * volume header or through a mounted catalog, after which the disk is mounted again; unreadable
 * sectors are simulated by a cFailingIO around a clone of the disk. What the tests demand of
 * damage is that it is reported, and that whatever is still listed agrees with the undamaged
 * volume.
 */
#include "fs/hfsplus/vhfsx.h"

#include "fs/core/reading/apple_streams.h"
#include "support/failing_io.h"
#include "support/fs/hfs_disk.h"

#include <gtest/gtest.h>

#include <thread>

namespace tessaro {
namespace {

const sListingRules kRules{.ignores = IsFinderInfo};
constexpr size_t kNodeSize = 4096;

// A path that is not found makes value() throw, so the test fails here and does not go on with an
// empty object.
cFSObject Find(cVFS &volume, std::u16string_view path)
{
    return volume.FindObjectByPath(path, volume.GetRootId()).value();
}

// The callback answers true each time, because the count is at least one after its increment. It
// therefore never ends the listing itself, and the first result tells only what the volume met.
std::pair<eListing, size_t> CountEntries(cVFS &volume, const cFSObject &folder)
{
    size_t count = 0;
    const eListing ended = volume.EnumerateFolder(folder, [&](const cFSObject &) { return ++count > 0; });
    return {ended, count};
}

TEST(HfsPlus, ReadsEverythingOfAVolume)
{
    for (const auto &[image, label] : {std::pair{"hfsplus", u"Macintosh"}, {"hfsx", u"Journaled"}}) {
        cHfsDisk disk(image);
        cVFS &volume = *disk.Mount();
        EXPECT_EQ(volume.GetTypeCode(), eFsType::HfsPlus);
        EXPECT_EQ(disk.range->Find<cPartNameData>()->name, label);
        EXPECT_EQ(volume.GetSectorCount(), 16384u);
        EXPECT_EQ(volume.GetIdentity().size(), 13u);
        EXPECT_EQ(volume.GetCreationTime(), disk.From(1024).U32Be(16) - 2'082'844'800);
        EXPECT_FALSE(volume.UsedBackupMetadata());
        EXPECT_TRUE(HoldsExactly(volume, ListOfImage(image), kRules));
    }
}

TEST(HfsPlus, TheImageIsAsHardAsItIsMeantToBe)
{
    cHfsDisk disk("hfsplus");
    auto &volume = dynamic_cast<cVHFSx &>(*disk.Mount());
    // The fork of the catalog is described at 272 in the volume header and that of the extents
    // tree at 192. The depth of a tree lies 14 bytes into its file, behind the descriptor of the
    // header node.
    EXPECT_GE(disk.From(disk.FindTree(272)).U16Be(14), 3) << "levels of the catalog";
    EXPECT_GE(disk.From(disk.FindTree(192)).U16Be(14), 2) << "levels of the extents tree";
    // A fork description has room for eight extents, and a record of the extents tree for eight
    // more. More than 8 thus need the extents tree at all, and more than 16 need at least two of
    // its records for the same fork.
    EXPECT_GT(volume.GetCatalog().GetRuns().GetExtents().size(), 8u);
    EXPECT_GT(volume.OpenStream(Find(volume, u"font"), kResourceForkStream)->GetExtents().size(), 16u);
}

TEST(HfsPlus, FindsObjectsByTheirIds)
{
    cHfsDisk disk("hfsplus");
    cVFS &volume = *disk.Mount();
    const cFSObject thrown = Find(volume, u".Trashes/thrown away");
    EXPECT_EQ(volume.GetObjectById(thrown.id)->parentId, Find(volume, u".Trashes").id);
    EXPECT_EQ(volume.GetObjectPath(*volume.GetObjectById(thrown.id)), u"/.Trashes/thrown away");
    EXPECT_EQ(volume.GetObjectRecordOffset(thrown), static_cast<int64_t>(disk.FindRecord(u"thrown away")));
    EXPECT_FALSE(volume.GetObjectById(thrown.id + 1000));
    EXPECT_FALSE(volume.OpenObject(Find(volume, u".Trashes")));

    const auto finderInfo = volume.OpenStream(Find(volume, u"program"), kFinderInfoStream)->ReadAll(32);
    EXPECT_TRUE(cByteView(*finderInfo).StartsWith("APPLtest\x21"));
    EXPECT_TRUE(Find(volume, u"compressed").attributes & fs_attribute::kCompressed);
}

TEST(HfsPlus, FollowsHardLinksByTheirNumber)
{
    cHfsDisk disk("hfsplus");
    cVFS *volume = disk.Mount();
    const cFSObject one = Find(*volume, u"one");
    EXPECT_EQ(one.id, Find(*volume, u"d00/two").id);
    // The upper 32 bits of an id are the folder and the lower ones the number within the catalog.
    // A hard link gets the id of its target, which is why the folder here is the private one and
    // not the one that shows the link.
    EXPECT_EQ(one.id >> 32, Find(*volume, u"....HFS+ Private Data").id & UINT32_MAX);
    EXPECT_TRUE(one.attributes & fs_attribute::kHardLinked);
    EXPECT_TRUE(Find(*volume, u"folder link").attributes & fs_attribute::kHardLinked);
    EXPECT_EQ(Find(*volume, u"folder link/shared").size, 30u);

    const size_t link = disk.FindRecord(u"two");
    // This is the id that the link would have if it were an ordinary file: its folder d00 above,
    // the number from byte 8 of its own record below. Asking for it has to lead to the target as
    // well.
    const uint64_t ownId = Find(*volume, u"d00").id << 32 | disk.From(link).U32Be(8);
    EXPECT_EQ(volume->GetObjectById(ownId)->id, one.id);

    // Byte 44 of a file record holds the number of the link's target. With a number that leads
    // nowhere the name is still listed, but as a bad object, and the lookup by id finds nothing.
    disk.Put(link + 44, 12345, 4);
    volume = disk.Mount();
    EXPECT_EQ(Find(*volume, u"d00/two").kind, eFsObject::Bad);
    EXPECT_FALSE(volume->GetObjectById(ownId));
}

TEST(HfsPlus, MountsInsideAWrapper)
{
    cHfsDisk disk("hfsplus");
    disk.Wrap();
    cVFS &volume = *disk.Mount();
    EXPECT_TRUE(HoldsExactly(volume, ListOfImage("hfsplus"), kRules));
    // The first sector is counted from the start of the partition, so the wrapper in front of the
    // volume is part of it.
    EXPECT_EQ(volume.CreateFreeSpaceInfo(nullptr, {})->firstSector, cHfsDisk::kWrapperBytes / kBlockSize);
}

TEST(HfsPlus, MountsFromTheAlternateHeader)
{
    // The first case loses the whole header. The second loses only the 80 bytes that describe the
    // catalog, so the header still has its signature and the mount has to notice that it is of no
    // use.
    for (const auto &[at, length] : {std::pair<size_t, size_t>{0, 512}, {272, 80}}) {
        cHfsDisk disk("hfsplus");
        disk.Wipe(1024 + at, length);
        cVFS &volume = *disk.Mount();
        EXPECT_TRUE(volume.UsedBackupMetadata());
        EXPECT_TRUE(HoldsExactly(volume, ListOfImage("hfsplus"), kRules));
    }
}

TEST(HfsPlus, TheAlternateHeaderOfTheNextVolumeIsNotItsOwn)
{
    for (const bool isLikeVolume : {false, true}) {
        cHfsDisk disk("hfsplus");
        // The bytes behind the volume are a copy of it. If the copy stays whole, the header near
        // its end belongs to another volume and must not replace the wiped one, so the mount has
        // to fail. If only its last 1024 bytes remain, the mount has to succeed.
        std::vector<uint8_t> behind = disk.bytes;
        if (!isLikeVolume) // the partition is larger than its volume
            std::fill(behind.begin(), behind.end() - 1024, uint8_t{0});
        disk.bytes.insert(disk.bytes.end(), behind.begin(), behind.end());
        disk.Wipe(1024, 512);
        EXPECT_EQ(disk.Mount() == nullptr, isLikeVolume);
    }
}

TEST(HfsPlus, RefusesAnImpossibleNodeSize)
{
    cHfsDisk disk("hfsplus");
    // The node size lies at 32, which is 14 bytes of node descriptor and 18 of the header record.
    // 768 is not a power of two.
    disk.Put(disk.FindTree(272) + 32, 768, 2);
    EXPECT_FALSE(disk.Mount());
}

TEST(HfsPlus, TellsWhichBlocksAreFree)
{
    cHfsDisk disk("hfsplus");
    cVFS &volume = *disk.Mount();
    const sFreeSpaceHolder space = volume.CreateFreeSpaceInfo(nullptr, {}).value();
    uint32_t free = 0;
    for (uint64_t block = 0; block < volume.GetBlockCount(); ++block)
        free += !space.used.TestBit(block);
    // Byte 48 of the volume header holds the number of free blocks, an independent count to hold
    // against the bitmap.
    EXPECT_EQ(free, disk.From(1024).U32Be(48));
    EXPECT_TRUE(space.used.TestBit(volume.GetBlockCount() - 1)) << "the alternate header";
    EXPECT_FALSE(space.used.TestBit(volume.GetBlockCount() - 8));

    cFailingIO failing(disk.io->Clone());
    // The fork at 112 is the allocation bitmap, and its first sector fails. Without tolerance
    // there is no answer at all; with it the 2048 blocks count as free, unless unreadableIsUsed
    // turns them into used ones.
    failing.Fails().badBlocks = {static_cast<int64_t>(disk.FindTree(112) / kBlockSize)};
    sPartRecord range(failing, 0, 16384);
    const auto damaged = cVFSDetectManager().Detect(range);
    EXPECT_FALSE(damaged->CreateFreeSpaceInfo(nullptr, {}));
    EXPECT_FALSE(damaged->CreateFreeSpaceInfo(nullptr, {.isTolerant = true})->used.AnySet(0, 2048));
    const sFreeSpaceOptions cautious{.isTolerant = true, .unreadableIsUsed = true};
    EXPECT_EQ(damaged->CreateFreeSpaceInfo(nullptr, cautious)->used.CountSetRun(0), 2048u);
}

TEST(HfsPlus, ALostOverflowNodeEndsTheReadAndMovesNothing)
{
    const std::vector<std::string> list = ListOfImage("hfsplus");
    cHfsDisk disk("hfsplus");
    const std::vector<uint8_t> whole = disk.bytes;
    int shortReads = 0;
    for (const size_t node : {1u, 2u}) {
        // Each round starts from the whole image again, otherwise the second would have lost both
        // nodes. Node 0 is left out because it is the header of the tree.
        disk.bytes = whole;
        disk.Wipe(disk.FindTree(192) + 1024 * node, 1024);
        for (const std::string &line : ListFileSystem(*disk.Mount())) {
            const bool isShort = line.find("does not read at") != line.npos;
            shortReads += isShort;
            // A line about these two files that reports no short read must be in the sound list
            // exactly once. An extent that was placed wrongly because of the lost node would
            // change the line and be found here.
            if (!isShort &&
                (line.find("\tpieces") != line.npos || line.find("\tfont:com.apple.R") != line.npos) &&
                line.find("FinderInfo") == line.npos) {
                EXPECT_EQ(std::ranges::count(list, line), 1) << line;
            }
        }
    }
    EXPECT_GE(shortReads, 2);
}

TEST(HfsPlus, ADamagedLeafCostsOnlyItsOwnRecords)
{
    cHfsDisk disk("hfsplus");
    cVFS &whole = *disk.Mount();
    const cFSObject folder = Find(whole, u"d07");
    std::vector<size_t> leaves; // of each file
    whole.EnumerateFolder(folder, [&](const cFSObject &file) {
        // Rounds the offset of the record down to the start of its node: 10000 / 4096 * 4096 is
        // 8192. A leaf is entered once for each of its files, so the size of the vector is the
        // number of files.
        leaves.push_back(static_cast<size_t>(whole.GetObjectRecordOffset(file)) / kNodeSize * kNodeSize);
        return true;
    });
    const size_t middle = leaves[leaves.size() / 2];
    ASSERT_NE(middle, leaves.back());

    // The first four bytes of a node link to the next one and the following four to the previous
    // one. The listing must report the backward step and yet give each file just once.
    disk.Put(middle, disk.From(middle).U32Be(4), 4); // the next leaf is the previous one
    EXPECT_EQ(CountEntries(*disk.Mount(), folder), std::pair(eListing::Damaged, leaves.size()));

    disk.Wipe(middle, kNodeSize);
    // Removes all entries of the wiped leaf, so that what remains is the number of files in the
    // other leaves.
    std::erase(leaves, middle);
    EXPECT_EQ(CountEntries(*disk.Mount(), folder), std::pair(eListing::Damaged, leaves.size()));
}

// As a copy of a failing disk has them. Behind the last record of a leaf there may be zeros anyway.
TEST(HfsPlus, TakesZerosInALeafForNoFilesContent)
{
    const std::vector<std::string> list = ListOfImage("hfsplus");
    size_t unreadable = 0;
    // Sector 0 is spared because it holds the descriptor of the node.
    for (size_t sector = 1; sector < kNodeSize / kBlockSize; ++sector) {
        cHfsDisk disk("hfsplus");
        cBTree &catalog = dynamic_cast<cVHFSx &>(*disk.Mount()).GetCatalog();
        for (uint32_t number = 1; number < catalog.GetHeader().nodeCount; ++number) {
            const std::vector<uint8_t> bytes = catalog.ReadNode(number);
            const cBTreeNode node(bytes);
            // Wipes a sector only if the last record starts behind it. For sector 2, the bytes
            // from 1024 to 1535, that record has to start at 1536 or later, so the zeros fall
            // among records and not into unused space.
            if (node.GetKind() == eNodeKind::Leaf &&
                node.GetOffset(node.GetCount() - 1) >= (sector + 1) * kBlockSize)
                disk.Wipe(static_cast<size_t>(catalog.MapToDevice(number)) + sector * kBlockSize, kBlockSize);
        }
        for (const std::string &line : ListFileSystem(*disk.Mount())) {
            const bool isRead = line.find("\tfile\t") != line.npos && line.find("does not") == line.npos;
            EXPECT_TRUE(!isRead || std::ranges::count(list, line) != 0) << sector << " " << line;
            unreadable += line.find("\tbad\t") != line.npos;
        }
    }
    EXPECT_GT(unreadable, 0u); // their names are still there
}

TEST(HfsPlus, TakesABadSectorInTheLastRecordOfALeafForNoEmptyFile)
{
    cHfsDisk disk("hfsx");
    cFailingIO failing(disk.io->Clone());
    const auto sound = disk.Mount();
    const int64_t place = sound->GetObjectRecordOffset(Find(*sound, u"/kept/kept06.JPG"));
    failing.Fails().badBlocks = {place / kBlockSize + 1}; // the size of its data, and what follows
    sPartRecord range(failing, 0, 16384);
    const auto volume = cVFSDetectManager().Detect(range);
    EXPECT_FALSE(volume->OpenObject(Find(*volume, u"/kept/kept06.JPG"))); // its name is still there
    EXPECT_TRUE(volume->FindObjectByPath(u"/kept/kept05.JPG", volume->GetRootId()));
}

// As a lost sector leaves it.
TEST(HfsPlus, KeepsAFolderWhoseRecordIsCutBehindItsId)
{
    cHfsDisk disk("hfsplus");
    auto &volume = dynamic_cast<cVHFSx &>(*disk.Mount());
    int folders = 0;
    volume.GetCatalog().Walk(static_cast<uint32_t>(volume.GetRootId()), [&](sBTreeRecord record, auto) {
        const std::optional<sCatalogRecord> whole = sCatalogRecord::Read(record);
        if (whole && whole->kind == eCatalogKind::Folder) {
            ++folders;
            // Twelve bytes reach just to the end of the folder's id, which lies at 8. The record
            // is the callback's own copy, so shortening it does not disturb the walk.
            record.data = record.data.Sub(0, 12);
            const std::optional<sCatalogRecord> cut = sCatalogRecord::Read(record);
            EXPECT_TRUE(cut && cut->id == whole->id);
        }
        return true;
    });
    EXPECT_GT(folders, 0);
}

TEST(HfsPlus, AnIndexThatLoopsIsDamage)
{
    cHfsDisk disk("hfsplus");
    cBTree &catalog = dynamic_cast<cVHFSx &>(*disk.Mount()).GetCatalog();
    const uint32_t root = catalog.GetHeader().root;
    // The first record of a node starts at 14 with the length of its key in two bytes. Behind the
    // key follows the number of the child, which becomes the root itself: with a key of 10 bytes
    // it would be written 12 bytes further on.
    const size_t key = static_cast<size_t>(catalog.MapToDevice(root)) + 14;
    disk.Put(key + 2 + disk.From(key).U16Be(0), root, 4);
    cVFS &volume = *disk.Mount();
    EXPECT_EQ(CountEntries(volume, *volume.GetObjectById(volume.GetRootId())).first, eListing::Damaged);
}

TEST(ThreadsOfHfsPlus, ClonesReadSideBySide)
{
    cHfsDisk disk("hfsplus");
    cVFS &volume = *disk.Mount();
    const std::unique_ptr<cVFS> clone = volume.Clone();
    // The thread joins when it is destroyed. As it is declared last, that happens before the clone
    // and the disk go away.
    const std::jthread other([&] { EXPECT_TRUE(HoldsExactly(*clone, ListOfImage("hfsplus"), kRules)); });
    EXPECT_TRUE(HoldsExactly(volume, ListOfImage("hfsplus"), kRules));
}

} // namespace
} // namespace tessaro
