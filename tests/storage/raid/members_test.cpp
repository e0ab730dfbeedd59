#include "base/text/format.h"
#include "base/text/utf8.h"
#include "storage/assembly.h"
#include "storage/parsers/raid/enmotus.h"
#include "storage/parsers/raid/intel_matrix.h"
#include "storage/raid/member_disk.h"
#include "support/failing_io.h"

#include <gtest/gtest.h>

#include <random>

namespace tessaro {
namespace {

using cLines = std::vector<std::string>;

std::string Describe(const cPartSoftRAIDInfo &info)
{
    const auto *above = dynamic_cast<const cPartSoftRAIDInfo *>(info.arrayExtension.get());
    return FormatText("'%s' level %d layout %d stripe %u member %u/%u%s", WideToHostText(info.arrayName),
                      int(info.level), int(info.layout), info.stripeBytes, info.memberIndex, info.memberCount,
                      above ? " of " + Describe(*above) : "");
}

class Members : public testing::Test, public cFileSystemDetector {
protected:
    bool DetectAndAttach(sPartRecord &) override { return false; }

    // A line for each item below the root. The disk has to survive damage to what the test wrote, too.
    cLines ItemsOf(cMemberDisk &disk)
    {
        Damage(disk);
        cPartTreeBuilder(tree).BuildPartitionTree(disk);
        cLines lines;
        tree.ForEachItem([&](const cPartTreeItem &item) {
            const auto *info = item.record.Find<cPartSoftRAIDInfo>();
            if (item.GetParent())
                lines.push_back(FormatText("%llu+%llu%s", item.record.GetFirstBlock(),
                                           item.record.GetBlockCount(), info ? ' ' + Describe(*info) : ""));
        });
        return lines;
    }
    const sPartRecord &Child(size_t index = 0) { return tree.GetItems()[0]->GetChildren().at(index)->record; }
    const cPartSoftRAIDInfo &Info(size_t index = 0) { return *Child(index).Find<cPartSoftRAIDInfo>(); }

    cPartTree tree;

private:
    void Damage(cMemberDisk &disk)
    {
        const char *rounds = std::getenv("DAMAGE_ROUNDS");
        for (int round = 0; round < (rounds ? std::atoi(rounds) : 50); ++round) {
            std::map<uint64_t, uint8_t> before;
            for (auto changes = 1 + random_() % 3; changes > 0; --changes) {
                const uint64_t at = disk.written[random_() % disk.written.size()];
                before.emplace(at, disk.Span()[at]);
                disk.Span()[at] = static_cast<uint8_t>(random_() % 2 == 0 ? random_() : random_() % 2 * 255);
            }
            cQRNLStorageManager storages(*this);
            storages.AddStorage(disk.Clone());
            AssembleVirtualRaids(storages, {.allowIncomplete = true});
            for (const auto &[at, byte] : before)
                disk.Span()[at] = byte;
        }
    }

