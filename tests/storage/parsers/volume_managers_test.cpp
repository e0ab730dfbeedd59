#include "parsed_disk.h"
#include "storage/parsers/volumes/netware.h"

namespace tessaro {
namespace {

const std::string kGroup = "sixteen bytes id";

cMemberDisk MakeAixDisk()
{
    cMemberDisk disk;
    disk.isBigEndian = true;
    disk.U32(0, 0xC9C2D4C1).Text(128, "this one").At(7).Text(0, "_LVM").Text(4, kGroup);
    return disk;
}

TEST(AixLvm, OfTheClassicFormatCountsTheRunsOnAllDisks)
{
    cMemberDisk disk = MakeAixDisk();
    disk.U32(28, 50).U32(32, 60).U16(46, 12).U16(60, 1); // the first descriptor is lost
    disk.At(60).Text(8, kGroup).U16(26, 17).U16(30, 2);
    const auto putExtent = [&](uint64_t index, uint64_t volume, uint64_t number) {
        disk.U16(32 + 32 * index, volume).U16(38 + 32 * index, number);
    };
    disk.At(63).Text(0, "that one").U16(16, 15).U32(20, 500);
    putExtent(0, 2, 1);
    putExtent(1, 3, 1); // a mirror of what this disk has
    disk.At(64).Text(0, "this one").U16(16, 15).U32(20, 1000);
    putExtent(0, 2, 2);
    putExtent(1, 2, 3);
    putExtent(3, 2, 4);
    putExtent(14, 3, 1);

    const sParsedDisk parsed(disk);
    ASSERT_EQ(parsed.Describe(), (cLines{"1000+16 0 1:1/3", "1024+8 0 1:2/3", "1112+8 0"}));
    EXPECT_EQ(parsed.Find<cPartSoftRAIDInfo>()->arrayId, kGroup + std::string("\2\0", 2));
    ExpectSurvivesDamage(disk);
    EXPECT_FALSE(sParsedDisk(disk.At(7).U16(60, 0)).isWhole);
}

TEST(AixLvm, OfTheExtendedFormatNamesItsVolumes)
{
    cMemberDisk disk = MakeAixDisk();
    disk.U16(62, 12).U64(112, 50).U64(128, 60).U64(160, 70).U64(176, 80);
    disk.At(50).Text(8, kGroup).U32(68, 3).U32(76, 2).U32(84, 6);
    disk.At(61).Text(0, "that one").U32(28, 2).Text(120, "this one").U32(148, 4).U64(168, 1000);
    disk.At(71).U32(4, 3).U32(8, 3).Text(31, "home").U32(100, 1).U32(104, 1).Text(127, "boot");
    disk.U32(196, 3).U32(200, 2).Text(223, "void");
    disk.At(81).U32(16, 1).U32(20, 1).U32(32, 1).U32(36, 2).U32(48, 1).U32(52, 3);
    disk.U32(64, 2).U32(68, 1).U32(80, 3).U32(84, 1);

    const sParsedDisk parsed(disk);
    ASSERT_EQ(parsed.Describe(), (cLines{"1000+16 0 1:1/2", "1016+8 0", "1024+8 0"}));
    EXPECT_EQ(parsed.Find<cPartSoftRAIDInfo>(0)->arrayName, u"home");
    EXPECT_EQ(parsed.Find<cPartNameData>(1)->name, u"boot");
    EXPECT_FALSE(parsed.Find<cPartNameData>(2));
    ExpectSurvivesDamage(disk);
    EXPECT_FALSE(sParsedDisk(disk.U32(80, 1)).isWhole); // two runs that begin alike
    EXPECT_FALSE(sParsedDisk(disk.U32(80, 3).At(50).U32(84, 0xFFFFFFFF)).isWhole);
}

TEST(HpUxLvm, FindsRunsUpToTheLastExtent)
{
    cMemberDisk disk;
    disk.isBigEndian = true;
    disk.At(16).Text(0, "LVMREC01this onethegroup").U32(36, 50).U32(72, 500).U16(78, 12);
    disk.At(100).Text(8, "thegroup").U16(16, 65);
    disk.At(106).Text(0, "this one").U16(8, 125).U16(16, 1).U16(18, 2).U16(20, 2);
    disk.U16(508, 1).U16(512, 1).U16(514, 1);
    EXPECT_EQ(LeavesOf(disk), (cLines{"1984+16 0 1:0/2", "1000+8 0 1:1/2", "1008+8 0"}));
    ExpectSurvivesDamage(disk);
    EXPECT_FALSE(sParsedDisk(disk.Text(0, "that one")).isWhole);
}

TEST(NetWare, ListsTheSegmentsBehindTheHotFixArea)
{
    cMemberDisk disk = WithPartition();
    disk.At(kPartition + 96).Text(0, "HOTFIX00").U32(24, 200);
    disk.At(kPartition + 264).Text(0, "NetWare Volumes").U32(16, 0xFFFFFFFF);
    disk.U32(56, 160).U32(60, 800).U32(64, 100).U32(72, 3).U32(80, 5).U32(116, 1000).U32(120, 500);
    const sParsedDisk parsed(disk);
    ASSERT_EQ(parsed.Describe(), (cLines{"1360+800 25088", "2200+500 25088"}));
    const cNWPartData &first = *parsed.Find<cNWPartData>(0);
    EXPECT_EQ(std::tuple(first.allocationTableBlock, first.sectorsPerBlock, first.directoryBlock),
              std::tuple(3u, 8u, 5u));
    EXPECT_EQ(parsed.Find<cNWPartData>(1)->sectorsPerBlock, 0u);
    ExpectSurvivesDamage(disk);
}

TEST(Nss, FollowsItsChainPastWhatIsTooSmall)
{
    cMemberDisk disk = WithPartition();
    disk.Text(1, "Nw_PaRtItIoN").U8(16, 0x69).U32(20, 1000);
    disk.At(kPartition + 1000).Text(1, "Nw_PaRtItIoN").U32(20, 10);
    disk.At(kPartition + 1010).Text(1, "Nw_PaRtItIoN").U8(16, 0x80);
    EXPECT_EQ(LeavesOf(disk), (cLines{"1032+968 105", "2042+2958 65408"}));
    ExpectSurvivesDamage(disk);
    EXPECT_EQ(LeavesOf(disk.U8(1, 0)), cLines{"1032+968 105"});
}

} // namespace
} // namespace tessaro
