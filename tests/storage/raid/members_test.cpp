/*
 * Writes the metadata of several RAID formats into sparse disks in memory and compares what is
 * recognized on them with lines of text. A test fills a cMemberDisk field by field, and ItemsOf
 * first tries it with some bytes damaged, then builds the partition tree and turns its items into
 * lines, where Describe words the RAID part. Info and Child look into the tree that was built
 * last, so they need such a build before them. ItemsOf leaves the position set by At() alone, so a
 * test can change one more field of the same structure and list the items again.
 */
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "storage/parsers/raid/enmotus.h"
#include "storage/parsers/raid/intel_matrix.h"
#include "storage/raid/assembly.h"
#include "storage/raid/member_disk.h"
#include "support/damage_rounds.h"
#include "support/failing_io.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace tessaro {
namespace {

using cLines = std::vector<std::string>;

// Calls itself for an array whose members are arrays: the extension of the inner record is
// followed as long as it is itself a cPartSoftRAIDInfo, which gives "... member 1/2 of 'ten' level
// 2 ...". The level and layout are printed as the numbers of their enumerators, not as the numbers
// on the disk: Linux level 5 reads "level 6" here.
std::string Describe(const cPartSoftRAIDInfo &info)
{
    const auto *above = dynamic_cast<const cPartSoftRAIDInfo *>(info.arrayExtension.get());
    return FormatText("'%s' level %d layout %d stripe %u member %u/%u%s", WideToHostText(info.arrayName),
                      int(info.level), int(info.layout), info.stripeBytes, info.memberIndex, info.memberCount,
                      above ? " of " + Describe(*above) : "");
}

// The fixture is also the file system detector that the storage manager in Damage asks for, so it
// can pass itself along.
class Members : public testing::Test, public cFileSystemDetector {
protected:
    // Nothing is ever detected, so the damage rounds assemble arrays without a file system on
    // them.
    bool DetectAndAttach(sPartRecord &) override { return false; }

    // A line for each item below the root. The disk has to survive damage to what the test wrote, too.
    cLines ItemsOf(cMemberDisk &disk)
    {
        // Damage puts back the bytes it changes, so the list is made from the disk as the test
        // wrote it.
        Damage(disk);
        return ListItems(disk);
    }
    // Takes the disk as const and therefore skips the damage rounds, which write to it. The bad
    // blocks are set on a wrapper around a clone, so one disk serves for several sets of them.
    cLines ItemsBesideBadBlocks(const cMemberDisk &disk, const std::set<int64_t> &badBlocks)
    {
        cFailingIO failing(disk.Clone());
        failing.Fails().badBlocks = badBlocks;
        return ListItems(failing);
    }
    // Fills the fixture's tree, which Child and Info read afterwards. The order of the lines is
    // that of ForEachItem, and tests rely on it when they look at front() or back().
    cLines ListItems(cBaseIO &disk)
    {
        cPartTreeBuilder(tree).BuildPartitionTree(disk);
        cLines lines;
        tree.ForEachItem([&](const cPartTreeItem &item) {
            const auto *info = item.record.Find<cPartSoftRAIDInfo>();
            // The root is the disk itself and has no parent. It is left out, so a disk on which
            // nothing is found gives an empty list.
            if (item.GetParent())
                lines.push_back(FormatText("%llu+%llu%s", item.record.GetFirstBlock(),
                                           item.record.GetBlockCount(), info ? ' ' + Describe(*info) : ""));
        });
        return lines;
    }
    // Counts the direct children of the root. An item inside a partition, such as an Apple member,
    // has to be reached through that partition's own children.
    const sPartRecord &Child(size_t index = 0) { return tree.GetItems()[0]->GetChildren().at(index)->record; }
    // Dereferences what Find returns, so the child must be a RAID member. Tests compare the lines
    // first to know that it is.
    const cPartSoftRAIDInfo &Info(size_t index = 0) { return *Child(index).Find<cPartSoftRAIDInfo>(); }

    cPartTree tree;

private:
    // Changes one to three written bytes per round, assembles arrays from a clone and restores the
    // bytes. The outcome isn't compared with anything: the point is that reading broken metadata
    // comes to an end without a crash. The disk must have at least one written byte, because the
    // offset is taken modulo their number.
    void Damage(cMemberDisk &disk)
    {
        for (int round = DamageRounds(50); round > 0; --round) {
            std::map<uint64_t, uint8_t> before;
            for (auto changes = 1 + random_() % 3; changes > 0; --changes) {
                // Picks among the bytes a test wrote, since a change in the zeros of a sparse disk
                // would rarely meet a field. An offset that was written twice is in the list twice
                // and is picked more often.
                const uint64_t at = disk.written[random_() % disk.written.size()];
                // When a round picks the same offset twice, emplace keeps the first entry, which
                // is the original byte. Overwriting it would put a damaged byte back.
                before.emplace(at, disk.Span()[at]);
                // Half of the changes take a random byte, the others 0 or 255, the extremes at
                // which counts, sizes and shifts tend to break.
                disk.Span()[at] = static_cast<uint8_t>(random_() % 2 == 0 ? random_() : random_() % 2 * 255);
            }
            cQRNLStorageManager storages(*this);
            storages.AddStorage(disk.Clone());
            // Incomplete arrays are allowed, because this one disk is the only storage and most
            // sets here have more members.
            AssembleVirtualRaids(storages, {.allowIncomplete = true});
            for (const auto &[at, byte] : before)
                disk.Span()[at] = byte;
        }
    }

