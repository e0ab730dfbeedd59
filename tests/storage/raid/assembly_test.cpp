/*
 * Checks how arrays are recognised and put together from their member disks, both from images of
 * real arrays and from superblocks written by cMemberDisk. A typical test adds disks to the
 * storage manager, calls Assemble, compares the counts it returns and then looks at Last(), the
 * newest storage. The fixture is also the detector that the manager asks about file systems, so
 * its fields record what would be mounted and supply the evidence of volumes. The
 * CreateArrayFromInfo tests skip recognition and build arrays straight from a description, and the
 * last test damages metadata at random.
 */
#include "storage/raid/assembly.h"

#include "base/checksums.h"
#include "base/text/format.h"
#include "io/raid/raid6_io.h"
#include "storage/raid/member_disk.h"
#include "support/damage_rounds.h"
#include "support/failing_io.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>

namespace tessaro {
namespace {

// It passes itself to the manager as the detector. DetectAndAttach notes each device it is offered
// and declines it, while the two const methods answer from the test's fields and from a toy volume
// format.
class Assembly : public testing::Test, public cFileSystemDetector {
protected:
    bool DetectAndAttach(sPartRecord &record) override
    {
        mounted.push_back(record.GetIO());
        return false;
    }

    // Volumes beside the members, on the disks with these bytes.
    std::vector<uint64_t> SampleUsedBlocks(const sPartRecord &record, uint64_t,
                                           uint32_t madeAfter) const override
    {
        // With the default of UINT32_MAX a volume counts as newer than any array; a lower value
        // makes it older than the array, and then it is no evidence.
        if (volumesMadeAt < madeAfter)
            return {};
        // The manager holds clones, so a disk is known by the address of its bytes and not by that
        // of its object. Other devices look up null and have no used blocks.
        const auto *disk = dynamic_cast<const cDiskWithSerial *>(record.GetIO());
        const auto found = usedByVolumes.find(disk ? disk->Span().data() : nullptr);
        return found == usedByVolumes.end() ? std::vector<uint64_t>() : found->second;
    }

    // A volume has a folder in every eighth block, which holds its number.
    bool CountObjects(sPartRecord &record, uint64_t &count) const override
    {
        // Block 8 * i must start with 0 or with i + 1: block 16 with 0 or 3. A wrong number means
        // that stripes are out of place, and the whole volume is refused.
        for (int64_t i = 0; i < record.GetIO()->GetBlockCount() / 8; ++i) {
            uint8_t block[kBlockSize];
            const bool isRead = record.GetIO()->ReadBlocksAt(8 * i, block, 1) == 1;
            if (!isRead || (block[0] != 0 && block[0] != i + 1))
                return false;
            count += block[0] != 0;
        }
        return true;
    }

    // The manager gets a clone, so a temporary may be passed.
    void Add(const cBaseIO &disk) { storages.AddStorage(disk.Clone()); }
    sAssemblyStats Assemble(bool allowIncomplete = false)
    {
        return AssembleVirtualRaids(storages, {.allowIncomplete = allowIncomplete});
    }
    // Call it only while the newest storage is an array: if a plain disk was added last, the cast
    // throws std::bad_cast.
    cRaidIO &Last() { return dynamic_cast<cRaidIO &>(*storages.GetStorages().back().io); }

