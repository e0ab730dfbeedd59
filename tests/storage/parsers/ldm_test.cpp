/*
 * Builds the Logical Disk Manager database of a Windows dynamic disk in memory and checks which
 * partitions and volumes are found through it. The fixture writes a private header, two tables of
 * contents and a database with records for two disks. Tests then append volumes, components and
 * partitions, which refer to each other by number, and damage or move single structures. Results
 * are compared as lines such as "163+100 0 1:1/2": start, length and type, then
 * level:place/members for a piece of a volume. At sets the block from which later writes to that
 * disk count, so the order of these calls matters.
 */
#include "parsed_disk.h"

#include "storage/raid/assembly.h"
#include "support/failing_io.h"

namespace tessaro {
namespace {

struct cNoDetector : cFileSystemDetector {
    bool DetectAndAttach(sPartRecord &) override { return false; }
};

// The disk with the number 1 of a group. Its partitions count from block 63.
class Ldm : public testing::Test {
protected:
    // kDatabase lies 17 blocks into the configuration because the tables of contents below give 17
    // as the start of "config". Both must change together.
    static constexpr uint64_t kConfig = 3000, kDatabase = kConfig + 17, kSlots = 40;
    static constexpr const char *kGuid = "00112233-4455-6677-8899-aabbccddeeff";

    Ldm()
    {
        // The database stores its numbers with the high byte first. Fields of a partition table
        // are little-endian, so the tests write them as single bytes or as text.
        disk_.isBigEndian = true;
        PutHeader(6);
        for (const uint64_t contents : {kConfig + 1, kConfig + 2}) {
            disk_.At(contents).Text(0, "TOCBLOCK").Text(0x24, "config").U64(0x2E, 17).U64(0x36, 50);
            disk_.Text(0x46, "log");
        }
        // The count includes the four 128-byte slots that this 512-byte block fills itself, hence
        // 4 + 40 for 40 record slots.
        disk_.At(kDatabase).Text(0, "VMDB").U32(4, 4 + kSlots).U32(8, 128).U32(12, 512);
        for (uint64_t i = 0; i < kSlots; ++i)
            disk_.At(kDatabase + 1, 128 * i).Text(0, "VBLK");
        Put(0x34, 0, 1, Text(kGuid));
        // Disk 2 has its identity as 16 raw bytes. 'x' is 0x78, which gives the 78787878-... that
        // some tests write into the header of a second disk.
        Put(0x44, 0, 2, std::string(16, 'x'));
    }

    // Leaves the base of disk_ at this header, so a following disk_.U8(0, 0) spoils the signature
    // just written.
    void PutHeader(uint64_t block)
    {
        disk_.At(block)
            .Text(0, "PRIVHEAD")
            .Text(0x30, kGuid)
            .U64(0x11B, 63)
            .U64(0x12B, kConfig)
            .U64(0x133, 100);
    }

    static std::string Gap(size_t length) { return std::string(length, '\0'); }
    static std::string Text(const std::string &text) { return static_cast<char>(text.size()) + text; }
    static std::string Word(int value) { return {static_cast<char>(value >> 8), static_cast<char>(value)}; }
    static std::string Number(int value) { return Text(Word(value)); }

    // The parts of a long record are put last one first.
    void Put(char type, char flags, int number, const std::string &fields, const std::string &name = "n")
    {
        const std::string data = Number(number) + Text(name) + fields;
        const std::string record =
            Gap(2) + flags + type + Gap(2) + Word(static_cast<int>(data.size())) + data;
        // A slot of 128 bytes has 16 of its own and 112 for the record, rounded up here. A volume
        // with a name of 200 characters takes 284 bytes: (284 + 111) / 112 = 3 slots.
        const uint64_t parts = (record.size() + 111) / 112;
        for (uint64_t part = parts; part-- > 0;) {
            // The number of the record also ties its parts together. A test may not use more than
            // kSlots slots, since the database header does not count those behind them.
            disk_.At(kDatabase + 1, 128 * usedSlots_++).U32(8, static_cast<uint64_t>(number)).U16(12, part);
            disk_.U16(14, parts).Text(16, record.substr(112 * part, 112));
        }
    }
    void PutVolume(int number, const std::string &name = "n")
    {
        Put(0x51, 0x02, number,
            Text("gen") + Text("") + Gap(21) + Number(1) + Gap(16) + Number(0) + Gap(5) +
                std::string(16, 'V') + Text("E:"),
            name);
    }
    // Type 2 lines its partitions up one after another, 1 stripes them and 3 is RAID5. The last
    // two set flag 0x10 and add two numbers: the stripe size, 128 blocks or 65536 bytes, and the
    // columns.
    void PutComponent(int number, int volume, char type, int children)
    {
        Put(0x32, type == 2 ? 0 : 0x10, number,
            Text("ACTIVE") + type + Gap(4) + Number(children) + Gap(16) + Number(volume) + Gap(1) +
                (type == 2 ? "" : Number(128) + Number(children)));
    }
    // The block "first" counts from 63, while "offset" is the place inside the component. The
    // column is written even when it is 0.
    void PutPartition(int number, int component, int disk, int first, int offset = 0, char column = 0)
    {
        Put(0x33, 0x08, number,
            Gap(18) + Word(first) + Gap(6) + Word(offset) + Number(100) + Number(component) + Number(disk) +
                Text({column}));
    }

