/*
 * Builds disks of the AIX, HP-UX and NetWare volume managers and checks which leaves their maps
 * give. Helpers write an extent map of volume and logical number pairs; neighbouring extents with
 * consecutive numbers should come out as one run. A volume in several runs shows as an array,
 * "level:index/count", whose index follows the logical order and not the place on the disk. Every
 * AIX disk carries the maps of its whole group, whereas an HP-UX one is given only its own.
 */
#include "parsed_disk.h"
#include "storage/parsers/volumes/netware.h"

namespace tessaro {
namespace {

using std::string_view_literals::operator""sv;

// The volume and the logical number of each physical extent of a disk; volume 0 is free.
using cExtentMap = std::vector<std::pair<uint32_t, uint32_t>>;

// Disk `self` of a group. Extents have 8 blocks and begin at 500 + 100 x self.
cMemberDisk AixDisk(uint64_t self)
{
    cMemberDisk disk(2000);
    disk.isBigEndian = true;
    // 0xD0 + self is the id by which the disk finds its own list among those of the group.
    disk.U32(0, 0xC9C2D4C1).U64(128, 0xD0 + self);
    disk.At(7).Text(0, "_LVM").Text(4, "the volume group");
    return disk;
}

cMemberDisk ClassicAix(uint64_t self, const std::vector<cExtentMap> &group, int version = 1)
{
    cMemberDisk disk = AixDisk(self);
    disk.U32(28, 136).U32(32, 200).U16(46, 12).U16(60, uint64_t(version));
    for (const uint64_t copy : {136u, 200u}) {
        disk.At(copy).Text(8, "the volume group").U16(26, 17).U16(30, group.size());
        // The lists start 3 blocks behind the copy in versions 1 and 8, and 16 in others.
        uint64_t block = copy + 1 + (version == 1 || version == 8 ? 2 : 15);
        for (size_t i = 0; i < group.size(); ++i) {
            disk.At(block).U64(0, 0xD0 + i).U16(16, group[i].size()).U32(20, 500 + 100 * i);
            for (size_t k = 0; k < group[i].size(); ++k)
                disk.U16(32 + 32 * k, group[i][k].first).U16(38 + 32 * k, group[i][k].second);
            // Each list is rounded up to whole blocks. Fifteen extents take 32 + 32 x 15 = 512
            // bytes, exactly one.
            block += (32 + 32 * group[i].size() + 511) / 512;
        }
    }
    return disk;
}

// Volume 1 has a name; the entry of volume 2 does not count.
cMemberDisk ExtendedAix(uint64_t self, const std::vector<cExtentMap> &group)
{
    cMemberDisk disk = AixDisk(self);
    disk.U16(62, 12).U64(112, 20).U64(128, 30).U64(160, 40).U64(176, 50);
    uint64_t entries = 0;
    for (size_t i = 0; i < group.size(); ++i) {
        // The entries of each table start one block behind the place that the header gives: 31 for
        // 30, 41 for 40, 51 for 50.
        disk.At(31, 120 * i).U64(0, 0xD0 + i).U32(28, group[i].size()).U64(48, 500 + 100 * i);
        // The extents of all disks form one list without separators, so the counts of the disks
        // before it tell where a disk's share begins.
        for (const auto &[volume, number] : group[i])
            disk.At(51, 16 * entries++).U32(0, volume).U32(4, number);
    }
    disk.At(20).Text(8, "the volume group").U32(68, 2).U32(76, group.size()).U32(84, entries);
    disk.At(41).U32(4, 1).U32(8, 2).Text(31, "d\xC3\xA4ta");
    // Its place makes this the entry of volume 2; the 3 where the first entry has a 1 keeps its
    // name from being used.
    disk.At(41, 96).U32(4, 3).U32(8, 2).Text(31, "none");
    return disk;
}

// Extents have 8 blocks and begin at 500.
cMemberDisk HpUx(uint64_t self, const cExtentMap &map)
{
    cMemberDisk disk(2000);
    disk.isBigEndian = true;
    disk.At(16).Text(0, "LVMREC01").U64(8, 0xD0 + self).Text(16, "thegroup");
    disk.U32(36, 64).U32(52, 100).U32(72, 250).U16(78, 12);
    for (const uint64_t copy : {128u, 200u}) {
        disk.At(copy).Text(8, "thegroup").U16(16, 65);
        disk.At(copy + 6).U64(0, 0xD0 + self).U16(8, map.size());
        // Logical numbers start at 0 here, but at 1 on AIX.
        for (size_t k = 0; k < map.size(); ++k)
            disk.U16(16 + 4 * k, map[k].first).U16(18 + 4 * k, map[k].second);
    }
    return disk;
}

// Takes the disk by value so that a helper's temporary can be passed, which LeavesOf cannot
// accept.
cLines Leaves(cMemberDisk disk) { return LeavesOf(disk); }

const cLines kNothing = {"0+2000 32764"};

// Volume 1 lies on both disks, around a free extent. Volume 3 has the last entry of a block.
std::vector<cExtentMap> TwoAixDisks()
{
    cExtentMap first = {{1, 1}, {1, 2}, {0, 0}, {1, 3}, {2, 1}, {2, 2}};
    // Fills up with free extents, so that volume 3 gets index 14 and starts at 500 + 14 x 8 = 612.
    first.resize(14);
    first.push_back({3, 1});
    return {first, {{0, 0}, {1, 4}, {1, 5}}};
}
const cLines kOnFirstDisk = {"500+16 0 1:0/3", "524+8 0 1:1/3", "532+16 0", "612+8 0"};
const cLines kOnSecondDisk = {"608+16 0 1:2/3"};

TEST(AixLvm, OfTheClassicFormatCountsTheRunsOnAllDisks)
{
    for (const int version : {1, 8, 30}) {
        EXPECT_EQ(Leaves(ClassicAix(0, TwoAixDisks(), version)), kOnFirstDisk);
        EXPECT_EQ(Leaves(ClassicAix(1, TwoAixDisks(), version)), kOnSecondDisk);
    }
    EXPECT_EQ(Leaves(ClassicAix(0, TwoAixDisks(), 0)), kNothing);

    cMemberDisk disk = ClassicAix(1, TwoAixDisks());
    ExpectSurvivesDamage(disk);
    ASSERT_EQ(LeavesOf(disk.At(136).Text(8, "x")), kOnSecondDisk); // by the second descriptor
    // The id is that of the group followed by the volume number, in two bytes here and four in the
    // extended format. The sv suffix keeps the zero bytes.
    EXPECT_EQ(sParsedDisk(disk).Find<cPartSoftRAIDInfo>()->arrayId, "the volume group\1\0"sv);
}

TEST(AixLvm, OfTheExtendedFormatNamesItsVolumes)
{
    EXPECT_EQ(Leaves(ExtendedAix(0, TwoAixDisks())), kOnFirstDisk);
    cMemberDisk disk = ExtendedAix(1, TwoAixDisks());
    ASSERT_EQ(LeavesOf(disk), kOnSecondDisk);
    EXPECT_EQ(sParsedDisk(disk).Find<cPartSoftRAIDInfo>()->arrayId, "the volume group\1\0\0\0"sv);
    EXPECT_EQ(sParsedDisk(disk).Find<cPartSoftRAIDInfo>()->arrayName, u"däta");
    ExpectSurvivesDamage(disk);
    EXPECT_EQ(LeavesOf(disk.At(20).U32(84, 0xFFFFFFFF)), kNothing);
    EXPECT_EQ(Leaves(ExtendedAix(1, {{{1, 1}}, {{1, 1}}})), kNothing); // two runs that begin alike

    // Volume 1 is a single run here, so its name goes on the partition instead of an array.
    cMemberDisk whole = ExtendedAix(0, {{{1, 1}, {1, 2}, {2, 1}}});
    EXPECT_EQ(sParsedDisk(whole).Find<cPartNameData>()->name, u"däta");
    EXPECT_FALSE(sParsedDisk(whole).Find<cPartNameData>(1));
}

TEST(AixLvm, CutsTheCopiesOfAMirrorIntoTheSameRuns)
{
    // The first disk breaks after extent 3, the second after extent 1. Both are cut at both
    // places, into 1, 2 to 3, and 4, so that the runs of the two copies pair up.
    const std::vector<cExtentMap> group = {{{1, 1}, {1, 2}, {1, 3}, {0, 0}, {1, 4}},
                                           {{1, 1}, {0, 0}, {1, 2}, {1, 3}, {1, 4}}};
    EXPECT_EQ(Leaves(ClassicAix(0, group)), (cLines{"500+8 0 1:0/3", "508+16 0 1:1/3", "532+8 0 1:2/3"}));
    EXPECT_EQ(Leaves(ClassicAix(1, group)), (cLines{"600+8 0 1:0/3", "616+16 0 1:1/3", "632+8 0 1:2/3"}));
}

TEST(ExtentRuns, AreNotJoinedAcrossAGapOrWhereTheyMayBeStripes)
{
    // The extents touch on the disk, but number 1 between them is missing, so they stay separate
    // members at level 0.
    const cLines named = {"500+8 0 0:0/2", "508+8 0 0:1/2"};
    EXPECT_EQ(Leaves(HpUx(0, {{1, 0}, {1, 2}})), named);
    EXPECT_EQ(Leaves(ClassicAix(0, {{{1, 1}, {1, 3}}})), named);

    const std::vector<cExtentMap> stripes = {{{1, 1}, {1, 3}}, {{1, 2}, {1, 4}}};
    EXPECT_EQ(Leaves(ClassicAix(0, stripes)), (cLines{"500+8 0 0:0/4", "508+8 0 0:2/4"}));
    EXPECT_EQ(Leaves(ExtendedAix(1, stripes)), (cLines{"600+8 0 0:1/4", "608+8 0 0:3/4"}));
}

TEST(HpUxLvm, FindsRunsUpToTheLastExtent)
{
    cExtentMap map = {{1, 2}, {1, 0}, {1, 1}};
    map.resize(123);
    map.insert(map.end(), {{2, 0}, {2, 1}, {2, 2}});
    // The first run starts with logical number 0, though it lies behind the other. The last begins
    // at 500 + 123 x 8 = 1484.
    const cLines runs = {"508+16 0 1:0/2", "500+8 0 1:1/2", "1484+24 0"};
    cMemberDisk disk = HpUx(0, map);
    EXPECT_EQ(LeavesOf(disk), runs);
    ExpectSurvivesDamage(disk);
    EXPECT_EQ(LeavesOf(disk.At(128).Text(8, "x")), runs); // by the second descriptor
    // The first copy is already spoilt, and without its id in the second the disk cannot find its
    // extents.
    EXPECT_EQ(LeavesOf(disk.At(206).U64(0, 1)), kNothing);
}

TEST(HpUxLvm, KeepsTheRunsOfTwoDisksApart)
{
    cMemberDisk head = HpUx(0, {{1, 1}, {1, 0}}), tail = HpUx(1, {{1, 3}, {1, 2}});
    // Neither disk knows the runs of the other, so an equal id would join two incomplete counts
    // into one array.
    EXPECT_NE(sParsedDisk(head).Find<cPartSoftRAIDInfo>()->arrayId,
              sParsedDisk(tail).Find<cPartSoftRAIDInfo>()->arrayId);
}

TEST(NetWare, ListsTheSegmentsBehindTheHotFixArea)
{
    cMemberDisk disk = WithPartition();
    disk.At(kPartition + 96).Text(0, "HOTFIX00").U32(24, 200);
    disk.At(kPartition + 264).Text(0, "NetWare Volumes").U32(16, 0xFFFFFFFF);
    // Segments count from 1000 + 200, the number in the hot fix header: 160 gives 1360 and 1000
    // gives 2200. The first has 800 sectors in 100 blocks, hence 8 per block. The second states no
    // block count, and the result must be 0 rather than a division by it.
    disk.U32(56, 160).U32(60, 800).U32(64, 100).U32(72, 3).U32(80, 5).U32(116, 1000).U32(120, 500);
    const sParsedDisk parsed(disk);
    ASSERT_EQ(parsed.Describe(), (cLines{"1360+800 25088", "2200+500 25088"}));
    const cNWPartData &first = *parsed.Find<cNWPartData>(0);
    EXPECT_EQ(std::tuple(first.allocationTableBlock, first.sectorsPerBlock, first.directoryBlock),
              std::tuple(3u, 8u, 5u));
    EXPECT_EQ(parsed.Find<cNWPartData>(1)->sectorsPerBlock, 0u);
    ExpectSurvivesDamage(disk);

    disk.At(kPartition + 264).Text(32 + 21, "\2");
    EXPECT_FALSE(sParsedDisk(disk).Find<cNWPartData>(0)) << "one of two segments";
}

TEST(Nss, FollowsItsChainPastWhatIsTooSmall)
{
    cMemberDisk disk = WithPartition();
    disk.Text(1, "Nw_PaRtItIoN").U8(16, 0x69).U32(20, 1000);
    disk.At(kPartition + 1000).Text(1, "Nw_PaRtItIoN").U32(20, 10);
    disk.At(kPartition + 1010).Text(1, "Nw_PaRtItIoN").U8(16, 0x80);
    // 32 blocks at the head of each record are not part of its partition. The record at 2000 has
    // only 10, so it is passed over but still leads on to 2010, whose missing length means the
    // rest of the partition.
    EXPECT_EQ(LeavesOf(disk), (cLines{"1032+968 105", "2042+2958 65408"}));
    ExpectSurvivesDamage(disk);
    EXPECT_EQ(LeavesOf(disk.U8(1, 0)), cLines{"1032+968 105"});
}

} // namespace
} // namespace tessaro
