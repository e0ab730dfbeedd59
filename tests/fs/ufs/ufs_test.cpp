/*
 * Runs UFS1 and UFS2 images of both byte orders, and a variant with its own type, through listing,
 * reading and free space, and then changes superblocks, folders and pointers. A test calls Open
 * first, because the helpers work on the image it leaves in the fixture. PlaceOf and RecordOf give
 * the byte places that Put overwrites. The last test needs no image and checks group offsets by
 * numbers alone.
 */
#include "fs/detection/detect_manager.h"
#include "fs/ufs/vufs.h"
#include "support/failing_io.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

namespace tessaro {
namespace {

class Ufs : public testing::Test {
protected:
    // Replaces the former image, so a place or reference taken from it must not be used after this
    // call.
    void Open(const std::string &name) { image.emplace(name); }
    cVUFS &Volume() { return dynamic_cast<cVUFS &>(**image); }
    cFSObject Find(std::u16string_view path) { return image->Find(path); }
    uint64_t PlaceOf(std::u16string_view path)
    {
        return static_cast<uint64_t>(Volume().OpenObject(Find(path))->MapToDevice(0));
    }
    void Put(uint64_t at, uint64_t value, size_t bytes) { image->Put(at, value, bytes); }
    void WipeSuperblock(uint64_t at) { image->Put(at, std::string(kUfsSuperblockSize, 0)); }
    void MoveSuperblock(uint64_t from, uint64_t to)
    {
        image->Put(to, image->Bytes().Sub(from, kUfsSuperblockSize).Text());
        WipeSuperblock(from);
    }