    std::vector<const cBaseIO *> mounted;
    std::map<const uint8_t *, std::vector<uint64_t>> usedByVolumes;
    uint32_t volumesMadeAt = UINT32_MAX;
    // Declared last, so that it is built after the fields that the detector's methods use and
    // destroyed before them.
    cQRNLStorageManager storages{*this};
};

// An image set with its real members first and the others behind them, so that bit i of a mask can
// stand for member i.
struct sRealArray {
    const char *image;
    uint32_t members;
    uint32_t others; // a spare, a stale member
    // Holds whichever members are gone; arrays of mirrors may survive more, but not in each case.
    int mayLack;
    uint32_t kibibytes; // at the start of the volume that was written to it, and their sum
    uint32_t crc;
};
// Other tests take rows 2 and 6 by their index, so the order matters.
constexpr sRealArray kRealArrays[] = {
    {"md-raid1-1.0", 2, 0, 1, 320, 0xB61D4BD5},  {"md-raid5", 4, 2, 1, 960, 0x7B07998D},
    {"md-raid5-0.90", 4, 2, 1, 960, 0x802D71F4}, {"md-raid6", 5, 0, 2, 960, 0xC9375975},
    {"md-raid10", 3, 0, 1, 384, 0xB75A42F8},     {"intel-raid1", 2, 1, 1, 320, 0xB0BD1EB4},
    {"intel-raid5", 4, 2, 1, 960, 0xD5975A34},   {"ddf-raid6", 5, 0, 2, 960, 0x10A33404},
    {"ddf-raid10", 4, 0, 1, 640, 0x17378EE8},
};

TEST_F(Assembly, ReadsWhatLinuxWroteInAnyOrderAndWithMembersMissing)
{
    std::mt19937 random(1);
    for (const sRealArray &real : kRealArrays) {
        const std::vector<cDiskWithSerial> disks = OpenMembers(real.image, real.members + real.others);
        // Each set bit is a missing member. A RAID 5 of four gives 1 + 4 = 5 rounds, a RAID 6 of
        // five 1 + 5 + 10 = 16. The spare and the stale member have no bit and are present in all
        // rounds.
        for (uint32_t missing = 0; missing < 1u << real.members; ++missing) {
            if (std::popcount(missing) > real.mayLack)
                continue;
            SCOPED_TRACE(testing::Message() << real.image << " without the members " << missing);
            std::vector<const cBaseIO *> present;
            for (size_t i = 0; i < disks.size(); ++i)
                if ((missing >> i & 1) == 0)
                    present.push_back(&disks[i]);
            std::ranges::shuffle(present, random);
            storages.Clear();
            for (const cBaseIO *disk : present)
                Add(*disk);

            const bool hasTwoLevels = real.image == std::string_view("ddf-raid10"); // one disk each is enough
            EXPECT_EQ(Assemble().incomplete > 0, missing != 0 && !hasTwoLevels);
            // The second call makes what the first left as incomplete. If that was nothing it must
            // add nothing, for the count below covers both calls.
            Assemble(true);
            // Two mirrors and the stripe set over them make 3.
            ASSERT_EQ(storages.GetStorages().size() - present.size(), hasTwoLevels ? 3u : 1u);
            std::vector<uint8_t> bytes(real.kibibytes * 1024);
            EXPECT_TRUE(Last().ReadBytesExact(bytes.data(), 0, real.kibibytes * 1024));
            EXPECT_EQ(ComputeCrc32(bytes), real.crc);
        }
    }
}

TEST_F(Assembly, MountsTheArrayAndNoneOfItsPieces)
{
    for (const auto &[image, count] : {std::pair("md-raid5-0.90", 6), {"ddf-raid10", 4}}) {
        mounted.clear();
        for (const cDiskWithSerial &disk : OpenMembers(image, size_t(count)))
            Add(disk);
        Assemble();
        // The comparison is exact: neither a member, nor a spare, nor one of the two inner mirrors
        // of the DDF set may be offered for mounting.
        EXPECT_EQ(mounted, std::vector<const cBaseIO *>{&Last()}) << image;
    }
}

TEST_F(Assembly, PutsAMemberThatTurnsUpIntoItsArray)
{
    const std::vector<cDiskWithSerial> disks = OpenMembers("md-raid5", 6);
    // Disk 5 is none of the four members, so only two of them are there, and a RAID 5 needs three.
    for (const size_t i : {5, 0, 2})
        Add(disks[i]);
    EXPECT_EQ(Assemble(true), (sAssemblyStats{.incomplete = 1}));
    Add(disks[3]);
    EXPECT_EQ(Assemble(true), (sAssemblyStats{.created = 1}));
    // Keep the reference: after the next Add the newest storage is a disk, and Last() would throw.
    // The array is completed in place, so the reference also shows the update.
    const cRaidIO &array = Last();
    EXPECT_EQ(array.GetName(), u"workshop:data");
    EXPECT_TRUE(array.IsMissing(1));
    EXPECT_EQ(Assemble(true), sAssemblyStats{});

    Add(disks[1]);
    EXPECT_EQ(AssembleVirtualRaids(storages, {.fillMissing = false}), sAssemblyStats{});
    EXPECT_EQ(Assemble(), (sAssemblyStats{.updated = 1}));
    EXPECT_TRUE(!array.HasMissingMembers() && array.ContainsIO(disks[1]) && !array.ContainsIO(disks[5]));
}

TEST_F(Assembly, TellsAMemberThatFailedFromOneThatMissedTheLastUpdate)
{
    for (const auto &[events, hasFailed] : {std::pair(7u, false), {7u, true}, {8u, true}}) {
        storages.Clear();
        Add(cMemberDisk().Md("md", 1, 2, 0, 800).U64(200, events).U32(220, 2).U16(258, 1));
        // Offset 200 holds the count of events, and the table from 256 on the roles; 0xFFFE marks
        // a failed disk there. Lagging by one event, 7 against 8, does not shut member 0 out, but
        // the mark in the other's table does, even when the counts are equal.
        Add(cMemberDisk().Md("md", 1, 2, 1, 800).U64(200, 8).U32(220, 2).U16(258, hasFailed ? 0xFFFE : 0));
        EXPECT_EQ(Assemble(true).created, 1);
        EXPECT_EQ(Last().IsMissing(0), hasFailed);
    }
}

TEST_F(Assembly, ReadsTwoMembersWithParityOrCopiesAsTheMirrorThatTheyAre)
{
    // With two members the parity of a single data block is that block itself. Layout 0x102 of
    // level 10 means two near copies and one far, which on two disks is a mirror, too.
    for (const auto &[level, layout] : {std::pair(4, 0u), {5, 2u}, {10, 0x102u}}) {
        storages.Clear();
        for (const uint32_t role : {0, 1})
            Add(cMemberDisk().Md("md", level, 2, role, 800).U32(76, layout).At(16).Text(0, "data"));
        EXPECT_EQ(Assemble(), (sAssemblyStats{.created = 1})) << level;
        EXPECT_EQ(Last().GetRaidLevel(), eRaidLevel::Raid1);
        uint8_t start[4];
        EXPECT_TRUE(Last().ReadBytesExact(start, 0, 4));
        EXPECT_TRUE(cByteView(start).StartsWith("data"));
    }
}

// Each empty partition may be the half that each mirror lacks.
TEST_F(Assembly, ReadsNoMoreOfADiskBecauseItClaimsToHoldManyHalvesOfMirrors)
{
    constexpr uint32_t kPairs = 60, kBlocks = 512;
    cMemberDisk disk(1000 + 2 * kPairs * kBlocks);
    // A GPT header whose table starts at block 2: 120 entries of 128 bytes fill 30 blocks, well
    // before the first partition at block 1000.
    disk.At(1).Text(0, "EFI PART").U64(24, 1).U64(72, 2).U32(80, 2 * kPairs).U32(84, 128);
    for (uint32_t i = 0; i < 2 * kPairs; ++i) {
        const uint64_t first = 1000 + i * kBlocks;
        disk.At(2, 128 * i).Text(0, "any type").U64(32, first).U64(40, first + kBlocks - 1);
        // Even partitions hold one half of a mirror each and odd ones stay empty, so 60 mirrors
        // meet 60 candidates.
        if (i % 2 == 0)
            disk.Md(FormatText("md%u", i), 1, 2, 0, 400, first).U32(220, 2).U16(258, 1);
    }
    cFailingIO counted(disk.Clone());
    Add(counted);
    // Taken after Add, so that only the requests of assembling count.
    const int before = counted.Requests().all;
    Assemble();
    EXPECT_LT(counted.Requests().all - before, 20'000) << "3,600 pairs, of which each takes hundreds";
}

TEST_F(Assembly, TakesNoFailedDiskIntoARaid10WhenItsTwinIsGone)
{
    std::vector<cDiskWithSerial> disks = OpenMembers("ddf-raid10", 4);
    const std::span<uint8_t> first = disks[0].Span();
    // The last block holds the DDF anchor, which names the block of the primary header in
    // big-endian order.
    const uint64_t header = cByteView(first).U64Be(first.size() - kBlockSize + 96) * kBlockSize;
    // Disk 1, the twin of disk 0, is left out. At first disk 0 alone serves as its mirror, which
    // makes two mirrors and the stripe set. In the second round its metadata is older than that of
    // disks 2 and 3, so only their mirror is made.
    for (const int arrays : {3, 1}) {
        storages.Clear();
        for (const size_t i : {0, 2, 3})
            Add(disks[i]);
        EXPECT_EQ(Assemble().created, arrays);
        --first[header + 43]; // how often the metadata of all disks was written
    }
}

TEST_F(Assembly, TakesFromTheOthersWhatAMemberFailedToWrite)
{
    const auto mirror = [](uint32_t role, std::string_view text) {
        cMemberDisk disk = cMemberDisk().Md("md", 1, 2, role, 800).U16(258, 1);
        // The data starts at block 16, so the text goes into blocks 5 and 7 of the array. At(8)
        // goes back to the superblock, where the offsets written by the caller belong.
        return disk.At(16 + 5).Text(0, text).Text(1024, text).At(8);
    };
    // An entry of the bad block log has the first block above bit 10 and the length below it: 21
    // << 10 | 1 is one block at 21, which is block 5 of the array.
    constexpr uint64_t kBlock21 = 21 << 10 | 1;
    // Feature bit 8 announces the log, which is 1 block long and lies 2 blocks behind the
    // superblock, at 8 + 2 = 10. An entry of all ones ends it.
    Add(mirror(0, "old").U32(8, 8).U16(186, 1).U32(188, 2).At(10).U64(0, kBlock21).U64(8, UINT64_MAX));
    EXPECT_EQ(Assemble(true).created, 1);
    // Bound now, while the array is the newest storage; the mirror's other half is added behind it
    // later.
    const auto textAt = [&array = Last()](uint64_t block) {
        std::array<uint8_t, 3> bytes{};
        // The result is left unchecked: bytes that were not read stay zero, which the check of
        // block 5 expects.
        array.ReadBytesExact(bytes.data(), block * kBlockSize, 3);
        return std::string(cByteView(bytes).Text());
    };
    EXPECT_EQ(textAt(7), "old") << "the log says nothing of it";
    EXPECT_EQ(textAt(5), std::string(3, '\0')) << "it cannot be read";
    Add(mirror(1, "new"));
    EXPECT_EQ(Assemble().updated, 1);
    EXPECT_EQ(textAt(5), "new");
}

TEST_F(Assembly, TakesTheLongerOfTwoImagesOfADisk)
{
    const cMemberDisk whole = cMemberDisk().Md("md", 0, 2, 1, 800);
    for (const bool isFirst : {false, true}) {
        storages.Clear();
        // Only 400 blocks long, though its superblock claims 800 of data, for the same role as the
        // whole disk.
        const cMemberDisk cut = cMemberDisk(400).Md("md", 0, 2, 1, 800);
        Add(isFirst ? cut : whole);
        Add(isFirst ? whole : cut);
        Add(cMemberDisk().Md("md", 0, 2, 0, 800));
        EXPECT_EQ(Assemble().created, 1);
        EXPECT_TRUE(Last().ContainsIO(whole) && !Last().ContainsIO(cut));
    }
}

TEST_F(Assembly, LeavesOutAMemberWhoseDiskHoldsAnotherVolume)
{
    const sRealArray &real = kRealArrays[2];
    for (const size_t former : {0, 2}) {
        std::vector<cDiskWithSerial> disks = OpenMembers(real.image, real.members + real.others);
        std::ranges::fill(disks[former].Span().first(64 * kBlockSize), uint8_t{0xAA});
        // The volume on the former disk uses blocks that were just overwritten and no longer fit
        // the parity. Blocks 200 and 300 of disk 1 still fit, so it must stay, or two members
        // would be missing and nothing could be made.
        usedByVolumes = {{disks[former].Span().data(), {0, 1, 40}}, {disks[1].Span().data(), {200, 300}}};
        storages.Clear();
        for (const cDiskWithSerial &disk : disks)
            Add(disk);
        EXPECT_EQ(Assemble().created, 1);
        EXPECT_TRUE(Last().IsMissing(static_cast<int32_t>(former)));
        std::vector<uint8_t> bytes(real.kibibytes * 1024);
        EXPECT_TRUE(Last().ReadBytesExact(bytes.data(), 0, real.kibibytes * 1024));
        EXPECT_EQ(ComputeCrc32(bytes), real.crc);

        // An array over an old volume, and never synchronised.
        volumesMadeAt = 1'000'000'000;
        storages.Clear();
        for (const cDiskWithSerial &disk : disks)
            Add(disk);
        EXPECT_EQ(Assemble().created, 1);
        EXPECT_FALSE(Last().HasMissingMembers());
        volumesMadeAt = UINT32_MAX;
    }
}

TEST_F(Assembly, TakesNoMemberFromThePartitionsOfAStaleMirror)
{
    cMemberDisk stale, fresh;
    for (cMemberDisk *disk : {&stale, &fresh}) {
        const bool isFresh = disk == &fresh;
        // Data offset 0 and the superblock at block 8176 let the mirror begin at block 0. Hence
        // both disks show the same partition table, and the same member of "span" in it. With 1
        // event against 9, the first one is stale.
        disk->Md("mirror", 1, 2, isFresh, 8064, 8168).U64(128, 0).U64(144, 8176).U64(200, isFresh ? 9 : 1);
        // An MBR with one partition of 1000 blocks at block 64, where the member of "span" is
        // written below.
        disk->At(0).U8(450, 0xFD).U32(454, 64).U32(458, 1000).U16(510, 0xAA55);
        Add(disk->Md("span", -1, 2, 0, 800, 64));
    }
    Add(cMemberDisk().Md("span", -1, 2, 1, 800));
    EXPECT_EQ(Assemble().created, 1);
    EXPECT_TRUE(Last().ContainsIO(fresh) && !Last().ContainsIO(stale));
}

TEST_F(Assembly, MountsNoPieceOfAnIntelSetWhoseSerialNumbersAreNotKnown)
{
    for (cDiskWithSerial &disk : OpenMembers("intel-raid5", 6)) {
        // Intel's metadata names the disks by serial number; with this path the disk no longer
        // offers the one it is listed under.
        disk.SetPath(disk.GetSourceId());
        Add(disk);
    }
    EXPECT_EQ(Assemble(true), sAssemblyStats{});
    EXPECT_EQ(mounted.size(), 1u); // the spare
}

TEST_F(Assembly, FindsAnIntelMemberWithoutMetadataByThatOfTheOthers)
{
    const sRealArray &real = kRealArrays[6];
    for (const char left : {'\0', 'x'}) {
        const std::vector<cDiskWithSerial> disks = OpenMembers(real.image, real.members + real.others);
        // Two zeroed blocks look as if the metadata was lost; any other content means that
        // somebody wrote there, and the disk is left alone.
        std::ranges::fill(disks[0].Span().last(2 * kBlockSize), static_cast<uint8_t>(left));
        storages.Clear();
        // A decoy of the same size, added first, so that size and order alone cannot give the
        // right answer.
        Add(cMemberDisk(disks[0].Span().size() / kBlockSize, u"a blank disk of another"));
        for (const cDiskWithSerial &disk : disks)
            Add(disk);
        const bool isLost = left == '\0';
        EXPECT_EQ(Assemble().created, isLost) << "something else was written there";
        // Last() is reached only if an array was made; otherwise a disk is the newest storage and
        // the cast would throw.
        EXPECT_TRUE(!isLost || (Last().ContainsIO(disks[0]) && !Last().HasMissingMembers()));
    }
}

TEST_F(Assembly, TakesNoDiskBackFromWhichIntelsMetadataWasWiped)
{
    class cRealDisk : public cDiskWithSerial {
    public:
        using cDiskWithSerial::cDiskWithSerial;
        explicit cRealDisk(const cDiskWithSerial &disk) : cDiskWithSerial(disk) {}
        // Add stores a clone, and without this override it would lose the type and with it the
        // kind of a real device.
        std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cRealDisk>(*this); }
        eIOKind GetIOKind() const override { return eIOKind::NamedDevice; }
    };
    const std::vector<cDiskWithSerial> disks = OpenMembers("intel-raid5", 6);
    std::ranges::fill(disks[0].Span().last(2 * kBlockSize), uint8_t{0}); // a GPT ends in zeros there, too
    for (const cDiskWithSerial &disk : disks)
        Add(cRealDisk(disk));
    // The test before takes a disk image back after the same loss; a real device is not taken.
    EXPECT_EQ(Assemble().created, 0);
}

TEST_F(Assembly, FindsALinuxMemberWithoutItsSuperblockByItsContents)
{
    for (const char *image : {"md-raid5", "md-raid5-0.90"}) {
        const std::vector<cDiskWithSerial> disks = OpenMembers(image, 6);
        const std::span<uint8_t> member = disks[2].Span();
        const uint64_t blocks = member.size() / kBlockSize;
        const bool isOld = image[8] == '-'; // its last block says which disk it is
        // A 0.90 superblock takes 8 blocks, 128 blocks before the end rounded down to 128. With
        // 2048 blocks it starts at 1920, and its last block is 1920 + 7 = 2048 - 121.
        const uint64_t lost = isOld ? blocks / 128 * 128 - 121 : 8;
        std::ranges::fill(member.subspan(lost * kBlockSize, kBlockSize), uint8_t{0});
        const auto assemble = [&] {
            storages.Clear();
            // A blank disk of the same size competes for the place.
            Add(cMemberDisk(blocks));
            for (const cDiskWithSerial &disk : disks)
                Add(disk);
            return Assemble().created;
        };
        EXPECT_EQ(assemble(), 1) << image;
        EXPECT_TRUE(Last().ContainsIO(disks[2]) && !Last().HasMissingMembers()) << image;
        std::ranges::fill(member.first(member.size() / 2), uint8_t{7});
        // Where the superblock lies in the first half, the fill has just written over it. Zeros
        // again leave the contents as the only reason to refuse the disk.
        std::ranges::fill(member.subspan(lost * kBlockSize, kBlockSize), uint8_t{0});
        EXPECT_EQ(assemble(), 0) << image << ": it has been put to another use";
    }
}

TEST_F(Assembly, TakesNoDiskIntoAStripeSetThatOnlyMayBelongToIt)
{
    // Members of 800 blocks with a folder in each stripe of 8.
    const auto member = [](uint32_t place, bool hasSuperblock = true) {
        cMemberDisk disk;
        // Row 2 of place 1 writes 8 into block 32. In the array this is stripe 3 * 2 + 1 = 7, at
        // block 56, where CountObjects expects 7 + 1.
        for (uint32_t row = 0; row < 20; ++row)
            disk.At(16 + 8 * row).U8(0, 3 * row + place + 1);
        // All three carry the same table of roles, and the device number at offset 160 picks the
        // entry that holds for this disk.
        if (hasSuperblock)
            disk.Md("set", 0, 3, 0, 800).U32(160, place).U32(220, 3).U16(258, 1).U16(260, 2);
        return disk;
    };
    const cMemberDisk blank, lost = member(1, false), ofAnother = member(2, false);
    cMemberDisk inUse = member(1, false), clone = member(1, false);
    // Block 8 is where the superblock would be. Its contents fit the place otherwise.
    inUse.At(8).U8(0, 1);
    const struct {
        std::vector<const cMemberDisk *> beside;
        bool isFound;
        const char *why;
    } cases[] = {{{&blank, &ofAnother, &lost}, true, "its contents tell"},
                 {{&blank}, false, "it is blank"},
                 {{&ofAnother}, false, "its contents are not those of the place"},
                 {{&inUse}, false, "something else stands in place of the superblock"},
                 {{&lost, &clone}, false, "there are two"}};
    for (const auto &[beside, isFound, why] : cases) {
        storages.Clear();
        Add(member(0));
        Add(member(2));
        for (const cMemberDisk *disk : beside)
            Add(*disk);
        // Even with incomplete arrays allowed, a stripe set cannot do without place 1, so it is
        // made only if the disk for it was found.
        EXPECT_EQ(Assemble(true).created, isFound) << why;
        EXPECT_TRUE(!isFound || Last().ContainsIO(lost));
    }
}

TEST_F(Assembly, KeepsTwoBrokenMirrorsApart)
{
    Add(cMemberDisk().Md("one", 1, 2, 0, 800));
    EXPECT_EQ(Assemble(true).created, 1);
    Add(cMemberDisk().Md("two", 1, 2, 1, 800));
    // They fill different roles, but the names differ: a second array is created, and the first is
    // not updated.
    EXPECT_EQ(Assemble(true), (sAssemblyStats{.created = 1}));
}

TEST_F(Assembly, MakesNothingOfWhatDoesNotFit)
{
    Add(cMemberDisk().Md("count", 0, 2, 0, 800));
    Add(cMemberDisk().Md("count", 0, 3, 1, 800));
    Add(cMemberDisk().Md("huge", 1, 5000, 0, 800));
    for (const uint32_t role : {0, 1, 2}) {
        Add(cMemberDisk().Md("unknown layout", 5, 3, role, 800).U32(76, 4));
        Add(cMemberDisk().Md("reshaping", 5, 3, role, 800).U32(8, 4));
        Add(cMemberDisk().Md("no chunk", 5, 3, role, 800).U32(88, 0));
        // Roles count from 0, so 3 is out of range for three members, and nobody has role 0.
        Add(cMemberDisk().Md("beyond", 0, 3, role + 1, 800));
        // Complete in itself; jbodOnly is what keeps it from being made.
        Add(cMemberDisk().Md("a stripe set", 0, 3, role, 800));
    }
    EXPECT_EQ(AssembleVirtualRaids(storages, {.allowIncomplete = true, .jbodOnly = true}),
              (sAssemblyStats{.rejected = 3, .incomplete = 1}));
}

TEST_F(Assembly, FindsArraysInsideArraysDownToALimit)
{
    cMemberDisk disk;
    // Data starts 16 blocks behind the start of an array, so each level begins where the data of
    // the one before begins, and ends with it: 16 + 8000 = 32 + 7984.
    for (uint64_t level = 0; level < 30; ++level)
        disk.Md("level " + std::to_string(level), 1, 2, 0, 8000 - 16 * level, 16 * level);
    Add(disk);
    EXPECT_EQ(Assemble(true).created, 16);
}

TEST_F(Assembly, WaitsForAMemberThatIsAnArrayItself)
{
    // The first half of "a mirror" lies in the data of "inner" and appears only once that is
    // assembled. Made too early, "a mirror" would lack this half, for incomplete arrays are
    // allowed.
    Add(cMemberDisk().Md("inner", 1, 2, 0, 4000).Md("a mirror", 1, 2, 0, 800, 16));
    Add(cMemberDisk().Md("inner", 1, 2, 1, 4000));
    Add(cMemberDisk().Md("a mirror", 1, 2, 1, 800));
    EXPECT_EQ(Assemble(true), (sAssemblyStats{.created = 2}));
    EXPECT_FALSE(Last().HasMissingMembers());
}

TEST(CreateArrayFromInfo, MakesEveryLevel)
{
    cNestedIOResourceChain members;
    for (int i = 0; i < 4; ++i)
        members.AddMember(cFailingIO(64));
    using enum eSoftRaidLevel;
    // Four members of 64 blocks: Span adds them up to 256, one parity leaves 192, and the levels
    // that give up half leave 128. For DedicatedParity, a stripe of 16 bytes, less than a block,
    // gives RAID3, and one of 512 gives RAID5.
    const std::tuple<eSoftRaidLevel, uint32_t, std::u16string, int64_t> levels[] = {
        {Span, 0, u"JBOD", 256},
        {DedicatedParity, 16, u"RAID3", 192},
        {DedicatedParity, 512, u"RAID5", 192},
        {OffsetMirror, 4096, u"RAID 1E", 128},
        {Raid5EE, 4096, u"RAID5EE", 128},
        {AdaptecRaid6, 4096, u"Adaptec RAID6", 128},
    };
    cPartSoftRAIDInfo info;
    // A record in which nothing was set yields no array.
    EXPECT_FALSE(CreateArrayFromInfo(members, info, false));
    for (const auto &[level, stripeBytes, name, blocks] : levels) {
        info.level = level;
        info.stripeBytes = stripeBytes;
        const std::unique_ptr<cRaidIO> array = CreateArrayFromInfo(members, info, false);
        ASSERT_TRUE(array);
        EXPECT_EQ(array->GetName(), name + u" (4 drives)");
        EXPECT_EQ(array->GetBlockCount(), blocks);
    }
}

TEST(CreateArrayFromInfo, PlacesTheParityAsTheRecordSays)
{
    cNestedIOResourceChain members;
    for (int i = 0; i < 5; ++i)
        members.AddMember(cFailingIO(64));
    using enum eSoftRaidLayout;
    // The third column is what must come out. RightByTwo exists only for RAID 6 here; for RAID 5
    // it ends up as LeftSymmetric.
    const std::tuple<eSoftRaidLevel, eSoftRaidLayout, eParityLayout> layouts[] = {
        {eSoftRaidLevel::Raid5, LeftAsymmetric, eParityLayout::LeftAsymmetric},
        {eSoftRaidLevel::Raid5, LeftByTwo, eParityLayout::LeftByTwo},
        {eSoftRaidLevel::Raid5, Raid5ParityLast, eParityLayout::ParityLast},
        {eSoftRaidLevel::Raid5, RightByTwo, eParityLayout::LeftSymmetric},
        {eSoftRaidLevel::Raid6, LeftByTwo, eParityLayout::LeftByTwo},
        {eSoftRaidLevel::Raid6, Raid6ParityLast, eParityLayout::ParityLast},
        {eSoftRaidLevel::Raid6, RightByTwo, eParityLayout::RightByTwo},
    };
    cPartSoftRAIDInfo info;
    info.coefficientIndex = eSoftRaidIndex::AfterQ;
    for (const auto &[level, layout, kind] : layouts) {
        info.level = level;
        info.layout = layout;
        cRaid5IO raid5;
        cRaid6IO raid6;
        const bool isRaid5 = level == eSoftRaidLevel::Raid5;
        ASSERT_TRUE(isRaid5 ? raid5.OpenWithLayout(members, {kind, 1}, false, true)
                            : raid6.OpenWithLayout(members, {kind, 1}, {}, false, true));
        // The cast gives both branches a common type, so that the reference binds to the opened
        // array itself.
        const cRaidIO &expected = isRaid5 ? static_cast<cRaidIO &>(raid5) : raid6;
        EXPECT_TRUE(CreateArrayFromInfo(members, info, false)->HasSameLayout(expected))
            << int(level) << ' ' << int(layout);
    }
}

// The bytes that say something, in the blocks that are read to recognise a member.
std::vector<size_t> FindMetadata(const cDiskWithSerial &disk)
{
    // Building the partition tree reads whatever recognition needs, and the wrapper counts the
    // requests for each block.
    cFailingIO watched(disk.Clone());
    cPartTree tree;
    cPartTreeBuilder(tree).BuildPartitionTree(watched);
    std::vector<size_t> places;
    for (size_t block = 0; block < watched.Requests().ofBlock.size(); ++block) {
        // Blocks 9 to 4095 are left out even if they were read.
        const bool isData = block > 8 && block < 4096;
        if (watched.Requests().ofBlock[block] == 0 || isData)
            continue;
        // The remainder by 255 is 0 for both 0x00 and 0xFF, so bytes of mere filling are skipped.
        for (size_t at = block * kBlockSize; at < (block + 1) * kBlockSize; ++at)
            if (disk.Span()[at] % 255 != 0)
                places.push_back(at);
    }
    return places;
}

TEST_F(Assembly, SurvivesDamagedMetadata)
{
    std::mt19937 random(1);
    for (const sRealArray &real : kRealArrays) {
        const std::vector<cDiskWithSerial> disks = OpenMembers(real.image, real.members + real.others);
        const std::vector<size_t> places = FindMetadata(disks[0]);
        for (int round = DamageRounds(40); round > 0; --round) {
            // Up to 3 bytes further on, so that zeros beside the telling bytes are hit, too; the
            // cap keeps it on the disk.
            const size_t at =
                std::min(places[random() % places.size()] + random() % 4, disks[0].Span().size() - 1);
            // From 1 to 255, never 0, so the byte is sure to change.
            const auto flip = static_cast<uint8_t>(1 + random() % 255);
            storages.Clear();
            for (const cDiskWithSerial &disk : disks) {
                // The same byte changes on all disks, so the members may still agree with each
                // other on the wrong value.
                disk.Span()[at] ^= flip;
                Add(disk);
            }
            Assemble(true);
            uint8_t buffer[16 * kBlockSize];
            // Reading the end of each storage tries out the sizes that damaged metadata led to. No
            // result is checked: the test is passed by getting through.
            for (const sStorage &storage : storages.GetStorages())
                storage.io->ReadBlocksAt(storage.io->GetBlockCount() - 16, buffer, 16);
            // The same XOR once more restores the byte, so each round starts from intact images.
            for (const cDiskWithSerial &disk : disks)
                disk.Span()[at] ^= flip;
        }
    }
}

} // namespace
} // namespace tessaro
