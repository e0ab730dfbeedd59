/*
 * Reads ReiserFS images of the newer and the older layout, and then damages single blocks of the
 * tree to see what is still listed and read. The tests find their targets through the volume's own
 * tree search, which hands over items together with the block that holds them. Such places and ids
 * have to be collected before the damage, since the search may no longer reach them afterwards.
 * Zeroing the first two bytes of a block is enough to make it unusable as a leaf.
 */
#include "fs/reiser/vreiser.h"

#include "support/failing_io.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kBlock = 4096;
constexpr uint64_t kSuperblock = 65536;

class Reiser : public testing::Test {
protected:
    // Where the leaves begin that hold items of a type of the object.
    std::vector<uint64_t> LeavesOf(std::u16string_view path, reiser::eItem type)
    {
        std::vector<uint64_t> leaves;
        const uint64_t id = image.Find(path).id;
        static_cast<cVReiser &>(*image).GetTree().Search(id, id,
                                                         [&](const reiser::sItem &item, uint32_t block) {
                                                             if (item.type == type)
                                                                 leaves.push_back(block * kBlock);
                                                             // Going on after a match is needed, as the items of
                                                             // a large object are spread over several leaves.
                                                             return true;
                                                         });
        return leaves;
    }

    cImageVolume image{"reiserfs"};
};

TEST_F(Reiser, ReadsWhatLinuxWrote)
{
    EXPECT_TRUE(HoldsExactly(*image, ListOfImage("reiserfs")));
    EXPECT_TRUE(HoldsExactly(*cImageVolume("reiserfs-aged")->Clone(), ListOfImage("reiserfs-aged")));
    EXPECT_EQ(image.GetLabel(), u"Archiv");
    EXPECT_EQ(image->GetIdentity().size(), 21u);
    EXPECT_NE(image->GetIdentity(), cImageVolume("reiserfs-aged")->GetIdentity());
    EXPECT_EQ(image.Find(u"links/to9").size, 9u);
    EXPECT_EQ(image.Find(u"links/hard").attributes,
              fs_attribute::kHardLinked | fs_attribute::kOwnerReads | fs_attribute::kOwnerWrites);
    EXPECT_EQ(image->OpenObject(image.Find(u"holes/end"))->FindHole(0), (sHole{8192, 2 << 20}));
}

TEST_F(Reiser, KnowsThePlaceOfAFolderByItsId)
{
    EXPECT_EQ(image->GetObjectPath(image->GetObjectById(image.Find(u"a/b/c").id).value()), u"/a/b/c");
    EXPECT_FALSE(image->GetObjectById(0x1234'0000'5678));
}

TEST_F(Reiser, ReadsTheOldLayout)
{
    cImageVolume old("reiserfs-3.5");
    std::vector<std::u16string> names;
    EXPECT_EQ(old.List(u"/", &names), eListing::Complete);
    EXPECT_EQ(names, (std::vector<std::u16string>{u".", u".."}));
    EXPECT_EQ(old.Find(u"/").modified, old.Bytes().U32(old.RecordOf(u"/") + 16));
    // Here the newer layout keeps the label. In the older one the bytes mean something else and
    // must not turn up as a name.
    old.Put(kSuperblock + 100, 77, 4); // a free object id
    EXPECT_EQ(old.GetLabel(), u"");
}

TEST_F(Reiser, RefusesImpossibleBlockSizes)
{
    // Zero and 256 are too small, and 1536 is not a power of two.
    for (const uint64_t size : {0u, 256u, 1536u}) {
        image.Put(kSuperblock + 44, size, 2);
        EXPECT_FALSE(image.Mount()) << size;
    }
}

TEST_F(Reiser, ListsWhatLiesBehindALostLeafAndSaysSo)
{
    const std::vector<uint64_t> leaves = LeavesOf(u"many", reiser::eItem::Folder);
    // The middle leaf is lost below, so there must be one before it and one behind it.
    ASSERT_GE(leaves.size(), 3u);
    std::vector<std::u16string> all, rest;
    image.List(u"many", &all);
    image.Put(leaves[1], 0, 2);
    EXPECT_EQ(image.List(u"many", &rest), eListing::Damaged);
    EXPECT_LT(rest.size(), all.size());
    // A leaf of 4096 bytes is taken to hold at most 128 entries of 32 bytes. More than 130 names,
    // with the two dot entries, therefore prove that the leaves behind the gap were read too.
    EXPECT_GT(rest.size(), 2u + 4096 / 32) << "more than the one leaf before it holds";
}