    // The fixed seed makes a failing round come back in the next run. Each test has a fixture of
    // its own and so starts from the same sequence.
    std::mt19937 random_{1};
};

// Writes a partition table with one entry: its type at byte 450, its first block at 454, its
// length at 458. The first block counts from the table's own block, so a table at 16 with first =
// 64 gives an item at 80. At() is left at the table, and the caller has to set it again before
// writing more metadata.
void WriteMbr(cMemberDisk &disk, uint64_t block, uint64_t first, uint64_t count)
{
    // An MBR is little-endian whatever the RAID metadata is, so the disk's byte order is put aside
    // while the table is written.
    const bool wasBigEndian = std::exchange(disk.isBigEndian, false);
    disk.At(block).U8(450, 0x83).U32(454, first).U32(458, count).U16(510, 0xAA55);
    disk.isBigEndian = wasBigEndian;
}

TEST_F(Members, OfLinuxTakeTheirPlaceFromTheTableOfRoles)
{
    for (const bool isBigEndian : {false, true}) {
        cMemberDisk disk;
        disk.isBigEndian = isBigEndian;
        // The device has number 200 at byte 160, and the table of roles begins at byte 256 with
        // two bytes for each device, so its role is at 256 + 2 * 200 = 656. The 805 blocks of data
        // are cut to whole chunks of 8, which leaves 800.
        disk.Md("md", 5, 3, 0, 805).U32(160, 200).U16(656, 2);
        EXPECT_EQ(ItemsOf(disk), cLines{"16+800 'md' level 6 layout 0 stripe 4096 member 2/3"});
        // A member that isn't complete must not get a place in the array, so its index is expected
        // at or above the count: here 200, the device's number. Below, a role of 0xFFFF with
        // number 0 gives 3, the count itself.
        disk.U32(8, 2).U64(152, 400); // half rebuilt
        EXPECT_EQ(ItemsOf(disk), cLines{"16+800 'md' level 6 layout 0 stripe 4096 member 200/3"});
        disk.U32(8, 0).U32(160, 0).U16(256, 0xFFFF);
        EXPECT_EQ(ItemsOf(disk), cLines{"16+800 'md' level 6 layout 0 stripe 4096 member 3/3"});
        // Byte 144 holds the block at which the superblock says it lies. It lies at 8, so with 0
        // there it is refused.
        disk.U64(144, 0); // it belongs to something that begins elsewhere
        EXPECT_EQ(ItemsOf(disk), cLines{});
    }
}

TEST_F(Members, OfALinuxMirrorShowTheirPartitions)
{
    cMemberDisk disk;
    // The data begins at block 16 and a mirror's member holds the same blocks as the array, so the
    // table written there is the array's and its partition shows at 16 + 64 = 80.
    WriteMbr(disk.Md("md", 1, 2, 1, 800), 16, 64, 100);
    EXPECT_EQ(ItemsOf(disk), (cLines{"16+800 'md' level 3 layout 0 stripe 4096 member 1/2", "80+100"}));
}

TEST_F(Members, OfOldLinuxAreTheDiskOrItsLastPartitionButNotBoth)
{
    for (const bool isBigEndian : {false, true}) {
        cMemberDisk disk;
        disk.isBigEndian = isBigEndian;
        // The old superblock lies in the last whole 64 KiB: 8192 - 128 = 8064. Its size is in KiB,
        // so 3000 means 6000 blocks, of which 46 chunks of 128 blocks, or 5888, are used.
        disk.At(8064).U32(0, 0xA92B4EFC).U32(8, 90).U32(28, 6).U32(32, 3000).U32(36, 5).U32(40, 4);
        disk.U64(156, 77).U32(256, 1).U32(260, 65536).U32(3968, 3);
        // This partition would end at 22048, far behind the disk's 8192 blocks, so the table can't
        // be the disk's own and the whole disk is the member.
        WriteMbr(disk, 0, 2048, 20000);
        EXPECT_EQ(ItemsOf(disk), cLines{"0+5888 '' level 7 layout 3 stripe 65536 member 3/4"});
        EXPECT_EQ(Info().eventCount, 77u);
        // Now the partition ends with the disk. Its last 64 KiB begin at 2048 + 6144 - 128 = 8064,
        // the same block as those of the disk, so one superblock fits both and must be given to
        // the partition alone. 2000 KiB are 4000 blocks, cut to 31 * 128 = 3968.
        WriteMbr(disk, 0, 2048, 6144);
        disk.At(8064).U32(32, 2000);
        EXPECT_EQ(ItemsOf(disk),
                  (cLines{"2048+6144", "2048+3968 '' level 7 layout 3 stripe 65536 member 3/4"}));
        disk.U32(28, 10);
        EXPECT_EQ(ItemsOf(disk).back(), "2048+3968 '' level 0 layout 0 stripe 65536 member 3/4");
    }
}

TEST_F(Members, OfLinuxAreFoundBesideBadBlocks)
{
    const std::string newer = "16+800 'md' level 6 layout 0 stripe 4096 member 1/3";
    const cMemberDisk atStart = cMemberDisk().Md("md", 5, 3, 1, 800);
    // The superblock is at block 8, so these sets spoil what lies before it, up to the block next
    // to it. Failed reads there must not end the search.
    for (const std::set<int64_t> &bad : {std::set<int64_t>{0}, {0, 1, 2}, {0, 1, 2, 3, 4, 5, 6, 7}})
        EXPECT_EQ(ItemsBesideBadBlocks(atStart, bad), cLines{newer});

    const std::string older = "0+8064 '' level 6 layout 2 stripe 65536 member 1/4";
    cMemberDisk atEnd;
    atEnd.At(8064).U32(0, 0xA92B4EFC).U32(28, 5).U32(32, 4032).U32(36, 4).U32(40, 4).U32(256, 3);
    atEnd.U32(260, 65536).U32(3968, 1);
    // Block 0 would hold a table and block 8 the newer superblock, while 8065 is inside the old
    // superblock itself, between the first fields and the disk's own entry at byte 3968, which is
    // in block 8071.
    for (const int64_t bad : {0, 8, 8065})
        EXPECT_EQ(ItemsBesideBadBlocks(atEnd, {bad}), cLines{older}) << bad;

    // The superblock at the end of the disk is that of its partition.
    atEnd.At(8064).U32(32, 3008);
    // 3008 KiB are 6016 blocks, and 2048 + 6016 = 8064, so the member fills the partition right up
    // to the superblock. The bad blocks below are the partition's blocks 0 and 8.
    WriteMbr(atEnd, 0, 2048, 6144);
    for (const int64_t bad : {2048, 2056})
        EXPECT_EQ(ItemsBesideBadBlocks(atEnd, {bad}).back(),
                  "2048+6016 '' level 6 layout 2 stripe 65536 member 1/4")
            << bad;
    EXPECT_EQ(ItemsBesideBadBlocks(atEnd, {0}), cLines{}) << "nothing tells where the partition begins";
}

TEST_F(Members, EndWhereTheirArrayDoes)
{
    // Byte 80 is the size that the array uses of each member. It is 2048 and the member has room
    // for 4000, so the item has to end after 2048 blocks.
    cMemberDisk disk = cMemberDisk().Md("md", 1, 2, 0, 4000).U64(80, 2048);
    WriteMbr(disk, 16, 64, 100);
    EXPECT_EQ(ItemsOf(disk).front(), "16+2048 'md' level 3 layout 0 stripe 4096 member 0/2");
}

// The superblock uses 64000 KiB, or 128000 blocks, of a disk that is twice as large. Such a gap
// looks like a leftover superblock, so it takes contents that are too large for this disk to prove
// the array.
TEST_F(Members, OfOldLinuxMayBeLargerThanTheOthers)
{
    const auto member = [] {
        cMemberDisk disk(262144);
        disk.At(262016).U32(0, 0xA92B4EFC).U32(28, 5).U32(32, 64000).U32(36, 4).U32(40, 4);
        disk.U32(260, 65536).U32(3984, 6);
        return disk;
    };
    cMemberDisk blank = member(), ntfs = member(), fat = member(), table = member();
    // Four members with one of parity hold 3 * 128000 = 384000 blocks. The two volumes have that
    // size and the table's partition ends at 383063. All three pass the disk's 262144 blocks but
    // fit the array.
    ntfs.At(0).Text(3, "NTFS    ").U16(11, 512).U64(40, 383999);
    fat.At(0).Text(54, "FAT16   ").U16(11, 512).U32(32, 384000).U16(510, 0xAA55);
    table.At(0).U8(450, 7).U32(454, 63).U32(458, 383000).U16(510, 0xAA55);
    EXPECT_EQ(ItemsOf(blank), cLines{});
    for (cMemberDisk *disk : {&ntfs, &fat, &table})
        EXPECT_EQ(ItemsOf(*disk), cLines{"0+128000 '' level 6 layout 1 stripe 65536 member 0/4"});
}

TEST_F(Members, OfOldLinuxMayBeLargerThanTheWholeArray)
{
    // NTFS and GPT end with a copy of their first block.
    const auto isMember = [&](uint64_t madeFor, int contents, uint32_t usedKiB = 16000,
                              bool hasCopy = false) {
        cMemberDisk disk(262144);
        if (hasCopy)
            disk.At(madeFor - 1).Text(3, "NTFS    ").U64(24, madeFor - 1);
        disk.At(262016).U32(0, 0xA92B4EFC).U32(28, 5).U32(32, usedKiB).U32(36, 4).U32(40, 4);
        disk.U32(260, 65536).U32(3984, 6);
        if (contents == 0)
            disk.At(0).Text(3, "NTFS    ").U16(11, 512).U64(40, madeFor - 1);
        if (contents == 1)
            disk.At(0).U8(450, 7).U32(454, 63).U32(458, madeFor - 63).U16(510, 0xAA55);
        if (contents == 2)
            disk.At(1).Text(0, "EFI PART").U64(32, madeFor - 1);
        if (contents == 3)
            disk.At(1).Text(0, "LABELONE").U32(20, 32).U64(64, madeFor * 512);
        if (contents == 4)
            disk.At(64).Text(0, "JFS1");
        const cLines items = ItemsOf(disk);
        // The member has to be the single item: a partition listed beside it would mean that the
        // table was taken for the disk's own.
        return items.size() == 1 && items[0].ends_with("level 6 layout 1 stripe 65536 member 0/4");
    };
    for (int contents = 0; contents < 4; ++contents) {
        EXPECT_TRUE(isMember(96000, contents)) << contents;
        // These sizes are larger than the array of 96000 blocks and their last block holds the
        // copy, so the contents belong to the disk and the superblock is a leftover.
        for (const uint64_t ofThisDisk : {120000u, 160000u, 260096u, 262144u})
            EXPECT_FALSE(isMember(ofThisDisk, contents, 16000, true)) << contents << ' ' << ofThisDisk;
        // 43648 KiB are 87296 blocks, and three times that is 261888, exactly the size the
        // contents are made for, although this nearly fills the disk as well.
        EXPECT_TRUE(isMember(261888, contents, 43648)) << contents << ": as large as this disk";
    }
    // No size is written for these contents, and the superblock is still believed.
    EXPECT_TRUE(isMember(96000, 4));
    // The same size of 260096 was refused above, where a copy lay in block 260095. Without the
    // copy, the answer must be the opposite.
    for (const int contents : {0, 2})
        EXPECT_TRUE(isMember(260096, contents))
            << "a volume of the array, which ends near this disk's end by chance";
}

TEST_F(Members, OfOldLinuxDoNotHideTheVolumeBeforeADeletedPartition)
{
    cMemberDisk disk(262144);
    disk.At(262016).U32(0, 0xA92B4EFC).U32(28, 5).U32(32, 64000).U32(36, 4).U32(40, 4);
    disk.U32(260, 65536).U32(3984, 6);
    // The partition ends at 134016 and leaves the rest of the disk, with the superblock at 262016,
    // outside any partition. The Btrfs magic 128 blocks into it shows that the partition is in
    // use, so it must be listed first.
    WriteMbr(disk, 0, 2048, 131968);
    disk.At(2048 + 128).Text(64, "_BHRfS_M");
    EXPECT_EQ(ItemsOf(disk).front(), "2048+131968");
}

TEST_F(Members, OfIntelFindTheVolumeBehindOneThatIsRebuilt)
{
    cMemberDisk disk(8192, u"S2");
    // The metadata has 900 bytes and the anchor block takes 512 of them, so what follows goes into
    // the block before it. Disk entries of 48 bytes begin at 216, which puts the first of the two
    // volumes at 216 + 4 * 48 = 408.
    disk.At(8190).Text(0, "Intel Raid ISM Cfg Sig.").U32(36, 900).U8(56, 4).U8(57, 2);
    disk.Text(216, "S0").Text(264, "S1").Text(312, "S2:0").Text(360, "S3");
    // These two bytes mark the volume as being rebuilt. It then has two maps, and whoever looks
    // for the next volume has to step over both.
    disk.Text(408, "ten").U8(408 + 88, 1).U8(408 + 89, 1);
    // Writes a map at an offset counted from the start of the metadata. The four entries from byte
    // 48 on give the disk for each place: 3, 1, 0, 2. This disk is number 2, so it has place 3.
    // The bit at 1 << 24 marks place 1 as failed.
    const auto writeMap = [&](uint64_t at, uint64_t first, uint64_t level) { // in the block before the anchor
        disk.At(8189, at - 512).U32(0, first).U32(4, 1000).U16(12, 128).U8(15, level).U8(16, 4).U8(17, 2);
        disk.U32(48, 3).U32(52, 1 << 24 | 1).U32(56, 0).U32(60, 2);
    };
    writeMap(520, 0, 1);
    // A map of four disks has 48 + 4 * 4 = 64 bytes, so the second one is at 520 + 64 = 584, the
    // next volume at 648 and its map 112 bytes further, at 760.
    writeMap(584, 0, 1);
    disk.At(8189, 648 - 512).Text(0, "five");
    writeMap(760, 2000, 5);
    // Four disks at level 1 are a stripe set of mirrors: place 3 is member 3 % 2 = 1 of mirror 3 /
    // 2 = 1.
    const auto ten = [](int mirror, int member) {
        return FormatText("0+1000 'ten[%d]' level 3 layout 0 stripe 65536 member %d/2 of 'ten' level 2 "
                          "layout 0 stripe 65536 member %d/2",
                          mirror, member, mirror);
    };
    EXPECT_EQ(ItemsOf(disk),
              (cLines{ten(1, 1), "2000+1000 'five' level 6 layout 1 stripe 65536 member 3/4"}));
    EXPECT_NE(Info(0).arrayId, Info(1).arrayId);
    EXPECT_EQ(Info(1).failedPlaces, std::vector{1u});

    // At() still points to the map of "five". Byte 63 is the top byte of its last entry, so this
    // sets the failed bit for place 3, the disk's own, and its index becomes the count, 4.
    disk.U8(63, 1); // this disk is the one that is rebuilt
    EXPECT_EQ(ItemsOf(disk).back(), "2000+1000 'five' level 6 layout 1 stripe 65536 member 4/4");
    // ten(2, 2) is one past the last mirror and one past the last member: the disk is expected to
    // have no place in that volume any more.
    disk.SetPath(u"S2"); // no serial of its own
    EXPECT_EQ(ItemsOf(disk),
              (cLines{ten(2, 2), "2000+1000 'five' level 6 layout 1 stripe 65536 member 4/4"}));
}

TEST_F(Members, OfAnIntelMirrorShowTheirPartitions)
{
    cMemberDisk disk(8192, u"S0");
    disk.At(8190).Text(0, "Intel Raid ISM Cfg Sig.").U32(36, 540).U8(56, 2).U8(57, 1);
    disk.Text(216, "S0").Text(264, "S1").Text(312, "one");
    // The map begins 112 bytes into the volume, which itself follows two disk entries at 216 + 2 *
    // 48 = 312. The first entry of its order is left at zero, which is this disk.
    disk.At(8190, 312 + 112).U32(0, 1000).U32(4, 4000).U16(12, 128).U8(15, 1).U8(16, 2).U8(17, 2).U32(52, 1);
    WriteMbr(disk, 1000, 64, 100);
    EXPECT_EQ(ItemsOf(disk),
              (cLines{"1000+4000 'one' level 3 layout 0 stripe 65536 member 0/2", "1064+100"}));
    // WriteMbr has moved the position, so it is set again. While the layout changes, the level is
    // expected as unknown, and the length comes from the volume's 3000 blocks and no longer from
    // the map's 4000.
    disk.At(8190, 312).U64(16, 3000).U8(88, 1).U8(89, 3); // on its way to another layout
    EXPECT_EQ(ItemsOf(disk).front(), "1000+3000 'one' level 0 layout 0 stripe 65536 member 0/2");
}

// When the data begins at block 0, the table there may be the array's or the disk's. The cases
// list the partition only where its first block, its end and the volume in it fit this disk.
TEST_F(Members, ThatBeginWithTheDiskDoNotPassTheTableOfTheArrayOffAsTheirs)
{
    constexpr int kLinear = -1;
    const struct {
        int level;
        uint64_t first, count;
        bool hasVolume, isListed;
    } cases[] = {
        {0, 63, 4000, true, false}, // the volume's first blocks, and then every other stripe
        {0, 2048, 4000, false, false},     {0, 2048, 14000, true, false},
        {0, 2048, 4000, true, true}, // partitioned anew
        {1, 63, 4000, true, true},         {kLinear, 63, 4000, true, true},
        {kLinear, 63, 14000, true, false},
    };
    for (const auto &[level, first, count, hasVolume, isListed] : cases) {
        cMemberDisk disk;
        // The superblock moves to 8168 + 8 = 8176, near the end of the disk, and says so at byte
        // 144. The data then begins at block 0, in chunks of 128 blocks.
        disk.Md("md", level, 2, 0, 8064, 8168).U32(88, 128).U64(128, 0).U64(144, 8176);
        WriteMbr(disk, 0, first, count);
        if (hasVolume)
            disk.At(first).Text(3, "NTFS    ").U16(11, 512).U64(40, 3999);
        EXPECT_EQ(ItemsOf(disk).size(), isListed ? 2u : 1u) << level << ' ' << first << '+' << count;
    }
}

// Both members begin with the array's first block, so a volume at block 0 might be either's. Its
// length decides: 8000 blocks with the copy at block 8000 fit the disk, 15000 don't.
TEST_F(Members, OfFormerArraysDoNotHideTheVolumeOfTheirDisk)
{
    cMemberDisk span = cMemberDisk().Md("md", -1, 2, 0, 8064, 8168).U64(128, 0).U64(144, 8176);
    cMemberDisk raid10(8192, u"S1");
    raid10.At(8190).Text(0, "Intel Raid ISM Cfg Sig.").U32(36, 584).U8(56, 4).U8(57, 1);
    raid10.Text(216, "S0").Text(264, "S1").Text(312, "S2").Text(360, "S3");
    raid10.At(8189, 520 - 512).U32(4, 8000).U16(12, 128).U8(15, 1).U8(16, 4).U8(17, 2);
    raid10.U32(52, 1).U32(56, 2).U32(60, 3);
    for (cMemberDisk *disk : {&span, &raid10}) {
        disk->At(0).Text(3, "NTFS    ").U16(11, 512).U64(40, 8000).At(8000).Text(3, "NTFS    ");
        EXPECT_EQ(ItemsOf(*disk).front(), "0+8192");
        disk->At(0).U64(40, 15000); // it is that of the array
        EXPECT_EQ(ItemsOf(*disk).size(), 1u);
    }
}

TEST_F(Members, OfIntelAreKnownByTheEndOfALongSerialNumber)
{
    // The serial field has 16 bytes. Spaces are dropped first and then the last 16 characters
    // count: "AB 0123456789 ABCDEF" becomes 18 characters, whose end is the second disk's entry.
    const std::pair<const char16_t *, uint32_t> cases[] = {
        {u"ABC", 0}, {u" A BC ", 0}, {u"AB0123456789ABCDEF", 1}, {u"AB 0123456789 ABCDEF", 1}};
    for (const auto &[serial, member] : cases) {
        cMemberDisk disk(8192, serial);
        disk.At(8190).Text(0, "Intel Raid ISM Cfg Sig.").U32(36, 540).U8(56, 2).U8(57, 1);
        disk.Text(216, "ABC").Text(264, "0123456789ABCDEF");
        disk.At(8190, 312 + 112).U32(0, 1000).U32(4, 4000).U16(12, 128).U8(16, 2).U8(17, 1).U32(52, 1);
        ASSERT_EQ(ItemsOf(disk).size(), 1u);
        EXPECT_EQ(Info().memberIndex, member);
    }
}

// Where the feature bit is set, the order at byte 76 decides, otherwise the time at which the
// array was made. Both cases with the bit have a time that would give the opposite answer, so they
// fail if the time is asked first.
TEST_F(Members, OfALinuxStripeSetKnowHowItGoesOnOverLongerOnes)
{
    constexpr uint32_t kKnown = 4096;
    constexpr uint64_t kIn2013 = 1380000000, kIn2015 = 1440000000;
    const std::tuple<uint32_t, uint32_t, uint64_t, eLongerMembers> cases[] = {
        {kKnown, 1, kIn2015, eLongerMembers::InTurnFromZero},
        {kKnown, 2, kIn2013, eLongerMembers::InTurn},
        {0, 0, kIn2013, eLongerMembers::InTurnFromZero},
        {0, 0, kIn2015, eLongerMembers::InTurn},
    };
    for (const auto &[features, order, madeAt, expected] : cases) {
        cMemberDisk disk;
        disk.Md("md", 0, 2, 0, 800).U32(8, features).U32(76, order).U64(64, madeAt);
        // Called for the tree it leaves behind, which Info reads.
        ItemsOf(disk);
        EXPECT_EQ(Info().longerMembers, expected) << features << ' ' << order;
    }
}

TEST_F(Members, OfIntelCountInTheSectorsOfTheDisk)
{
    cMemberDisk disk;
    // With sectors of 4096 bytes the disk has 1024 of them, and the last but one begins at block
    // 1022 * 8 = 8176. The map's start of 10, length of 100 and strip of 1 are in sectors too,
    // which gives block 80, 800 blocks and 4096 bytes.
    disk.At(8176).Text(0, "Intel Raid ISM Cfg Sig.").U32(36, 428).U8(56, 1).U8(57, 1);
    disk.At(8176, 264).U32(112, 10).U32(116, 100).U16(124, 1).U8(128, 1);
    cFailingIO large(disk.Clone());
    large.Fails().blocksPerSector = 8;
    large.SetPath(u"disk");
    // Builds the tree directly, because ItemsOf takes a cMemberDisk and this disk is wrapped to
    // change its sector size.
    cPartTreeBuilder(tree).BuildPartitionTree(large);
    EXPECT_EQ(Describe(Info()), "'' level 1 layout 0 stripe 4096 member 0/1");
    EXPECT_EQ(Child().GetFirstBlock(), 80u);
    EXPECT_EQ(Child().GetBlockCount(), 800u);
}

// The second of three members, from block 0 on, of the ninth virtual disk; the first header is lost.
cMemberDisk MakeDdfDisk(std::string_view revision, uint64_t level, uint64_t qualifier)
{
    cMemberDisk disk;
    // Gives the disk a table that is usually to be hidden by the member, so the tests can tell
    // when it is shown. It has to come before the metadata, as it moves the position.
    WriteMbr(disk, 0, 64, 100);
    disk.isBigEndian = true;
    // The anchor in the last block names headers at 7000 and 8000, and nothing is written at 7000.
    // The offsets of the sections count from the header, so 2 means block 8002, 4 means 8004, and
    // 8017 lies in the section of 14 blocks that begins at 8010.
    for (const uint64_t block : {8191, 8000}) {
        disk.At(block)
            .U32(0, 0xDE11DE11)
            .Text(8, "the header's")
            .Text(32, revision)
            .U64(96, 7000)
            .U64(104, 8000);
        disk.U16(136, 4).U32(192, 1).U32(208, 2).U32(212, 2).U32(216, 10).U32(220, 14).U32(224, 4);
        disk.U32(248, 30).U32(252, 4);
    }
    // Entries of 64 bytes follow a head of 64, so the ninth is at 64 + 8 * 64 = 576 and its name
    // 48 bytes further. The text at 576 is repeated in the record at 8017, which ties the two
    // together.
    disk.At(8002).U32(0, 0xDDDDDDDD).U16(8, 9).Text(576, "virtual disk").Text(624, "abcdefghijklmnop");
    disk.At(8004).U32(0, 0x33333333).U32(32, 77);
    disk.At(8017)
        .U32(0, 0xEEEEEEEE)
        .Text(8, "virtual disk")
        .U16(64, 3)
        .U8(66, 7)
        .U8(67, level)
        .U8(68, qualifier);
    // The disk's number, 77, is the second of the three listed, hence member 1. The position stays
    // at the record, so callers can go on changing its fields.
    return disk.U64(72, 6000).U32(512, 76).U32(516, 77).U32(520, 78);
}

TEST_F(Members, OfDdfTellTheirLevel)
{
    const std::tuple<uint8_t, uint8_t, const char *> cases[] = {
        {0, 0, "2 layout 3"},  {1, 0, "8 layout 3"},  {5, 2, "6 layout 1"}, {5, 3, "6 layout 0"},
        {22, 0, "7 layout 6"}, {17, 1, "9 layout 3"}, {4, 0, "0 layout 3"},
    };
    for (const auto &[level, qualifier, told] : cases) {
        cMemberDisk disk = MakeDdfDisk("01.02.00", level, qualifier);
        EXPECT_EQ(ItemsOf(disk),
                  cLines{FormatText("0+6000 'abcdefghijklmnop' level %s stripe 65536 member 1/3", told)});
    }
}

TEST_F(Members, OfDdfThatLinuxWroteAreReadInItsWay)
{
    for (const auto &[level, told] : {std::pair(1, "3"), {17, "8"}}) {
        cMemberDisk disk = MakeDdfDisk("01.02.00", uint64_t(level), 0);
        // The new text in the record no longer equals that of the virtual disk's entry, so the
        // name is lost. Levels 1 and 17 must now read as 3 and 8, where the test above expects 8
        // and 9.
        EXPECT_EQ(ItemsOf(disk.Text(8, "Linux-MD")).front(),
                  FormatText("0+6000 '' level %s layout 3 stripe 65536 member 1/3", told));
    }
}

TEST_F(Members, OfDdfLeaveTheDiskItsTableWhenItHoldsAllData)
{
    cMemberDisk disk = MakeDdfDisk("00.00.10", 1, 0);
    // A mirror of two holds the data in full, so the disk's partition is shown beside the member.
    // This revision also has its name stored backwards.
    disk.U16(64, 2);
    EXPECT_EQ(ItemsOf(disk),
              (cLines{"0+6000 'ponmlkjihgfedcba' level 3 layout 3 stripe 65536 member 1/2", "64+100"}));
    // A set of one disk at level 0 is nothing but the disk, so no member is listed and just the
    // partition remains.
    disk.U16(64, 1).U8(67, 0).U32(512, 77).U64(72, 7900);
    EXPECT_EQ(ItemsOf(disk), cLines{"64+100"});
}

TEST_F(Members, OfDdfKnowWhichDisksAreOutOfSync)
{
    cMemberDisk disk = MakeDdfDisk("01.02.00", 5, 3);
    // Adds the section of physical disks at 8000 + 5. Its entries of 64 bytes hold a disk's number
    // at 24 and its state at 30. Disk 78, the third of the record, is marked as failed and gives
    // place 2, while disk 76 has no entry and isn't counted as failed.
    disk.At(8000).U32(200, 5).U32(204, 1).At(8005).U32(0, 0x22222222);
    disk.U32(64 + 24, 77).U16(64 + 30, 1).U32(128 + 24, 78).U16(128 + 30, 2);
    EXPECT_TRUE(ItemsOf(disk).front().ends_with("member 1/3"));
    EXPECT_EQ(Info().failedPlaces, std::vector{2u});
    // This is the disk's own entry, so its index becomes the count, 3, and it isn't used at place
    // 1.
    disk.U16(64 + 30, 1 | 4); // being rebuilt
    EXPECT_TRUE(ItemsOf(disk).front().ends_with("member 3/3"));
}

TEST_F(Members, OfDdfMayBelongToAnArrayOfArrays)
{
    cMemberDisk disk = MakeDdfDisk("01.00.00", 5, 3);
    // The table of starts follows four numbers of 4 bytes, at 512 + 16 = 528. This disk is the
    // second, so its start is at 536. The outer stripe is two data stripes of 65536 bytes, as one
    // of the three members holds parity.
    disk.U8(69, 2).U8(70, 1).U64(536, 500);
    EXPECT_EQ(ItemsOf(disk).front(),
              "500+6000 'abcdefghijklmnop[1]' level 6 layout 4 stripe 65536 member 2/3 of "
              "'abcdefghijklmnop' level 2 layout 0 stripe 131072 member 1/2");
    // With this revision and layout the places are turned by one: the second disk is member 2, and
    // the third, which is missing here, is place 0. Without parity, as below, the second disk is
    // member 1 again.
    ItemsOf(disk.U32(520, UINT32_MAX)); // the third member is missing
    EXPECT_EQ(Info().failedPlaces, std::vector{0u});
    disk.U32(520, 78).U8(67, 0).U8(71, 1); // stripe sets in a mirror
    EXPECT_EQ(ItemsOf(disk).front(),
              "500+6000 'abcdefghijklmnop[1]' level 2 layout 0 stripe 65536 member 1/3 of "
              "'abcdefghijklmnop' level 3 layout 0 stripe 512 member 1/2");
}

TEST_F(Members, MayBeOnlyWhatTheDiskWasBeforeItWasFormatted)
{
    // Writes a volume and the copy of its first block 4000 blocks later, with the same number at
    // byte 72 in both. The byte order is set back first, since a DDF disk arrives here as
    // big-endian and NTFS is little-endian.
    const auto format = [](cMemberDisk &disk, uint64_t first) {
        disk.isBigEndian = false;
        disk.At(first).Text(3, "NTFS    ").U16(11, 512).U64(40, 4000).U64(72, 12345);
        return disk.At(first + 4000).Text(3, "NTFS    ").U64(72, 12345);
    };
    const auto linux = [](int level) {
        return cMemberDisk().Md("md", level, 3, 0, 8064, 8168).U32(88, 128).U64(128, 0).U64(144, 8176);
    };
    cMemberDisk stripe = linux(0), mirror = linux(1), ddf = MakeDdfDisk("01.02.00", 0, 0);
    EXPECT_EQ(ItemsOf(stripe).size(), 1u);
    // In a stripe set of three, block 4000 of the array is in chunk 31, which is on the second
    // member. Finding the copy at block 4000 of this disk shows that the volume was written to the
    // disk alone.
    format(stripe, 0);
    EXPECT_EQ(ItemsOf(stripe)[0], "0+8192") << "a volume, beside the member";
    EXPECT_TRUE(Info(1).isInDoubt);
    format(mirror, 0);
    EXPECT_EQ(ItemsOf(mirror).size(), 1u) << "a mirror has all of the volume";

    // The partition of 4001 blocks has its last one at 6048, which is where format puts the copy
    // for a volume at 2048. Before that the table has nothing to show for itself.
    WriteMbr(ddf, 0, 2048, 4001);
    EXPECT_EQ(ItemsOf(ddf).size(), 1u) << "the table of the array";
    format(ddf, 2048);
    EXPECT_EQ(ItemsOf(ddf).back(), "2048+4001");
    cMemberDisk whole = MakeDdfDisk("01.02.00", 0, 0).U32(512, 77).U32(516, 76); // the first member
    format(whole, 0);
    EXPECT_EQ(ItemsOf(whole)[0], "0+8192");
    EXPECT_TRUE(Info(1).isInDoubt);
}

TEST_F(Members, MayStillHaveTheVolumeThatTheyHeldBefore)
{
    // An array that holds little leaves the start of all members but the first as it was.
    cMemberDisk linux = cMemberDisk().Md("md", 5, 3, 0, 8064, 8168).U32(88, 128).U64(128, 0).U64(144, 8176);
    linux.U16(256, 1);
    // Loops over copies, because ItemsOf and the writes below need a disk that can be changed.
    // Both are the second of three members.
    for (cMemberDisk disk : {linux, MakeDdfDisk("01.02.00", 5, 0)}) {
        disk.isBigEndian = false;
        disk.At(0).Text(3, "NTFS    ").U16(11, 512).U64(40, 4000).U64(72, 12345);
        disk.At(4000).Text(3, "NTFS    ").U64(72, 12345);
        const cLines items = ItemsOf(disk);
        ASSERT_EQ(items.size(), 2u);
        EXPECT_EQ(items[0], "0+8192");
        EXPECT_NE(items[1].find("member 1/3"), std::string::npos) << items[1];
    }
}

TEST_F(Members, DoNotHideTheVolumesOfANewerGpt)
{
    cMemberDisk disk = cMemberDisk().Md("md", 5, 3, 0, 8064, 8168).U32(88, 128).U64(128, 0).U64(144, 8176);
    disk.U16(256, 1);
    // The table covers the rest of the disk, and the next line turns its type into 0xEE, the mark
    // of a disk with a GPT.
    WriteMbr(disk, 0, 1, 8191);
    disk.At(0).U8(450, 0xEE);
    disk.At(1).Text(0, "EFI PART").U64(24, 1).U64(32, 8191).U64(72, 2).U32(80, 1).U32(84, 128);
    // The last block is inclusive: 2048 to 6047 are 4000 blocks, the length that the exFAT volume
    // below states as well.
    disk.At(2).Text(0, "any type").U64(32, 2048).U64(40, 6047);
    EXPECT_EQ(ItemsOf(disk).size(), 1u) << "that of a former use, with nothing behind it";
    disk.At(2048).Text(3, "EXFAT   ").U8(108, 9).U64(72, 4000);
    const cLines items = ItemsOf(disk);
    EXPECT_EQ(items.size(), 3u);
    EXPECT_EQ(std::ranges::count(items, "2048+4000"), 1);
}

// The header of a set of three in the last 4 KiB, or in what the disk has of them.
cMemberDisk AppleMember(uint64_t blocks, std::string_view level, std::string_view numbers)
{
    cMemberDisk disk(blocks);
    WriteMbr(disk, 0, 64, blocks - 64);
    // The header starts 8 blocks before the partition's end, rounded up to whole 4 KiB. With 8192
    // blocks that is 8184. With 8195 it is 64 + 8136 - 8 = 8192, where the disk has just three
    // blocks left, so header and list together must stay below 1536 bytes.
    disk.At(64 + (blocks - 64 + 7) / 8 * 8 - 8).Text(0, "AppleRAIDHeader");
    disk.Text(16, "0A1B2C3D-1111-2222-3333-444455556666");
    // The list has three members, one of them given by reference, and one spare. The integer with
    // ID 2 is 0x80, to which a case can refer in place of a number of its own.
    disk.Text(
        152,
        FormatText("<dict ID=\"0\"><key>AppleRAID-Members</key><array ID=\"1\"><string ID=\"3\">a</string>"
                   "<string>b</string><string IDREF=\"9\"/></array><key>AppleRAID-Spares</key><array>"
                   "<string>d</string></array><key>AppleRAID-LevelName</key><string ID=\"4\">%s</string>"
                   "<key>Other</key><integer ID=\"21\">7</integer><key>More</key>"
                   "<integer ID=\"2\" size=\"64\">0x80</integer>%s"
                   "<key>AppleRAID-SetName</key><string ID=\"5\">B\xC3\xBCro</string></dict>",
                   std::string(level), std::string(numbers)));
    return disk;
}

// The count is passed as a whole element, so that a case can give a reference or a wrong type.
// Size and index are passed as the text inside theirs.
std::string AppleNumbers(const char *chunkCount, const char *chunkSize, const char *index)
{
    return FormatText(
        "<key>AppleRAID-ChunkCount</key>%s<key>AppleRAID-ChunkSize</key>\n\t<integer size=\"64\">%s"
        "</integer><key>AppleRAID-MemberIndex</key><integer size=\"32\" ID=\"8\">%s</integer>",
        chunkCount, chunkSize, index);
}

TEST_F(Members, OfAppleAreReadFromAPropertyList)
{
    const char *hundred = "<integer> 100</integer>";
    const struct {
        uint64_t blocks;
        const char *level;
        std::string numbers, member;
    } cases[] = {
        {8192, "Stripe", AppleNumbers(hundred, "32768", "1"),
         "64+6400 'Büro' level 2 layout 0 stripe 32768 member 1/3"},
        {8195, "Concat", AppleNumbers("<integer IDREF=\"2\"/>", "0X1000", "0x3"),
         "64+1024 'Büro' level 1 layout 0 stripe 4096 member 3/3"},
        {8192, "Mirror", AppleNumbers(hundred, "512", "0"),
         "64+100 'Büro' level 3 layout 0 stripe 512 member 0/3"},
        {8192, "Raid-5", AppleNumbers(hundred, "512", "0"), ""},
        {8192, "Stripe", AppleNumbers(hundred, "512", "4"), ""},
        {8192, "Stripe", AppleNumbers(hundred, "256", "0"), ""},
        {8192, "Stripe", AppleNumbers(hundred, "1536", "0"), ""},
        {8192, "Stripe", AppleNumbers("<integer>0</integer>", "512", "0"), ""},
        {8192, "Stripe", AppleNumbers("<string>100</string>", "512", "0"), ""},
        {8192, "Stripe", AppleNumbers("<integer IDREF=\"6\"/>", "512", "0"), ""},
    };
    for (const auto &[blocks, level, numbers, member] : cases) {
        cMemberDisk disk = AppleMember(blocks, level, numbers);
        const cLines items = ItemsOf(disk);
        EXPECT_EQ(items.size() > 1 ? items[1] : "", member) << numbers;
    }

    cMemberDisk mirror = AppleMember(8192, "Mirror", AppleNumbers(hundred, "32768", "2"));
    WriteMbr(mirror, 64, 100, 1000);
    EXPECT_EQ(ItemsOf(mirror),
              (cLines{"64+8128", "64+6400 'Büro' level 3 layout 0 stripe 32768 member 2/3", "164+1000"}));
    // The member is a child of the partition, one level deeper than Info looks.
    const auto *info =
        tree.GetItems()[0]->GetChildren()[0]->GetChildren()[0]->record.Find<cPartSoftRAIDInfo>();
    EXPECT_EQ(info->metadata, eRaidMetadata::AppleRaid);
    EXPECT_EQ(info->arrayId, "0A1B2C3D-1111-2222-3333-444455556666");
}

TEST_F(Members, OfIntelMayBeACache)
{
    const auto cache = [] {
        cMemberDisk disk(8192, u"disk"); // known by its path alone
        disk.At(8190)
            .Text(0, "Intel Raid ISM Cfg Sig. 1.0.00")
            .U32(36, 428)
            .U8(56, 1)
            .U8(57, 1)
            .Text(216, "SSD1");
        disk.At(8190, 264).Text(0, "Cache").U32(112, 2048).U32(116, 4096).U16(124, 256).U8(128, 1).U8(129, 1);
        // The cache's description begins with the first block of the volume. The signature fills
        // 32 bytes including its three blanks at the end, which is why the case that clears bytes
        // 28 to 31 finds no cache.
        disk.At(2048).Text(0, "Intel IMSM NV Cache Cfg. Sig.   ").U16(34, 100).U32(36, 842).U16(40, 1);
        // The name has 16 bytes, so the X behind them must not appear.
        disk.Text(108, "Sixteen letters.X")
            .At(2048, 842)
            .U32(0, 11)
            .U32(4, 22)
            .U32(24, 4095)
            .U32(88, 9)
            .U32(92, 8192);
        return disk;
    };
    // Expects the member in every case, so a description that is refused costs the cache
    // information but not the volume.
    const auto cacheOf = [&](cMemberDisk &disk) {
        EXPECT_EQ(ItemsOf(disk), cLines{"2048+4096 'Cache' level 1 layout 0 stripe 131072 member 0/1"});
        const auto *found = Child().Find<cIntelCacheExtension>();
        return !found ? ""
                      : FormatText("'%s' %u %u %u %u", WideToHostText(found->name), found->unitBytes,
                                   found->position, found->valueAt88, found->valueAt24);
    };
    const struct {
        uint64_t at;
        uint32_t value;
        const char *cache;
    } cases[] = {
        {842 + 8, 0, "'Sixteen letters.' 8192 11 9 4095"},
        {842 + 8, 5, "'Sixteen letters.' 8192 22 9 4095"},
        {40, 0, "'' 8192 11 9 4095"},
        {36, 843, ""},
        {28, 0, ""},
        {842, 0, ""},
        {842, 4096, ""},
        {842 + 24, 4096, ""},
        {842 + 24, 0, ""},
        {842 + 88, 0, ""},
        {842 + 92, 256, ""},
        {842 + 92, 1536, ""},
    };
    for (const auto &[at, value, expected] : cases) {
        cMemberDisk disk = cache();
        EXPECT_EQ(cacheOf(disk.At(2048).U32(at, value)), expected) << at;
    }
}

// Little-endian DDF with one record, which is the second of the section, for the second virtual disk. The
// disk is number 0x77, the third of four. At() is left at the record.
cMemberDisk LittleDdf(uint16_t vendor, uint16_t controller, uint16_t entries, uint8_t level,
                      uint8_t qualifier)
{
    cMemberDisk disk;
    for (const uint64_t block : {8191, 8000}) {
        disk.At(block).U32(0, 0xDE11DE11).Text(8, "GUIDvendor's").U16(20, vendor).Text(32, "02.00.00");
        disk.U64(96, 8000).U64(104, UINT64_MAX).U16(136, entries).U32(192, 1).U32(208, 2).U32(212, 1);
        disk.U32(216, 10).U32(220, 14).U32(224, 3).U32(248, 30).U32(252, 4);
    }
    disk.At(8001).U32(0, 0xAD111111).U16(36, controller);
    disk.At(8002).U32(0, 0xDDDDDDDD).U16(8, 2).Text(64, "other").Text(112, "Other");
    disk.Text(128, "abcdefghijklmnopqrstuvwx").Text(176, "Data");
    disk.At(8003).U32(0, 0x33333333).U32(32, 0x77);
    // The strip is 2 to the power of 3 blocks, or 4096 bytes. The disk's number, 0x77, is third in
    // the list at 512, hence member 2 of 4.
    disk.At(8017).U32(0, 0xEEEEEEEE).Text(8, "abcdefghijklmnopqrstuvwx").U16(64, 4).U8(66, 3).U8(67, level);
    disk.U8(68, qualifier)
        .U8(69, 1)
        .U64(72, 4000)
        .U8(492, '#')
        .U32(512, 1)
        .U32(516, 2)
        .U32(520, 0x77)
        .U32(524, 4);
    return disk;
}

TEST_F(Members, OfLittleEndianDdfTellTheirLevel)
{
    constexpr uint16_t kAdaptec = 0x9005;
    const struct {
        uint16_t vendor, controller;
        uint8_t level, qualifier;
        const char *is;
    } cases[] = {
        {1, 0, 0, 0, "2 layout 3"},         {1, 0, 1, 0, "3 layout 3"},
        {1, 0, 5, 0, "6 layout 3"},         {kAdaptec, 0, 5, 0, "6 layout 1"},
        {1, 0, 5, 2, "6 layout 1"},         {1, 0, 5, 3, "6 layout 0"},
        {1, 0, 6, 0, "7 layout 6"},         {kAdaptec, 0, 6, 0, "7 layout 1"},
        {1, 0, 6, 1, "7 layout 3"},         {1, 0x2C7, 22, 3, "7 layout 0"},
        {kAdaptec, 0, 22, 2, "7 layout 1"}, {kAdaptec, 0x2C7, 22, 0, "11 layout 1"},
        {1, 0, 15, 0, "1 layout 3"},        {1, 0, 17, 0, "9 layout 3"},
        {1, 0, 53, 3, "10 layout 1"},       {1, 0, 4, 0, "0 layout 3"},
    };
    for (const auto &[vendor, controller, level, qualifier, is] : cases) {
        cMemberDisk disk = LittleDdf(vendor, controller, 16, level, qualifier);
        // With 16 entries of 4 bytes the starts begin at 512 + 64, and the third is 16 bytes
        // further. The assertion ends the test on a mismatch, because Info needs a member to look
        // at.
        ASSERT_EQ(ItemsOf(disk.U64(512 + 64 + 16, 128)),
                  cLines{FormatText("128+4000 'Data' level %s stripe 4096 member 2/4", is)});
        // The '#' from byte 492 of the record stands where the text had its 17th letter, q.
        EXPECT_EQ(Info().arrayId, "abcdefghijklmnop#rstuvwx\1");
        EXPECT_EQ(Info().isPBeforeQ, vendor != kAdaptec);
        EXPECT_EQ(int(Info().coefficientIndex), int(Info().layout) == 0 ? 0 : 2);
        EXPECT_EQ(int(Info().coefficientSource), int(Info().layout) == 6 ? 2 : 1);
    }
}

TEST_F(Members, OfLittleEndianDdfFindTheirStartByTheController)
{
    const struct {
        uint16_t vendor, controller, entries;
        // Here the number of entries is 0 or 0xFFFF and doesn't tell where the starts begin. The
        // places 572, 1532 and 1536 are those behind 15, 255 and 256 numbers of 4 bytes. The last
        // two cases have the same controller, so the contents of the record must decide between
        // them.
        uint64_t table;
    } cases[] = {{1, 0, 0, 1536},           {1, 0, 0xFFFF, 1536}, {0x8EA8, 0x9005, 0, 572},
                 {0x9005, 0x9580, 0, 1532}, {0x9005, 0, 0, 1532}, {0x9005, 0, 0, 1536}};
    for (const auto &[vendor, controller, entries, table] : cases) {
        cMemberDisk disk = LittleDdf(vendor, controller, entries, 5, 3);
        // The entry before the table is filled with ones, like an unused number. The upper half of
        // the start is ones as well and has to be ignored, which leaves 0x200 = 512.
        disk.U32(table - 4, UINT32_MAX).U64(table + 16, 0xFFFFFFFF00000200);
        EXPECT_EQ(ItemsOf(disk), cLines{"512+4000 'Data' level 6 layout 0 stripe 4096 member 2/4"}) << table;
    }
    // A section of two blocks, whose record is as short.
    cMemberDisk disk = LittleDdf(1, 0, 0, 5, 3);
    // Two blocks are 1024 bytes, so a table at 1532 or 1536 would lie outside the record. The one
    // behind 16 numbers, at 576, is left.
    disk.U64(576 + 16, 300).At(8000).U32(216, 17).U32(220, 2);
    EXPECT_EQ(ItemsOf(disk), cLines{"300+4000 'Data' level 6 layout 0 stripe 4096 member 2/4"});
}

TEST_F(Members, OfAdaptecFindTheirPlaceInTheVendorLog)
{
    cMemberDisk disk = LittleDdf(0x9005, 0, 16, 5, 3);
    // Without its own number, the disk can't be found in the record's list. Nothing is listed
    // until the log gives its place.
    disk.U64(576 + 8, 640).At(8003).U32(32, 0);
    EXPECT_EQ(ItemsOf(disk), cLines{});
    disk.At(8031).U32(0, 1).Text(32, "vendor's").U16(60, 3); // its record's number is not below its own
    // The log begins at 8000 + 30. This entry says place 1, whose start is at 576 + 8 and was set
    // to 640. The entries around it say 3 and 0 and must not be used.
    disk.At(8032).U32(0, 1).Text(32, "vendor's").U16(60, 1);
    disk.At(8033).U32(0, 1).Text(32, "vendor's").U16(60, 0); // the first holds
    EXPECT_EQ(ItemsOf(disk), cLines{"640+4000 'Data' level 6 layout 0 stripe 4096 member 1/4"});
    // Makes the array the last of three that are striped. The outer stripe is 3 * 4096 = 12288
    // bytes, as one of the four members holds parity.
    disk.At(8032).U32(76, 3).U32(80, 2);
    EXPECT_EQ(ItemsOf(disk), cLines{"640+4000 'Data[2]' level 6 layout 0 stripe 4096 member 1/4 of 'Data' "
                                    "level 2 layout 0 stripe 12288 member 2/3"});
    EXPECT_EQ(Info().arrayId, "abcdefghijklmnop#rstuvwx\1\2");
}

// The last of the ten records; the disk has a table of its own.
cMemberDisk SiliconImageMember(uint32_t level, uint8_t position, uint32_t count, uint32_t first,
                               uint32_t blocks = 5000)
{
    cMemberDisk disk;
    WriteMbr(disk, 0, 2000, 100);
    disk.At(8192 - 2048).Text(0, "SiIRAID DevRec");
    // The records have 7680 bytes, or 15 blocks, so the tenth begins 135 blocks after the first.
    // The X behind both texts must not be read with them.
    disk.At(8192 - 2017, 9 * 7680).Text(0, "SiIRAID ParRec").Text(24, "Set nameX").Text(48, "identityX");
    disk.U8(153, position).U32(204, level).U16(216, 16).U32(228, count);
    // The ranges are 80 bytes apart. That of position 91 ends at 372 + 7280 + 4 = 7656, inside the
    // record, but that of 92 would end behind its 7680 bytes, so nothing is written for it.
    if (position <= 91)
        disk.U32(300 + 80 * position, first).U32(372 + 80 * position, blocks);
    return disk;
}

TEST_F(Members, OfSiliconImageHideTheTableOfAStripeSet)
{
    const auto member = [](const char *range, int level, const char *place) {
        return FormatText("%s 'Set name' level %d layout 3 stripe 8192 member %s", range, level, place);
    };
    const std::string table = "2000+100";
    // The table of the disk is hidden where a striped member begins at block 0 and is shown beside
    // a mirror, a span or a member that begins at 64. A position that isn't below the count, or a
    // count above 111, leaves just the table.
    std::pair<cMemberDisk, cLines> cases[] = {
        {SiliconImageMember(1, 1, 2, 0), {member("0+5000", 2, "1/2")}},
        {SiliconImageMember(1, 1, 2, 64), {member("64+5000", 2, "1/2"), table}},
        {SiliconImageMember(2, 0, 2, 0), {member("0+5000", 3, "0/2"), table}},
        {SiliconImageMember(3, 3, 4, 0), {member("0+5000", 8, "3/4")}},
        {SiliconImageMember(4, 91, 111, 0), {member("0+5000", 6, "91/111")}},
        {SiliconImageMember(5, 1, 2, 0), {member("0+5000", 1, "1/2"), table}},
        {SiliconImageMember(5, 0, 1, 0), {member("0+5000", 1, "0/1"), table}},
        {SiliconImageMember(5, 0, 1, 0, 8000), {member("0+8000", 0, "0/1"), table}},
        {SiliconImageMember(0, 0, 1, 64), {"64+5000", table}},
        {SiliconImageMember(6, 0, 2, 0), {table}},
        {SiliconImageMember(1, 2, 2, 0), {table}},
        {SiliconImageMember(1, 0, 112, 0), {table}},
        {SiliconImageMember(1, 92, 111, 0), {table}},
    };
    // The pairs aren't const because the damage rounds write to the disk.
    for (auto &[disk, items] : cases)
        EXPECT_EQ(ItemsOf(disk), items);
    // The tree is still that of the last case, which has no member, so the first disk is read
    // again.
    ItemsOf(cases[0].first);
    EXPECT_EQ(Info().arrayId, "identity");
    EXPECT_EQ(Info().metadata, eRaidMetadata::SiliconImage);
}

TEST_F(Members, OfRaidSdCoverWholeStripes)
{
    const struct {
        bool isLarge;
        uint8_t disks, level;
        uint16_t strip;
        const char *member;
    } cases[] = {
        {false, 4, 3, 128, "1544+896 'My set' level 6 layout 0 stripe 65536 member 1/4"},
        {true, 4, 0, 128, "2048+640 'My set' level 2 layout 0 stripe 65536 member 1/4"},
        {false, 2, 1, 1, "1544+3000 'My set' level 3 layout 0 stripe 512 member 1/2"},
        {false, 4, 1, 8, "1544+1496 'My set' level 8 layout 0 stripe 4096 member 1/4"},
        {false, 3, 2, 8, "1544+1496 'My set' level 5 layout 0 stripe 4096 member 1/3"},
        {true, 5, 4, 8, "2048+1000 'My set' level 7 layout 4 stripe 4096 member 1/5"},
        {false, 2, 4, 8, nullptr},
        {false, 1, 4, 8, nullptr},
        {false, 4, 5, 8, nullptr},
    };
    for (const auto &[isLarge, disks, level, strip, member] : cases) {
        cMemberDisk disk;
        WriteMbr(disk, 0, 2000, 100);
        disk.At(1).Text(0, isLarge ? "$RaidSDY" : "$RaidSD$").U32(8, disks).U32(84, 1);
        // The volume's description is the last in its table: number 15 of 128 bytes in the small
        // form, number 127 of 256 bytes in the large one.
        disk.At(2, isLarge ? 127 * 256 : 15 * 128).Text(0, "$VolumE$").U32(8, 3000).U32(12, 2).U16(40, strip);
        disk.U8(44, level).Text(52, "My set \t\r\n      ").Text(68, "0123456789abcdef");
        ASSERT_EQ(ItemsOf(disk), cLines{member ? member : "2000+100"});
        if (!member)
            continue;
        EXPECT_EQ(Info().arrayId, "0123456789abcdef");
        EXPECT_EQ(Info().coefficientIndex, eSoftRaidIndex::Member);
        EXPECT_EQ(Info().coefficientSource, eSoftRaidSource::Linear);
        // Byte 84 holds the upper part of the size, where 1 stands for 2^32 blocks. The share of a
        // disk then has to exceed UINT32_MAX / disks, which fails if the size is kept in 32 bits.
        ASSERT_EQ(ItemsOf(disk.U16(84, 1)).size(), 1u); // 2 TiB more
        EXPECT_GT(Child().GetBlockCount(), UINT32_MAX / disks);
    }
}

TEST_F(Members, OfAnEnmotusPairKnowTheirPartner)
{
    cMemberDisk disk;
    disk.isBigEndian = true;
    const auto tier = [&] {
        ItemsOf(disk);
        // What is found is attached to the disk itself, so it is read from the root and not from a
        // child.
        const auto *found = tree.GetItems()[0]->record.Find<cEnmotusFuzeInfo>();
        return !found ? ""
                      : FormatText("at %lld, %llu with %llu, side %u, %u %u, raw %llx", found->tierPosition,
                                   found->pairedValue, found->partnerValue, found->matchSide,
                                   found->quarterValue, found->countValue, found->rawValue);
    };
    disk.At(8191).Text(8, "ENMOTUS ").U64(96, 7000);
    EXPECT_EQ(tier(), "");
    // The last block points to 7000, and this block follows it. Everything is written big-endian,
    // yet the raw value is expected with its bytes reversed.
    disk.At(7001).Text(8, "ENMOTUS ").U64(80, 0x0102030405060708);
    EXPECT_EQ(tier(), "at -1, 0 with 0, side 255, 0 0, raw 807060504030201");
    disk.At(7020).Text(8, "ENMOTUS ").U64(80, 55);
    // This block has the values of both sides. Neither 44 nor 66 equals the disk's 55, so there is
    // no match yet: the side stays 255 and the position -1.
    disk.At(7037).Text(8, "ENMOTUS ").U64(168, 44).U64(176, 66).U32(220, 12).U32(236, 403);
    EXPECT_EQ(tier(), "at -1, 55 with 0, side 255, 0 0, raw 807060504030201");
    // The second value now equals 55, so the disk is side 1 and the first value, 44, is its
    // partner. Two lines further it is the other way round. The quarter is 403 / 4 = 100, rounded
    // down.
    disk.U64(176, 55);
    EXPECT_EQ(tier(), "at 7039, 55 with 44, side 1, 100 12, raw 807060504030201");
    disk.U64(168, 55).U64(176, 66);
    EXPECT_EQ(tier(), "at 7039, 55 with 66, side 0, 100 12, raw 807060504030201");
}

} // namespace
} // namespace tessaro
