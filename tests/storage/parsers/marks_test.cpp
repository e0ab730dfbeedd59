/*
 * Builds small in-memory disks with just the fields that a parser looks for and checks the mark
 * that parsing leaves on the first leaf of the tree. Most tests go through MarkOf; two of them
 * call the detectors or the RAID assembly directly. Writes add up on a disk and go to the place
 * that the last At chose, so later expectations in a test rest on what the earlier ones wrote and
 * cannot be reordered.
 */
#include "parsed_disk.h"
#include "storage/parsers/marks/san.h"
#include "storage/parsers/marks/ssd_cache.h"
#include "storage/parsers/marks/virtual_disk.h"
#include "storage/parsers/marks/volume_managers.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/raid/assembly.h"

namespace tessaro {
namespace {

// Copies the mark out, because the tree that owns it dies with `parsed`. Only leaf 0 is asked.
template <class Mark> std::optional<Mark> MarkOf(cBaseIO &disk)
{
    const sParsedDisk parsed(disk);
    return parsed.Find<Mark>() ? std::optional(*parsed.Find<Mark>()) : std::nullopt;
}

TEST(Marks, TellSwapSpaceAndADroboVolumeByBothItsHeaders)
{
    // The ten characters end at byte 4096 of the partition: 4086 + 10.
    EXPECT_TRUE(MarkOf<cSWAPIndicator>(WithPartition().Text(4086, "SWAPSPACE2")));
    EXPECT_FALSE(MarkOf<cSWAPIndicator>(WithPartition().Text(4086, "SWAPSPACE1")));

    cMemberDisk drobo;
    EXPECT_FALSE(MarkOf<cDroboIndicator>(drobo.U32(0, 0xFEEDBEEF).U32(92, 0xDEADC01D)));
    EXPECT_TRUE(MarkOf<cDroboIndicator>(drobo.At(1152).Text(0, "RMMD")));
}

TEST(Marks, TellTheContainersOfVirtualDisks)
{
    // Turns a missing mark into 0, so that a rejected container compares like the others.
    const auto formatOf = [](cBaseIO &disk) {
        const auto mark = MarkOf<cVirtualDiskInfo>(disk);
        return mark ? static_cast<int>(mark->format) : 0;
    };
    EXPECT_EQ(formatOf(cMemberDisk().Text(0, "KDMV").U32(4, 3)), 1);
    EXPECT_EQ(formatOf(cMemberDisk().Text(0, "KDMV").U32(4, 10)), 0);
    EXPECT_EQ(formatOf(cMemberDisk().Text(0, "conectix").Text(512, "cxsparse")), 2);
    EXPECT_EQ(formatOf(cMemberDisk().Text(0, "vhdxfile")), 3);
    // The last eight bytes of the disk (504 + 8 = 512 in block 8191) make this format 4, although
    // it starts with the same text as format 2.
    EXPECT_EQ(formatOf(cMemberDisk().Text(0, "conectix").At(8191).Text(504, "DEEPSPAR")), 4);
}

TEST(Marks, TakeTheVmfsHeaderThatAgreesWithItself)
{
    const std::string text = "00112233-44556677-8899-aaBBccDDeeFF";
    // The same id in binary: the first three groups have their bytes swapped (00112233 becomes 33
    // 22 11 00), the rest stand in order. The length is given because the string contains a zero
    // byte.
    const std::string id("\x33\x22\x11\x00\x77\x66\x55\x44\x99\x88\xAA\xBB\xCC\xDD\xEE\xFF", 16);
    cMemberDisk disk = WithPartition();
    disk.At(kPartition + 2048).U32(0, 0xC001D00D).Text(512 + 20, text);
    EXPECT_FALSE(MarkOf<cVMFSComponentInfo>(disk));
    // The header at 2048 has a text but no binary id to match, so this second one has to win.
    // numberA comes from offset 120 and numberB from 116.
    disk.At(kPartition + 2056).Text(20, text).Text(84, id).U32(116, 2).U32(120, 1);
    const auto mark = MarkOf<cVMFSComponentInfo>(disk).value();
    EXPECT_EQ(std::tuple(mark.idText, mark.numberA, mark.numberB), std::tuple(text, 1u, 2u));
    ExpectSurvivesDamage(disk);
}

TEST(Marks, TellAThinPoolWhoseRootLiesOnTheDisk)
{
    cMemberDisk disk = WithPartition(1000);
    // Root block 100 in blocks of 8 sectors lies at sector 800, inside the 1000 of the partition.
    // With 16 sectors it would be at 1600.
    disk.U32(32, 0x019C52BA).U64(48, 7).U64(320, 100).U32(336, 128).U32(340, 8);
    EXPECT_EQ(MarkOf<cLVM2ThinDBMD>(disk).value().transactionId, 7u);
    ExpectSurvivesDamage(disk);
    EXPECT_FALSE(MarkOf<cLVM2ThinDBMD>(disk.U32(340, 16)));
    // The block size is still 16 here, so 2^60 x 16 = 2^64 wraps to 0 in 64 bits and would look
    // like a valid place if the product were not guarded.
    EXPECT_FALSE(MarkOf<cLVM2ThinDBMD>(disk.U64(320, uint64_t{1} << 60)));
}

TEST(Marks, ReadStorageSpacesByItsVersion)
{
    const std::string a(16, 'a'), b(16, 'b'), c(16, 'c');
    cMemberDisk disk;
    disk.Text(0, "SPACEDB ").U16(8, 0x0100).Text(0x10, a + b + c).U8(0x5F, 5);
    auto mark = MarkOf<cStorServDBMD>(disk).value();
    EXPECT_EQ(std::tuple(mark.firstId, mark.secondId, mark.value), std::tuple(a, b, 5u));
    // Version 3 takes the ids one place further on (b and c) and its number from the block at
    // 4096. The 5 of version 1 is still at 0x5F and must be ignored.
    mark = MarkOf<cStorServDBMD>(disk.U16(8, 0x0300).Text(4096, "SDBC    ").U8(4096 + 0x4F, 6)).value();
    EXPECT_EQ(std::tuple(mark.firstId, mark.secondId, mark.value), std::tuple(b, c, 6u));
    ExpectSurvivesDamage(disk);
    EXPECT_FALSE(MarkOf<cStorServDBMD>(disk.U16(8, 0x0400)));
}

TEST(Marks, AreNotReadAgain)
{
    cMemberDisk blank;
    cPartTree tree;
    CreatePartTreeRoot(tree, blank);
    const sPartStart start{*tree.GetItems().front(), {}, blank};
    EXPECT_FALSE(DetectStorageSpacesDB(start) || ReadZFSLabel(start));
    start.item.record.SetExtension(std::make_unique<cStorServDBMD>());
    start.item.record.SetExtension(std::make_unique<cZFSComponentInfo>());
    // The disk is still blank, so both answers can only come from the extensions on the record.
    // The second extension must not displace the first.
    EXPECT_TRUE(DetectStorageSpacesDB(start) && ReadZFSLabel(start));
}

TEST(Marks, TellASymphonyVolumeWhoseTableFitsItsEntries)
{
    cMemberDisk disk;
    // The 9 at 0x48 of block 0 leads here. The 64 at 0x30 has to hold what 0x70 of block 0 asks
    // for, which is why 65 there loses the mark.
    disk.At(9).Text(0x20, "sixteen bytes id").U32(0x30, 64).At(0);
    disk.U64(0, 0x0342A10101).U32(8, 512).U64(0x40, 0x0343010701).U32(0x48, 9).U64(0x60, 0x0143030703);
    EXPECT_EQ(MarkOf<cSymhonySANInfo>(disk.U32(0x6C, 1).U32(0x70, 64)).value().id, "sixteen bytes id");
    ExpectSurvivesDamage(disk);
    EXPECT_FALSE(MarkOf<cSymhonySANInfo>(disk.U32(0x70, 65)));
}

TEST(Marks, ReadAnEvaHeaderInEitherOrder)
{
    cMemberDisk disk;
    // A little-endian 34 marks the reversed order, in which each group of four characters is
    // turned round: "dcba" reads as "abcd".
    auto mark =
        MarkOf<cHPEVASANInfo>(disk.Text(4, "DCSN").U32(8, 34).U64(0x2C, 2).Text(0x34, "dcbahgfe")).value();
    EXPECT_EQ(std::tuple(mark.id, mark.isReversed, mark.values[1]), std::tuple("abcdefgh", true, 2u));
    EXPECT_FALSE(MarkOf<cHPEVASANInfo>(disk.Text(4, "NSCD")));
    // 34 << 24 stores the bytes 00 00 00 22, a big-endian 34, which now agrees with "NSCD".
    mark = MarkOf<cHPEVASANInfo>(disk.U32(8, 34 << 24)).value();
    EXPECT_EQ(std::tuple(mark.id, mark.isReversed), std::tuple("dcbahgfe", false));
    ExpectSurvivesDamage(disk);
}

TEST(Marks, TellALeftHandVolumeByBothItsHeaders)
{
    cMemberDisk disk;
    // The byte order changes only after these writes: the header at block 100 is little-endian,
    // the one at block 0 big-endian.
    disk.At(100).U16(0, 3).U64(0x16, 900 * 512).U32(0x1E, 1024).isBigEndian = true;
    disk.At(0)
        .U64(0, 0xFEEDFACEFEEDFACE)
        .Text(28, "Süd")
        .U64(356, 1000 * 512)
        .U64(372, 100 * 512)
        .U32(404, 4096);
    const auto mark = MarkOf<cLeftHandSANInfo>(disk).value();
    EXPECT_EQ(mark.name, u"Süd");
    // Lengths are in sectors: 100 + 900 just fills the 1000 of the volume, so 999 is too short.
    // The offset is 1024 / 512 = 2.
    EXPECT_EQ(std::tuple(mark.blockSize, mark.length, mark.areaStart, mark.areaLength, mark.offsetInArea),
              std::tuple(4096u, 1000u, 100u, 900u, 2u));
    ExpectSurvivesDamage(disk);
    EXPECT_FALSE(MarkOf<cLeftHandSANInfo>(disk.U64(356, 999 * 512)));
}

TEST(Marks, ListTheVolumesOfAnSsdCache)
{
    cMemberDisk disk;
    disk.U64(0, 1).U32(8, 128).U32(12, 512).U32(16, 0xDEADBEEF).Text(160, "only");
    EXPECT_EQ(MarkOf<cSSDCacheInfo>(disk).value().volumes.at(0).name, "only");

    disk.U32(8, 2048).U32(44, 271).U32(48, 300);
    for (uint64_t i = 0; i < 271; ++i)
        disk.At(8, 136 * i).U32(0, 300 - i).Text(4, "v" + std::to_string(i));
    const auto last = MarkOf<cSSDCacheInfo>(disk).value().volumes.at(270);
    EXPECT_EQ(std::tuple(last.id, last.name), std::tuple(30u, "v270"));
    ExpectSurvivesDamage(disk);
    // The disk still stands at entry 270. Byte 135 is the last of its 136, so the name has no
    // terminator left.
    EXPECT_FALSE(MarkOf<cSSDCacheInfo>(disk.U8(135, 'x')));
    // 300 is already the id of entry 0.
    EXPECT_FALSE(MarkOf<cSSDCacheInfo>(disk.U8(135, 0).U32(0, 300)));
    EXPECT_FALSE(MarkOf<cSSDCacheInfo>(disk.U32(0, 30).At(0).U64(0, uint64_t{1} << 37)));
    EXPECT_TRUE(MarkOf<cSSDCacheInfo>(disk.U32(8, 128)));
}

TEST(Marks, JoinTheTwoDevicesOfAFusionDriveOnce)
{
    struct sDetector : cFileSystemDetector {
        bool DetectAndAttach(sPartRecord &record) override
        {
            // The new count itself is the result, so a record that is not empty counts as
            // detected.
            return sizes.emplace_back(record.GetBlockCount());
        }
        std::vector<uint64_t> sizes;
    } detector;
    cQRNLStorageManager storages(detector);
    for (const char *id : {"sixteen bytes  1", "sixteen bytes  0"})
        storages.AddStorage(cMemberDisk(1000).Text(32, "NXSB").U32(36, 4096).Text(1280, id).Clone());
    EXPECT_EQ(AssembleVirtualRaids(storages, {}).created, 1);
    EXPECT_EQ(detector.sizes, std::vector<uint64_t>{2000});
    cBaseIO &set = *storages.GetStorages().back().io;
    EXPECT_EQ(set.GetName(), u"APFS Fusion");
    uint8_t last = 0;
    // 1280 + 15 is the last byte of the id. It shows that the device with the lower id comes first
    // in the set, though it was added second.
    set.ReadBytes(&last, 1295, 1);
    EXPECT_EQ(last, '0');
}

} // namespace
} // namespace tessaro