TEST_F(Reiser, AFileWithALostLeafIsBadOrDoesNotOpen)
{
    const std::vector<uint64_t> leaves = LeavesOf(u"holes/pieces", reiser::eItem::Indirect);
    const uint64_t stat = image.RecordOf(u"many/file-250");
    image.Put(leaves.back(), 0, 2);
    // Rounds the place of the record down to the start of its block. The name is in the folder's
    // own items, so the file is still listed, but as bad.
    image.Put(stat - stat % kBlock, 0, 2);
    EXPECT_EQ(image.Read(u"holes/pieces"), std::nullopt);
    EXPECT_EQ(image.Find(u"many/file-250").kind, eFsObject::Bad);
    EXPECT_EQ(image.Read(u"many/file-250"), std::nullopt);
}

TEST_F(Reiser, TakesLostBlockNumbersForNoHole)
{
    const uint64_t id = image.Find(u"a/b/c/deep").id;
    uint64_t numbers = 0;
    static_cast<cVReiser &>(*image).GetTree().Search(id, id, [&](const reiser::sItem &item, uint32_t block) {
        // The search ends at the first indirect item, so this keeps the place of that item's list
        // of block numbers.
        numbers = block * kBlock + item.location;
        return item.type != reiser::eItem::Indirect;
    });
    // Keeps the first two numbers of 4 bytes and clears the ten that follow. A zero can stand for
    // a hole, but here the file must end after two blocks, or 8192 bytes, instead of going on with
    // invented zeros.
    image.Put(numbers + 4 * 2, std::string(4 * 10, 0));
    EXPECT_EQ(image.Read(u"a/b/c/deep")->size(), 2 * kBlock);
}

TEST_F(Reiser, ANodeThatIsItsOwnChildIsDamage)
{
    const uint64_t root = image.Bytes().U32(kSuperblock + 8);
    const uint64_t keyCount = image.Bytes().U16(root * kBlock + 2);
    // An inner node has a header of 24 bytes, then its keys of 16 bytes, then its children. With 3
    // keys the first child would be at byte 24 + 48 = 72. It now names the root itself, and the
    // lookup must fail instead of going round without end.
    image.Put(root * kBlock + 24 + 16 * keyCount, root, 4);
    EXPECT_FALSE(image->GetObjectById(reiser::kRootId));
}

TEST_F(Reiser, TellsTheUsedBlocksAlsoWhereTheBitmapIsUnreadable)
{
    const auto countUsed = [](const std::optional<sFreeSpaceHolder> &space) {
        uint64_t used = 0;
        for (uint64_t block = 0; block < space.value().used.GetSize(); ++block)
            used += space->used.TestBit(block);
        return used;
    };
    // The superblock counts the free blocks, so the rest of the volume is what the bitmap must
    // show as used.
    const uint64_t used = image->GetBlockCount() - image.Bytes().U32(kSuperblock + 4);
    EXPECT_EQ(countUsed(image->CreateFreeSpaceInfo(nullptr, {})), used);

    cFailingIO disk(image.disk->Clone());
    // The first bitmap block follows the superblock. One bad sector of 512 bytes holds the bits of
    // 4096 blocks, which are all in use.
    disk.Fails().badBlocks = {(kSuperblock + kBlock) / kBlockSize}; // 4096 blocks of the journal
    sPartRecord record(disk, 0, image.record.GetBlockCount());
    cVReiser volume;
    ASSERT_TRUE(volume.Mount(record));
    EXPECT_FALSE(volume.CreateFreeSpaceInfo(nullptr, {}));
    // Without tolerance there is no answer at all. With it the unreadable bits count as free,
    // which lowers the sum by 4096, unless the caller asks to have them taken as used.
    EXPECT_EQ(countUsed(volume.CreateFreeSpaceInfo(nullptr, {.isTolerant = true})), used - 4096);
    EXPECT_EQ(countUsed(volume.CreateFreeSpaceInfo(nullptr, {.isTolerant = true, .unreadableIsUsed = true})),
              used);
}

} // namespace
} // namespace tessaro