    cMemberDisk disk_;
    uint64_t usedSlots_ = 0;
};

TEST_F(Ldm, GivesThePartitionsOfThisDiskTheirPlaces)
{
    for (const int volume : {10, 20, 30, 40, 50})
        PutVolume(volume);
    PutComponent(11, 10, 2, 1); // simple
    PutPartition(12, 11, 1, 0);
    PutComponent(21, 20, 2, 2); // spanned, not in the order of the numbers
    // The offset decides the place: with 100 this one comes second, although its number is lower
    // and it lies first on the disk, at 63 + 100 = 163.
    PutPartition(22, 21, 1, 100, 100);
    PutPartition(23, 21, 1, 200, 0);
    PutComponent(31, 30, 2, 1); // mirrored
    PutComponent(32, 30, 2, 1);
    // Lies on disk 2 and is not listed here, but its component still takes place 0 of the mirror,
    // which leaves place 1 to partition 34.
    PutPartition(33, 31, 2, 300);
    PutPartition(34, 32, 1, 300);
    PutComponent(41, 40, 1, 3); // striped
    PutPartition(42, 41, 1, 400, 0, 2);
    PutComponent(51, 50, 3, 3); // RAID5
    PutPartition(52, 51, 1, 500, 0, 1);
    PutPartition(60, 99, 1, 600); // of no component

    const sParsedDisk parsed(disk_);
    ASSERT_EQ(parsed.Describe(), (cLines{"63+100 0", "163+100 0 1:1/2", "263+100 0 1:0/2", "363+100 0 3:1/2",
                                         "463+100 0 2:2/3", "563+100 0 6:1/3"}));
    EXPECT_EQ(parsed.Find<cPartSoftRAIDInfo>(5)->arrayName, u"Dynamic volume E: (RAID5)");
    EXPECT_EQ(parsed.Find<cPartSoftRAIDInfo>(5)->arrayId, std::string(16, 'V'));
    EXPECT_EQ(parsed.Find<cPartSoftRAIDInfo>(5)->stripeBytes, 65536u);
    ExpectSurvivesDamage(disk_);
}

TEST_F(Ldm, IsFoundInsideAMirrorThroughItsMbr)
{
    PutVolume(10);
    PutComponent(11, 10, 2, 1);
    PutPartition(12, 11, 1, 0);
    disk_.At(0).U8(450, 0x42).U8(454, 63).U8(458, 50).U16(510, 0x55AA);
    cMemberDisk member(8192 + 16);
    std::ranges::copy(disk_.Span(), member.Span().begin() + 16 * kBlockSize);
    EXPECT_EQ(LeavesOf(member.Md("md", 1, 2, 0, 8192)), cLines{"79+100 0"});
}

TEST_F(Ldm, MirrorsTheSpansOfAVolumeThatWasExtended)
{
    PutVolume(10);
    PutComponent(11, 10, 2, 2);
    PutComponent(12, 10, 2, 1);
    PutPartition(13, 11, 1, 0);
    PutPartition(14, 12, 1, 100);
    PutPartition(15, 11, 1, 200, 100);
    // The inner level comes first: block 63 is span 0 of 2 in component 11, and that component is
    // half 0 of the mirror.
    EXPECT_EQ(LeavesOf(disk_), (cLines{"63+100 0 1:0/2 3:0/2", "163+100 0 3:1/2", "263+100 0 1:1/2 3:0/2"}));
}

TEST_F(Ldm, JoinsARecordOfSeveralSlotsAndFindsTheLastHeader)
{
    PutVolume(10, std::string(200, 'Q'));
    PutComponent(11, 10, 1, 2);
    PutPartition(12, 11, 1, 0);
    disk_.At(6).U8(0, 0);
    PutHeader(2081);
    const sParsedDisk parsed(disk_);
    ASSERT_EQ(parsed.Describe(), cLines{"63+100 0 2:0/2"});
    EXPECT_EQ(parsed.Find<cPartSoftRAIDInfo>()->arrayName, u"Dynamic volume E: (Stripe)");
}

TEST_F(Ldm, IsNoLongerInUseBehindATableWithoutItsTypeOfPartition)
{
    PutVolume(10);
    PutComponent(11, 10, 2, 1);
    PutPartition(12, 11, 1, 0);
    disk_.At(0).U8(450, 7).U8(454, 100).U8(458, 50).U16(510, 0x55AA);
    EXPECT_EQ(LeavesOf(disk_), cLines{"100+50 7"});
    EXPECT_EQ(LeavesOf(disk_.U8(450, 0x42)), cLines{"63+100 0"});

    const std::string_view dynamic = "\xA0\x60\x9B\xAF\x31\x14\x62\x4F\xBC\x68\x33\x11\x71\x4A\x69\xAD";
    // A GPT without an entry of the right type also means that the old database is out of use,
    // though its header in block 6 is intact.
    disk_.U8(450, 0xEE).Text(512, "EFI PART");
    EXPECT_NE(LeavesOf(disk_), cLines{"63+100 0"});
    EXPECT_EQ(LeavesOf(disk_.Text(1024 + 128, dynamic)), cLines{"63+100 0"});
}

TEST_F(Ldm, IsFoundByTheHeadersAtTheEndWhenTheFirstWasOverwritten)
{
    PutVolume(10);
    PutComponent(11, 10, 2, 1);
    PutPartition(12, 11, 1, 0);
    disk_.At(6).Text(0, "GRUB    ");
    for (const uint64_t copy : {8000, 8191}) {
        PutHeader(copy);
        disk_.At(0).U8(450, 0x42).U8(454, 63).U8(458, 50).U16(510, 0x55AA);
        EXPECT_EQ(LeavesOf(disk_), cLines{"63+100 0"});
        // Without a valid partition table the headers at the end do not count, and the disk is one
        // leaf.
        EXPECT_EQ(LeavesOf(disk_.U16(510, 0)), cLines{"0+8192 32764"}) << "the disk was formatted since";
        disk_.At(copy).U8(0, 0);
    }
}

TEST_F(Ldm, IsFoundBehindTheSystemPartitionOfAGpt)
{
    PutVolume(10);
    PutComponent(11, 10, 2, 1);
    PutPartition(12, 11, 1, 0);
    disk_.At(6).U8(0, 0).At(0).U8(450, 0xEE).U16(510, 0x55AA).Text(512, "EFI PART");
    disk_.Text(1024, "\xAA\xC8\x08\x58\x8F\x7E\xE0\x42\x85\xD2\xE1\xE9\x04\x34\xCF\xB3");
    disk_.Text(1024 + 40, std::string{'\x58', '\x1B', 0, 0, 0, 0, 0, 0}); // up to block 7000
    disk_.Text(1024 + 128, "\xA0\x60\x9B\xAF\x31\x14\x62\x4F\xBC\x68\x33\x11\x71\x4A\x69\xAD");
    for (const uint64_t header : {7000 - 191, 7000}) {
        PutHeader(header);
        EXPECT_EQ(LeavesOf(disk_), cLines{"63+100 0"});
        // The base is still the header that PutHeader wrote, so this removes it and the next round
        // has only its own.
        disk_.U8(0, 0);
    }
}

TEST_F(Ldm, GivesADiskThatItDoesNotKnowNoPlaceInAVolume)
{
    PutVolume(10);
    PutComponent(11, 10, 1, 2);
    PutPartition(12, 11, 1, 0, 0, 0);
    PutPartition(13, 11, 2, 0, 0, 1);
    // The changed first digit matches neither disk record. Both partitions are then listed, with
    // place 2 of 2, one past the valid places 0 and 1.
    EXPECT_EQ(LeavesOf(disk_.At(6).Text(0x30, "f")), (cLines{"63+100 0 2:2/2", "63+100 0 2:2/2"}));
}

TEST_F(Ldm, LeavesOutADiskThatWasAwayForATransaction)
{
    cNoDetector detector;
    PutVolume(10);
    PutComponent(11, 10, 2, 1);
    PutComponent(12, 10, 2, 1);
    PutPartition(13, 11, 1, 0);
    PutPartition(14, 12, 2, 0);
    cMemberDisk other(8192, u"other");
    other.isBigEndian = true;
    std::ranges::copy(disk_.Span(), other.Span().begin());
    other.At(6).Text(0x30, "78787878-7878-7878-7878-787878787878");
    other.At(kDatabase).U64(0x75, 8).U64(0x7D, 8);

    // Being behind in the committed number alone is no reason to drop a disk. It is stale once the
    // begun number is behind as well, as with 7 and 7 against 8 and 8.
    for (const auto &[committed, begun, isStale] :
         {std::tuple(8u, 8u, false), {7u, 8u, false}, {7u, 7u, true}}) {
        cQRNLStorageManager storages(detector);
        storages.AddStorage(disk_.At(kDatabase).U64(0x75, committed).U64(0x7D, begun).Clone());
        storages.AddStorage(other.Clone());
        ASSERT_EQ(AssembleVirtualRaids(storages, {.allowIncomplete = true}).created, 1);
        const auto &mirror = dynamic_cast<const cRaidIO &>(*storages.GetStorages().back().io);
        EXPECT_EQ(mirror.IsMissing(0), isStale);
        EXPECT_FALSE(mirror.IsMissing(1));
    }
}

TEST_F(Ldm, ListsItsPartitionsThoughPartsOfTheDatabaseAreLost)
{
    PutVolume(10);
    PutComponent(11, 10, 2, 1);
    PutPartition(12, 11, 1, 0);
    PutVolume(20);
    PutComponent(21, 20, 1, 3);
    PutPartition(22, 21, 1, 100);
    const cLines whole = {"63+100 0", "163+100 0 2:0/3"};
    ASSERT_EQ(LeavesOf(disk_), whole);
    // In turn the second table of contents, the database header and a block of unused slots are
    // lost. The records stand in the two blocks behind the header, four slots in each.
    for (const uint64_t block : {kConfig + 2, kDatabase, kDatabase + 8}) {
        cFailingIO worn(disk_.Clone());
        worn.Fails().badBlocks = {static_cast<int64_t>(block)};
        EXPECT_EQ(LeavesOf(worn), whole) << block;
    }
}

TEST_F(Ldm, TakesLostRecordsFromAnotherDiskOfTheGroup)
{
    PutVolume(10);
    PutComponent(11, 10, 1, 2);
    PutPartition(12, 11, 1, 0, 0, 0);
    PutPartition(13, 11, 2, 0, 0, 1);
    cMemberDisk other(8192, u"other");
    std::ranges::copy(disk_.Span(), other.Span().begin());
    other.At(6).Text(0x30, "78787878-7878-7878-7878-787878787878");
    // This block holds slots 0 to 3: both disks, the volume and the component. The copy for the
    // other disk was taken before and keeps them.
    disk_.At(kDatabase + 1).Text(0, std::string(kBlockSize, '\0')); // all but the partitions
    EXPECT_EQ(LeavesOf(disk_), cLines{"0+8192 32764"}) << "a piece of a stripe set is no volume";

    cNoDetector detector;
    cQRNLStorageManager storages(detector);
    storages.AddStorage(disk_.Clone());
    storages.AddStorage(other.Clone());
    EXPECT_EQ(AssembleVirtualRaids(storages, {}).created, 1);
}

TEST_F(Ldm, MakesNothingOfADatabaseThatCannotBe)
{
    for (const uint64_t slotSize : {0, 32, 96, 1024})
        EXPECT_FALSE(sParsedDisk(disk_.At(kDatabase).U32(8, slotSize)).isWhole) << slotSize;
    EXPECT_TRUE(sParsedDisk(disk_.U32(8, 128)).isWhole);
    // Asks for one block of four slots more than the constructor signed.
    EXPECT_FALSE(sParsedDisk(disk_.U32(4, 4 + kSlots + 4)).isWhole); // slots without their signature
    EXPECT_FALSE(sParsedDisk(disk_.U32(4, 0xFFFFFFFF)).isWhole);
}

} // namespace
} // namespace tessaro
