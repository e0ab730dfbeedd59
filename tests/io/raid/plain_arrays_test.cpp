/*
 * Checks the arrays without parity: members joined end to end, striped, mirrored, and mirrored in
 * stripes. As with the parity arrays, numbered blocks show whether each block comes from its right
 * place, and bad or missing members show where a read must stop or turn to a copy. Several tests
 * run with and without parallel reads, which must not change the result. Where threads matter, a
 * member records which of them read it.
 */
#include "io/raid/mirror_io.h"
#include "io/raid/span_io.h"
#include "io/raid/stripe_io.h"

#include "io/raid/arrays.h"

#include <mutex>
#include <thread>

namespace tessaro {
namespace {

TEST(Raid, OpensOnlyWhatCanBeAnArray)
{
    const cFailingIO disk(100);
    cNestedIOResourceChain members;
    cRaidJIO array;
    EXPECT_FALSE(array.Open(members, true));
    EXPECT_FALSE(array.Open(cNumberedDeviceResource(1), true));
    members.AddMember(disk);
    EXPECT_TRUE(array.Open(members, true));
    EXPECT_FALSE(array.Open(members, false)) << "its member is read-only";
    EXPECT_FALSE(cRaid0IO().OpenWithLayout(members, 8, false, true));
    // Slot 2 is filled while slot 1 is still empty, and a span can't tell how long the gap is.
    members.GetOrAddSlot(2) = {disk.Clone(), 0, 100};
    EXPECT_FALSE(array.Open(members, true)) << "a gap";
    members.GetOrAddSlot(1) = {disk.Clone(), 0, INT64_MAX};
    EXPECT_FALSE(array.Open(members, true)) << "a length that overflows";
    // The failed attempts leave no size behind from the open that succeeded before them.
    EXPECT_EQ(array.GetBlockCount(), 0);

    // The limit is kept between 1 and 2048 blocks.
    EXPECT_EQ(array.SetTransferLimit(0), 1u);
    EXPECT_EQ(array.SetTransferLimit(5000), 2048u);
}

TEST(Span, ReadsAndWritesAcrossItsMembers)
{
    sMembers disks(2, 110);
    // The first 10 blocks of disk 0 and the last 60 of disk 1 stay outside the array, so the span
    // has 100 + 50 blocks.
    disks.Number(0, 10, 100, 0);
    disks.Number(1, 0, 50, 100);
    const auto open = [](cRaidJIO &array, cBaseIO &first, cBaseIO &second) {
        cNestedIOResourceChain members;
        members.AddMember(first, 10);
        members.AddMember(second, 0, 50);
        return array.Open(members, first.IsReadOnly());
    };
    cRaidJIO array;
    ASSERT_TRUE(open(array, *disks.disks[0], *disks.disks[1]));
    ExpectWhole(array, 150);
    EXPECT_EQ(array.GetName(), u"JBOD (2 drives)");
    EXPECT_FALSE(array.IsRaidArray());
    EXPECT_TRUE(array.ContainsIO(*disks.disks[1]));
    const auto parts = array.GetPartsOf(0, 1);
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_TRUE(parts[0].device->IsSameSource(*disks.disks[0]) && parts[0].first == 10 &&
                parts[0].count == 100);

    disks.Bad(1) = {7};
    // Block 7 of the second disk is array block 107, so a read from 80 returns the 27 blocks 80 to
    // 106.
    EXPECT_EQ(NumbersRead(array, 80, 40), Numbers(80, 27));

    const std::vector<uint8_t> ones(2 * kBlockSize, 1);
    EXPECT_EQ(array.WriteBlocks(99, ones.data(), 2), 0u);
    for (cMemoryIO &content : disks.contents)
        content.SetReadOnly(false);
    // The span is opened again over the contents themselves, as writing needs members that allow
    // it.
    ASSERT_TRUE(open(array, disks.contents[0], disks.contents[1]));
    // The two blocks straddle the seam: 99 goes to block 109 of disk 0, behind its offset of 10,
    // and 100 to block 0 of disk 1.
    EXPECT_EQ(array.WriteBlocks(99, ones.data(), 2), 2u);
    EXPECT_TRUE(disks.Block(0, 109)[0] == 1 && disks.Block(1, 0)[511] == 1);
}

TEST(ThreadsOfRaid0, ReadUpToTheFirstBadBlock)
{
    for (const bool parallel : {false, true}) {
        sMembers members = Draw("012 345 678", 4);
        cRaid0IO array;
        ASSERT_TRUE(array.OpenWithLayout(members.Without(), 4, parallel, true));
        ExpectWhole(array, 36);
        // Block 6 of member 1 is block 2 of stripe 4, so array block 18. A read from 2 gets 16
        // blocks; one from 19 passes it by and ends with the array, after 17.
        members.Bad(1) = {6};
        EXPECT_EQ(NumbersRead(array, 2, 30), Numbers(2, 16));
        array.DisableParallelReads();
        EXPECT_EQ(NumbersRead(array, 19, 30), Numbers(19, 17));

        ASSERT_TRUE(array.SetMember(1, nullptr));
        EXPECT_EQ(NumbersRead(array, 0, 30), Numbers(0, 4)) << "the zeros of a placeholder are no data";
        std::vector<uint8_t> buffer(12 * kBlockSize);
        cBitMap map;
        map.Create(12, false);
        // With a map the read runs to its full count, and the clear bits tell which blocks are
        // filler: here 4 to 7, the stripe of the absent member.
        EXPECT_EQ(array.ReadBlocksAt(0, buffer.data(), 12, &map), 12u);
        EXPECT_TRUE(map.CountSetRun(0) == 4 && map.CountClearRun(4) == 4 && map.CountSetRun(8) == 4);
    }
}

TEST(Raid0, GoesOnOverTheLongerMembers)
{
    // The stripes of the second row have gone to the two longer members, and those of the third to the last.
    const std::tuple<eLongerMembers, const char *, int64_t> cases[] = {
        {eLongerMembers::Unused, "012 --- ---", 12},
        {eLongerMembers::InTurn, "012 -34 -56 --7", 32},
        {eLongerMembers::InTurnFromZero, "012 -43 -65 --7", 32},
    };
    for (const auto &[longer, picture, blocks] : cases) {
        const sMembers members = Draw(picture, 4);
        cNestedIOResourceChain unequal;
        for (size_t i = 0; i < 3; ++i)
            unequal.AddMember(*members.disks[i], 0, std::array{5, 12, 19}[i]);
        cRaid0IO array;
        ASSERT_TRUE(array.OpenWithLayout(unequal, 4, false, true, longer));
        ExpectWhole(array, blocks);
        EXPECT_EQ(array.MemberToArrayOffset(0, 8 * kBlockSize).status, longer == eLongerMembers::Unused
                                                                           ? cRaidIO::sArrayOffset::Data
                                                                           : cRaidIO::sArrayOffset::Nowhere);
    }
}

// Zeros, and the threads that read them.
struct cWatchedIO : cFailingIO {
    using cThreads = std::set<std::thread::id>;
    explicit cWatchedIO(std::shared_ptr<cThreads> seen) : cFailingIO(64), threads(std::move(seen)) {}
    // Clones share the set, so reads through copies that an array makes are recorded too.
    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cWatchedIO>(threads); }
    uint32_t ReadRange(int64_t, uint8_t *, uint32_t count, cBitMap *) override
    {
        // One lock for all instances, because they insert into the same set from several threads.
        static std::mutex guard;
        const std::lock_guard held(guard);
        threads->insert(std::this_thread::get_id());
        return count;
    }
    std::shared_ptr<cThreads> threads;
};

TEST(ThreadsOfRaid0, EndWithThoseOfTheArraysInside)
{
    const auto threads = std::make_shared<cWatchedIO::cThreads>();
    cNestedIOResourceChain disks;
    disks.AddMember(cWatchedIO(threads));
    disks.AddMember(cWatchedIO(threads));
    cRaid0IO inner, outer;
    ASSERT_TRUE(inner.OpenWithLayout(disks, 8, true, true));
    disks.AddMember(inner);
    ASSERT_TRUE(outer.OpenWithLayout(disks, 16, true, true));

    std::vector<uint8_t> buffer(48 * kBlockSize);
    // One row of the outer array takes 16 blocks from each member, and the inner array splits its
    // 16 into 8 and 8. That makes four disk reads, each expected on a thread of its own.
    EXPECT_EQ(outer.ReadBlocksAt(0, buffer.data(), 48), 48u);
    EXPECT_EQ(threads->size(), 4u);
    // Must reach the inner array as well, or its disks would still be read by threads other than
    // the caller's.
    outer.DisableParallelReads();
    threads->clear();
    EXPECT_EQ(outer.ReadBlocksAt(0, buffer.data(), 48), 48u);
    EXPECT_EQ(*threads, cWatchedIO::cThreads{std::this_thread::get_id()});
}

TEST(ThreadsOfRaid1, TakeEachBlockFromAMemberThatHasIt)
{
    for (const bool parallel : {false, true}) {
        sMembers members = Draw("000", 100);
        // Blocks 10 and 11 are bad on different members, so the array has to change members in the
        // middle of a transfer. Block 90 is bad on both that are present and ends the read.
        members.Bad(0) = {10, 50, 51, 90};
        members.Bad(2) = {11, 52, 90};
        cRaid1IO array;
        ASSERT_TRUE(array.OpenWithLayout(members.Without({1}), parallel, true, true));
        array.SetTransferLimit(16);
        EXPECT_EQ(NumbersRead(array, 0, 100), Numbers(0, 90));
        EXPECT_EQ(NumbersRead(array, 91, 100), Numbers(91, 9));

        ASSERT_TRUE(array.SetMember(1, members.disks[1].get()));
        ExpectWhole(array, 100);
        // Member 1 is the one without a bad block, and the array has come to prefer it.
        EXPECT_EQ(array.GetPreferredMember(), 1);
        EXPECT_FALSE(array.OpenWithLayout(members.Without({0, 1, 2}), parallel, true, true));
    }
}

TEST(Raid1E, ReadsWithoutAnyOneMember)
{
    for (const auto &[variant, picture] : {std::pair(eMirrorVariant::Offset, "012 201 345 534"),
                                           {eMirrorVariant::Adjacent, "001 122 334 455"},
                                           {eMirrorVariant::Adjacent, "0011 2233 4455"}}) {
        sMembers members = Draw(picture, 4);
        cRaid1EIO array;
        // The last round names a member that doesn't exist, so nothing is missing and the array
        // stays complete for the checks below.
        for (size_t missing = 0; missing <= members.disks.size(); ++missing) {
            SCOPED_TRACE(testing::Message() << picture << " without " << missing);
            ASSERT_TRUE(array.OpenWithLayout(members.Without({missing}), 4, variant, true));
            ExpectWhole(array, 24);
        }
        // The second copy of stripe 0 is on member 1 in each picture, but one row further down for
        // Offset. Blocks 0 and 1 have one good copy left, block 3 has none, so the read ends after
        // 3.
        const int64_t copy = variant == eMirrorVariant::Offset ? 4 : 0;
        members.Bad(0) = {0, 3};
        members.Bad(1) = {copy + 1, copy + 3};
        EXPECT_EQ(NumbersRead(array, 0, 24), Numbers(0, 3));
        // Two missing members are refused even in "0011 2233 4455", where members 0 and 2 hold
        // different stripes.
        EXPECT_FALSE(array.OpenWithLayout(members.Without({0, 2}), 4, variant, true));
    }
}

} // namespace
} // namespace tessaro