    std::optional<cImageVolume> image;
};

TEST_F(Ufs, ReadsEveryVariant)
{
    using enum eFsType;
    // Within this function the name Ufs means the file system type and not the fixture, because of
    // the using declaration above.
    const std::pair<const char *, eFsType> kImages[] = {{"ufs1", Ufs},
                                                        {"ufs2", Ufs},
                                                        {"ufs1-4k", Ufs},
                                                        {"ufs1-be", UfsBigEndian},
                                                        {"ufs2-be", UfsBigEndian},
                                                        {"ufs-snap", AdaptecUfs}};
    for (const auto &[name, type] : kImages) {
        Open(name);
        EXPECT_EQ(Volume().Clone()->GetTypeCode(), type) << name;
        EXPECT_TRUE(HoldsExactly(*Volume().Clone(), ListOfImage(name))) << name;
        EXPECT_EQ(Volume().GetSectorCount(), 8192u) << name;
        EXPECT_EQ(Volume().GetObjectPath(*Volume().GetObjectById(Find(u"deep/er").id)), u"/deep/er");
        // The bitmap is checked just where the fragments of a group fill whole bytes.
        if (Volume().GetGeometry().fragmentsPerGroup % 8 != 0)
            continue;

        const cBitMap used = Volume().CreateFreeSpaceInfo(nullptr, {}).value().used;
        const uint64_t data = PlaceOf(u"sizes/1");
        EXPECT_TRUE(used.TestBit(data / Volume().GetBlockSize())) << name;
        EXPECT_FALSE(used.TestBit(Volume().GetBlockCount() - 100)) << name;
    }
}

TEST_F(Ufs, LooksForTheSuperblockWhereEachVersionHasIt)
{
    for (const bool isUfs2 : {false, true}) {
        Open(isUfs2 ? "ufs2" : "ufs1");
        // The superblock travels from 8192 to 65536, to 262144 and to 0, and the old place is
        // wiped each time. At 65536 it counts for UFS2 and not for UFS1, while the other places
        // serve both.
        MoveSuperblock(8192, 65536);
        EXPECT_EQ(image->Mount() && Volume().GetTypeCode() == eFsType::Ufs, isUfs2);
        MoveSuperblock(65536, 262144);
        EXPECT_TRUE(image->Mount());
        MoveSuperblock(262144, 0);
        EXPECT_TRUE(image->Mount());
        // The superblock begins at byte 0 by now, so this changes a field of it to 768, which is
        // not a power of two.
        Put(52, 768, 4);
        EXPECT_FALSE(image->Mount());
    }
}

TEST_F(Ufs, TakesNameAndSizeFromOlderFields)
{
    Open("ufs1");
    // Makes the 64-bit size impossible, so that the 32-bit number at byte 40 is used. The label
    // likewise comes from byte 212 until there is a name at byte 680, which is preferred.
    Put(8192 + 1080, UINT64_MAX, 8);
    Put(8192 + 40, 1234, 4);
    image->Put(8192 + 212, "/usr");
    EXPECT_EQ(Volume().GetBlockCount(), 1234u);
    EXPECT_EQ(image->GetLabel(), u"/usr");
    image->Put(8192 + 680, "home");
    EXPECT_EQ(image->GetLabel(), u"home");
}

TEST_F(Ufs, KnowsAVolumeAgainByItsIdAndTimes)
{
    std::set<std::vector<uint8_t>> identities;
    for (const char *name : {"ufs1", "ufs2", "ufs1-4k", "ufs1-be", "ufs-snap"}) {
        Open(name);
        // The insertion fails if an earlier image had the same identity.
        EXPECT_TRUE(identities.insert(Volume().GetIdentity()).second) << name;
        Put(0, 1, 8); // the boot sector
        ASSERT_TRUE(image->Mount());
        EXPECT_TRUE(identities.contains(Volume().GetIdentity())) << name;
    }
}

TEST_F(Ufs, MountsFromAHintOfItsOwnKind)
{
    Open("ufs2-be");
    // Taken before the wipe, since the geometry cannot be had from an image that no longer mounts.
    const cVUFS::sHint hint = Volume().GetGeometry();
    WipeSuperblock(8192);
    // The hint describes a big-endian volume, so the little-endian class must turn it down.
    EXPECT_FALSE(cVUFS().MountFromHint(image->record, hint));
    cVUFSBs hinted;
    ASSERT_TRUE(hinted.MountFromHint(image->record, hint));
    EXPECT_TRUE(HoldsExactly(hinted, ListOfImage("ufs2-be")));
}

TEST_F(Ufs, LosesOnlyTheEntriesThatAreRemovedOrDamaged)
{
    Open("ufs1");
    const uint64_t folder = PlaceOf(u"many");
    const auto list = [&] {
        std::map<eFsObject, int> counts;
        const eListing listing =
            Volume().EnumerateFolder(Find(u"many"), [&](auto &entry) { return ++counts[entry.kind]; });
        return std::tuple(listing, counts[eFsObject::File], counts[eFsObject::Bad]);
    };
    // The third entry begins at byte 24, after two of 12 bytes. Newer entries have the type at
    // byte 6 and the name's length at byte 7; older ones have a 16-bit length at byte 6. A length
    // of 8 thus becomes the bytes 8 and 0.
    Put(folder + 24 + 6, image->Bytes().U8(folder + 24 + 7), 2); // the old format
    EXPECT_EQ(list(), std::tuple(eListing::Complete, 160, 0));
    // An inode number of zero marks an entry as removed, which costs one file and no more.
    Put(folder + 512, 0, 4);
    EXPECT_EQ(list(), std::tuple(eListing::Complete, 159, 0));
    // With a length of zero the next entry cannot be found. The loss must end with this block of
    // 512 bytes, which is taken to hold at most 12 files, so at least 148 remain.
    Put(folder + 512 + 4, 0, 2);
    const auto [listing, files, bad] = list();
    EXPECT_EQ(listing, eListing::Damaged);
    EXPECT_GE(files, 160 - 512 / 40);
}

TEST_F(Ufs, TakesALostSectorOfPointersForNoHole)
{
    for (const char *name : {"ufs1", "ufs2-be"}) {
        Open(name);
        const bool isBigEndian = Volume().GetTypeCode() == eFsType::UfsBigEndian;
        const sUfsInodeLayout &layout = Volume().GetGeometry().GetInodeLayout();
        const cOrderedView inode{image->Bytes().Sub(image->RecordOf(u"sizes/300000")), isBigEndian};
        // The first 12 pointers lead straight to data. The one after them leads to a block of
        // pointers, which is wiped here, so the file must end after 12 blocks instead of going on
        // with zeros.
        const uint64_t pointers = inode.Number(layout.pointers + 12 * layout.width, layout.width);
        image->Put(pointers * Volume().GetBlockSize(), std::string(512, 0));
        std::vector<uint8_t> data(300000);
        EXPECT_EQ(Volume().OpenObject(Find(u"sizes/300000"))->ReadAt(0, data),
                  12 * Volume().GetGeometry().blockSize);
    }
}

TEST_F(Ufs, ReadsAShortLinkThatHasABlock)
{
    Open("ufs1");
    // Sets the size to 5, short enough for a target kept in the inode itself. The link still has
    // its block, and the text must come from there.
    Put(image->RecordOf(u"link130") + 8, 5, 8);
    EXPECT_EQ(Find(u"link130").linkTarget, u"xxxxx");
}

TEST_F(Ufs, FillsTheFreeSpaceOfAnUnreadableGroupOnlyWhenAsked)
{
    Open("ufs1");
    cFailingIO failing(image->disk->Clone());
    const uint64_t header = Volume().GetGeometry().GetHeaderOffset(0);
    failing.Fails().badBlocks = {static_cast<int64_t>(header / kBlockSize)};
    sPartRecord whole(failing, 0, 8192);
    const auto bad = cVFSDetectManager().Detect(whole);
    EXPECT_FALSE(bad->CreateFreeSpaceInfo(nullptr, {}));
    // The second value allows unreadable groups and the third counts their blocks as used. Without
    // the third, block 8 stays free in the map.
    EXPECT_FALSE(bad->CreateFreeSpaceInfo(nullptr, {0, true, false})->used.TestBit(8));
    EXPECT_TRUE(bad->CreateFreeSpaceInfo(nullptr, {0, true, true})->used.TestBit(8));
}

TEST(UfsGeometry, StaggersTheGroupsOfUfs1AndReachesBeyondTwoTebibytes)
{
    sUfsGeometry geometry{.version = 1,
                          .fragmentSize = 4096,
                          .fragmentsPerGroup = 1 << 20,
                          .inodeTableFragment = 10,
                          .staggerOffset = 32,
                          .staggerMask = ~15u};
    // The lower four bits, which the mask leaves out, choose the shift: 1027 is 64 * 16 + 3, so
    // the table moves by 3 * 32 fragments. Groups of 4 GiB put number 1027 beyond 4 TiB, which
    // needs 64-bit arithmetic. Version 2 has no shift.
    EXPECT_EQ(geometry.GetInodeTableOffset(1027), ((uint64_t{1027} << 20) + 3 * 32 + 10) * 4096);
    geometry.version = 2;
    EXPECT_EQ(geometry.GetInodeTableOffset(1027), ((uint64_t{1027} << 20) + 10) * 4096);
}

} // namespace
} // namespace tessaro