    std::mt19937 random_{1};
};

void WriteMbr(cMemberDisk &disk, uint64_t block, uint64_t first, uint64_t count)
{
    const bool wasBigEndian = std::exchange(disk.isBigEndian, false);
    disk.At(block).U8(450, 0x83).U32(454, first).U32(458, count).U16(510, 0xAA55);
    disk.isBigEndian = wasBigEndian;
}

TEST_F(Members, OfLinuxTakeTheirPlaceFromTheTableOfRoles)
{
    for (const bool isBigEndian : {false, true}) {
        cMemberDisk disk;
        disk.isBigEndian = isBigEndian;
        disk.Md("md", 5, 3, 0, 805).U32(160, 200).U16(656, 2);
        EXPECT_EQ(ItemsOf(disk), cLines{"16+800 'md' level 6 layout 0 stripe 4096 member 2/3"});
        disk.U32(8, 2).U64(152, 400); // half rebuilt
        EXPECT_EQ(ItemsOf(disk), cLines{"16+800 'md' level 6 layout 0 stripe 4096 member 200/3"});
        disk.U32(8, 0).U32(160, 0).U16(256, 0xFFFF);
        EXPECT_EQ(ItemsOf(disk), cLines{"16+800 'md' level 6 layout 0 stripe 4096 member 3/3"});
        disk.U64(144, 0); // it belongs to something that begins elsewhere
        EXPECT_EQ(ItemsOf(disk), cLines{});
    }
}

TEST_F(Members, OfALinuxMirrorShowTheirPartitions)
{
    cMemberDisk disk;
    WriteMbr(disk.Md("md", 1, 2, 1, 800), 16, 64, 100);
    EXPECT_EQ(ItemsOf(disk), (cLines{"16+800 'md' level 3 layout 0 stripe 4096 member 1/2", "80+100"}));
}

TEST_F(Members, OfOldLinuxAreTheDiskOrItsLastPartitionButNotBoth)
{
    for (const bool isBigEndian : {false, true}) {
        cMemberDisk disk;
        disk.isBigEndian = isBigEndian;
        disk.At(8064).U32(0, 0xA92B4EFC).U32(8, 90).U32(28, 6).U32(32, 3000).U32(36, 5).U32(40, 4);
        disk.U64(156, 77).U32(256, 1).U32(260, 65536).U32(3968, 3);
        WriteMbr(disk, 0, 2048, 20000);
        EXPECT_EQ(ItemsOf(disk),
                  (cLines{"2048+20000", "0+8064 '' level 7 layout 3 stripe 65536 member 3/4"}));
        EXPECT_EQ(Info(1).eventCount, 77u);
        WriteMbr(disk, 0, 2048, 6144);
        disk.At(8064).U32(32, 2000);
        EXPECT_EQ(ItemsOf(disk),
                  (cLines{"2048+6144", "2048+6016 '' level 7 layout 3 stripe 65536 member 3/4"}));
        disk.U32(28, 10);
        EXPECT_EQ(ItemsOf(disk), cLines{"2048+6144"});
    }
}

TEST_F(Members, OfAppleAreReadFromAPropertyList)
{
    const auto itemsWith = [this](const std::string &level, const std::string &chunkSize,
                                  const std::string &index) {
        cMemberDisk disk;
        WriteMbr(disk, 0, 64, 4003);
        disk.At(64 + 4000).Text(0, "AppleRAIDHeader").Text(16, "0A1B2C3D-0000-1111-2222-333344445555");
        disk.Text(152,
                  "<dict><key>AppleRAID-MemberIndex</key><integer size=\"32\">" + index +
                      "</integer><key>AppleRAID-Sequence</key><integer size=\"64\" ID=\"2\">0x30</integer>"
                      "<key>AppleRAID-Members</key><array ID=\"3\"><string>A</string><string>B</string>"
                      "<string IDREF=\"1\"/></array><key>AppleRAID-ChunkCount</key><integer IDREF=\"2\"/>"
                      "<key>AppleRAID-SetName</key><string ID=\"4\">Föhn</string>"
                      "<key>AppleRAID-LevelName</key><string>" +
                      level + "</string><key>AppleRAID-ChunkSize</key><integer>" + chunkSize +
                      "</integer></dict>");
        return ItemsOf(disk).back();
    };
    EXPECT_EQ(itemsWith("Stripe", "32768", "0x2"), "64+3072 'Föhn' level 2 layout 0 stripe 32768 member 2/3");
    EXPECT_EQ(itemsWith("Concat", "512", "3"), "64+48 'Föhn' level 1 layout 0 stripe 512 member 3/3");
    EXPECT_EQ(itemsWith("Mirror", "32768", "4"), "64+4003");
    EXPECT_EQ(itemsWith("Mirror", "1536", "0"), "64+4003");
    EXPECT_EQ(itemsWith("Parity", "512", "0"), "64+4003");
}

TEST_F(Members, OfIntelFindTheVolumeBehindOneThatIsRebuilt)
{
    cMemberDisk disk(8192, u"S2");
    disk.At(8190).Text(0, "Intel Raid ISM Cfg Sig.").U32(36, 900).U8(56, 4).U8(57, 2);
    disk.Text(216, "S0").Text(264, "S1").Text(312, "S2:0").Text(360, "S3");
    disk.Text(408, "ten").U8(408 + 88, 1).U8(408 + 89, 1);
    const auto writeMap = [&](uint64_t at, uint64_t first, uint64_t level) { // in the block before the anchor
        disk.At(8189, at - 512).U32(0, first).U32(4, 1000).U16(12, 128).U8(15, level).U8(16, 4).U8(17, 2);
        disk.U32(48, 3).U32(52, 1 << 24 | 1).U32(56, 0).U32(60, 2);
    };
    writeMap(520, 0, 1);
    writeMap(584, 0, 1);
    disk.At(8189, 648 - 512).Text(0, "five");
    writeMap(760, 2000, 5);
    EXPECT_EQ(ItemsOf(disk), (cLines{"0+1000 'ten' level 2 layout 0 stripe 65536 member 1/2",
                                     "2000+1000 'five' level 6 layout 1 stripe 65536 member 3/4"}));
    EXPECT_NE(Info(0).arrayId, Info(1).arrayId);

    disk.U8(63, 1); // this disk is the one that is rebuilt
    EXPECT_EQ(ItemsOf(disk).back(), "2000+1000 'five' level 6 layout 1 stripe 65536 member 4/4");
    disk.SetPath(u"S2"); // no serial of its own
    EXPECT_EQ(ItemsOf(disk), cLines{});
}

TEST_F(Members, OfIntelMayBeACacheOnADiskWithLargeSectors)
{
    cMemberDisk disk;
    disk.At(8176).Text(0, "Intel Raid ISM Cfg Sig.").U32(36, 428).U8(56, 1).U8(57, 1);
    disk.At(8176, 264).U32(112, 10).U32(116, 100).U16(124, 1).U8(128, 1);
    disk.At(80)
        .Text(0, "Intel IMSM NV Cache Cfg. Sig.   ")
        .U16(34, 56)
        .U32(36, 600)
        .U16(40, 1)
        .Text(64, "Cache");
    disk.At(80, 600).U32(0, 5).U32(4, 6).U32(8, 1).U32(24, 7).U32(88, 8).U32(92, 4096);
    cFailingIO large(disk.Clone());
    large.Fails().blocksPerSector = 8;
    large.SetPath(u"disk");
    cPartTreeBuilder(tree).BuildPartitionTree(large);
    EXPECT_EQ(Describe(Info()), "'' level 1 layout 0 stripe 4096 member 0/1");
    EXPECT_EQ(Child().GetBlockCount(), 800u);
    const auto *cache = Child().Find<cIntelCacheExtension>();
    ASSERT_TRUE(cache);
    EXPECT_EQ(std::tie(cache->name, cache->unitBytes, cache->position, cache->valueAt88, cache->valueAt24),
              std::tuple(u"Cache", 4096u, 6u, 8u, 7u));
}

// The second of three members, from block 0 on, of the ninth virtual disk; the first header is lost.
cMemberDisk MakeDdfDisk(bool isBigEndian, std::string_view revision, uint64_t level, uint64_t qualifier)
{
    cMemberDisk disk;
    WriteMbr(disk, 0, 64, 100);
    disk.isBigEndian = isBigEndian;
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
    disk.At(8002).U32(0, 0xDDDDDDDD).U16(8, 9).Text(576, "virtual disk").Text(624, "abcdefghijklmnop");
    disk.At(8004).U32(0, 0x33333333).U32(32, 77);
    disk.At(8017)
        .U32(0, 0xEEEEEEEE)
        .Text(8, "virtual disk")
        .U16(64, 3)
        .U8(66, 7)
        .U8(67, level)
        .U8(68, qualifier);
    return disk.U64(72, 6000).U32(512, 76).U32(516, 77).U32(520, 78);
}

TEST_F(Members, OfDdfTellTheirLevel)
{
    const std::tuple<bool, int, int, const char *> cases[] = {
        {true, 0, 0, "2 layout 3"},  {true, 1, 0, "8 layout 3"},    {true, 5, 2, "6 layout 1"},
        {true, 5, 3, "6 layout 0"},  {true, 22, 0, "7 layout 6"},   {true, 17, 1, "9 layout 3"},
        {false, 6, 1, "7 layout 3"}, {false, 53, 3, "10 layout 1"},
    };
    for (const auto &[isBigEndian, level, qualifier, told] : cases) {
        cMemberDisk disk = MakeDdfDisk(isBigEndian, isBigEndian ? "01.02.00" : "02.00.00", uint64_t(level),
                                       uint64_t(qualifier));
        EXPECT_EQ(ItemsOf(disk),
                  cLines{FormatText("0+6000 'abcdefghijklmnop' level %s stripe 65536 member 1/3", told)});
    }
}

TEST_F(Members, OfDdfLeaveTheDiskItsTableWhenItHoldsAllData)
{
    cMemberDisk disk = MakeDdfDisk(true, "00.00.10", 1, 0);
    disk.U16(64, 2);
    EXPECT_EQ(ItemsOf(disk),
              (cLines{"0+6000 'ponmlkjihgfedcba' level 3 layout 3 stripe 65536 member 1/2", "64+100"}));
    disk.U16(64, 1).U8(67, 0).U32(512, 77).U64(72, 7900);
    EXPECT_EQ(ItemsOf(disk), cLines{"64+100"});
}

TEST_F(Members, OfDdfMayBelongToAnArrayOfArrays)
{
    cMemberDisk disk = MakeDdfDisk(true, "01.00.00", 5, 3);
    disk.U8(69, 2).U8(70, 1).U64(536, 500);
    EXPECT_EQ(ItemsOf(disk).front(),
              "500+6000 'abcdefghijklmnop[1]' level 6 layout 4 stripe 65536 member 2/3 of "
              "'abcdefghijklmnop' level 2 layout 0 stripe 131072 member 1/2");
}

TEST_F(Members, OfAdaptecFindTheirPlaceInTheVendorLog)
{
    cMemberDisk disk = MakeDdfDisk(false, "02.00.00", 22, 0);
    disk.U32(1532, 0xFFFFFFFF).U64(1536 + 16, 0xFFFFFFFF00000200);
    for (const uint64_t block : {8191, 8000})
        disk.At(block).U16(20, 0x9005).U16(136, 0xFFFF);
    disk.At(8001).U32(0, 0xAD111111).U16(36, 0x02C7).At(8004).U32(32, 0);
    disk.At(8033).U32(0, 1).Text(32, "header's").U16(60, 2);
    EXPECT_EQ(ItemsOf(disk).front(), "512+6000 'abcdefghijklmnop' level 11 layout 1 stripe 65536 member 2/3");
    EXPECT_FALSE(Info().isPBeforeQ);
    EXPECT_EQ(Info().arrayId.back(), 8);
}

TEST_F(Members, OfSiliconImageHideTheTableOfAStripeSet)
{
    cMemberDisk disk;
    WriteMbr(disk, 0, 64, 100);
    disk.At(8192 - 2048).Text(0, "SiIRAID DevRec");
    disk.At(8192 - 2017 + 9 * 15)
        .Text(0, "SiIRAID ParRec")
        .Text(24, "SiI set1")
        .Text(48, "identity")
        .U8(153, 1);
    disk.U32(204, 2).U16(216, 32).U32(228, 2).U32(380, 0).U32(452, 6000);
    EXPECT_EQ(ItemsOf(disk),
              (cLines{"0+6000 'SiI set1' level 3 layout 3 stripe 16384 member 1/2", "64+100"}));
    disk.U32(204, 1);
    EXPECT_EQ(ItemsOf(disk), cLines{"0+6000 'SiI set1' level 2 layout 3 stripe 16384 member 1/2"});
    disk.U32(204, 0);
    EXPECT_EQ(ItemsOf(disk), (cLines{"0+6000", "64+100"}));
    disk.U32(204, 1).U8(153, 100).U32(228, 111); // its entry would lie behind the record
    EXPECT_EQ(ItemsOf(disk), cLines{"64+100"});
}

TEST_F(Members, OfRaidSdCoverWholeStripes)
{
    cMemberDisk disk;
    disk.At(1).Text(0, "$RaidSD$").U32(8, 4).U32(84, 2);
    disk.At(2).Text(0, "$VolumE$").U32(8, 3000).U16(40, 128).U8(44, 3).Text(52, "five \t          ");
    disk.At(60).Text(0, "$VolumE$").U32(8, 0).U32(12, 3).U16(40, 1).U8(44, 4).U16(84, 1);
    EXPECT_EQ(ItemsOf(disk), cLines{"520+896 'five' level 6 layout 0 stripe 65536 member 2/4"});
    disk.At(1).Text(0, "$RaidSDY");
    EXPECT_EQ(ItemsOf(disk), (cLines{"1024+896 'five' level 6 layout 0 stripe 65536 member 2/4",
                                     "2560+2147483648 '' level 7 layout 4 stripe 512 member 2/4"}));
}

TEST_F(Members, OfAnEnmotusPairKnowTheirPartner)
{
    cMemberDisk disk;
    disk.isBigEndian = true;
    for (const uint64_t block : {101, 120, 8191})
        disk.At(block).Text(8, "ENMOTUS ");
    disk.U64(96, 100).At(120).U64(80, 11).At(137).U64(168, 22).U64(176, 11).U32(220, 5).U32(236, 40);
    const auto read = [&] {
        EXPECT_EQ(ItemsOf(disk), cLines{});
        const auto &info = *tree.GetItems()[0]->record.Find<cEnmotusFuzeInfo>();
        return FormatText("%d %d %d %d %d", info.tierPosition, info.matchSide, info.partnerValue,
                          info.countValue, info.quarterValue);
    };
    EXPECT_EQ(read(), "139 1 22 5 10");
    disk.U64(176, 12);
    EXPECT_EQ(read(), "-1 255 0 0 0");
}

} // namespace
} // namespace tessaro
