/*
 * Checks what arrays with parity return when members are missing or have bad blocks. The tests
 * fill the members from a picture or by hand, open an array over them with some left out, and
 * compare the result with numbered blocks, so a stripe read from the wrong place shows as a wrong
 * number. A picture has one word for a row and one character in it for a member: a digit or letter
 * is the stripe's number, P and Q are parity, and a dash is space without data. Faults can be set
 * on members after the array is opened, and its next reads must meet them.
 */
#include "io/raid/adaptec_raid6_io.h"
#include "io/raid/raid3_io.h"
#include "io/raid/raid6_io.h"
#include "io/views/cached_io.h"

#include "io/raid/arrays.h"

#include <algorithm>
#include <random>

namespace tessaro {
namespace {

using enum eParityLayout;
using cBlocks = std::vector<int64_t>;

// None missing, each one, and each two.
std::set<std::set<size_t>> Losses(size_t members, size_t most)
{
    std::set<std::set<size_t>> losses = {{}};
    // When i equals j the set collapses to a single member, so one loop yields both single losses
    // and pairs. With most == 1 the inner loop ends after j == i; five members with most == 2 give
    // 1 + 5 + 10 = 16 sets.
    for (size_t i = 0; i < members; ++i)
        for (size_t j = i; j < (most == 2 ? members : i + 1); ++j)
            losses.insert({i, j});
    return losses;
}

TEST(GaloisField, GivesTheParityThatOthersCompute)
{
    const cGaloisField &field = cGaloisField::Get(ePolynomial::X11D);
    // An odd length, so that an implementation working in words or vectors has a tail to handle.
    std::vector<uint8_t> q(37);
    uint32_t column = 0;
    // The columns are weighed with 1, 2 and 4: 0x01 stays 0x01, 0x80 * 2 overflows and is reduced
    // to 0x1D, and 0xFF * 4 becomes 0xDB by way of 0xE3. Their XOR is 0xC7.
    for (const int byte : {0x01, 0x80, 0xFF})
        field.AddMultiple(q.data(), std::vector(37, uint8_t(byte)).data(), 37, field.PowerOfTwo(column++));
    EXPECT_EQ(q, std::vector<uint8_t>(37, 0xC7));
}

TEST(ThreadsOfRaid5, ReadEveryLayoutWithoutAnyOneMember)
{
    // The third value of a layout is the number of rows for which parity stays on one member, as
    // in "01P 23P 5P4 7P6 P89". The fourth shifts where it starts: -1 moves the first P of a right
    // layout from member 0 to the last one.
    const std::pair<sParityLayout, const char *> layouts[] = {
        {{LeftSymmetric, 4}, "012P 45P3 8P67 P9ab cdeP"},
        {{LeftAsymmetric, 4}, "012P 34P5 6P78 P9ab"},
        {{RightSymmetric, 4}, "P012 5P34 78P6 9abP"},
        {{RightAsymmetric, 4}, "P012 3P45 67P8 9abP"},
        {{ParityLast, 4}, "01P 23P"},
        {{LeftByTwo, 4}, "0123P 67P45 P89ab defPc jPghi"},
        {{LeftSymmetric, 4, 2}, "01P 23P 5P4 7P6 P89"},
        {{RightAsymmetric, 4, 1, -1}, "01P P23 4P5"},
    };
    for (const auto &[layout, picture] : layouts) {
        const sMembers members = Draw(picture, 4);
        const auto count = static_cast<int64_t>(members.disks.size());
        for (const auto &missing : Losses(members.disks.size(), 1)) {
            SCOPED_TRACE(picture + testing::PrintToString(missing));
            cRaid5IO array;
            // The third argument is true just for the loss of member 1, so each picture is read
            // with both of its values.
            ASSERT_TRUE(array.OpenWithLayout(members.Without(missing), layout, missing.contains(1), true));
            ExpectWhole(array, members.disks[0]->GetBlockCount() * (count - 1));
        }
    }
}

// Starts each test with four healthy members of 128 blocks, in two rows of 64-block stripes: array
// block 4 * 64 + n is block 64 + n of member 0.
class Raid5 : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(array.OpenWithLayout(members.Without(), {LeftSymmetric, 64}, false, true));
    }

    // Declared before the array, so that it is destroyed after it.
    sMembers members = Draw("012P 45P3", 64);
    cRaid5IO array;
};

TEST_F(Raid5, LosesOnlyWhatTwoMembersLackAtTheSamePlace)
{
    // Block 11 is bad on members 0 and 1, which costs array blocks 11 and 64 + 11. Block 70 is
    // block 6 of the second row, bad in stripe 4 and in the parity, so just 4 * 64 + 6 is lost.
    // The other bad blocks have three good partners and are rebuilt.
    members.Bad(0) = {1, 3, 5, 7, 9, 11, 63, 70};
    members.Bad(1) = {2, 4, 6, 8, 10, 11, 12};
    members.Bad(2) = {70}; // parity
    EXPECT_EQ(LostBlocks(array), (cBlocks{11, 64 + 11, 4 * 64 + 6}));
    EXPECT_EQ(LostBlocks(array, 5), (cBlocks{11, 64 + 11, 4 * 64 + 6}));
    EXPECT_EQ(array.MemberToArrayOffset(3, 0).status, cRaidIO::sArrayOffset::Parity);
    EXPECT_EQ(array.MemberToArrayOffset(4, 0).status, cRaidIO::sArrayOffset::Nowhere);

    cCachedIO cached(array.Clone());
    for (cBaseIO *io : std::initializer_list<cBaseIO *>{&array, &cached}) {
        // Without a map the read has to stop before the first lost block, so from 8 it returns
        // blocks 8, 9 and 10. The cached clone has to stop at the same place.
        EXPECT_EQ(NumbersRead(*io, 8, 8), Numbers(8, 3)) << "without a map nobody would know the filler";
        EXPECT_EQ(NumbersRead(*io, 12, 8), Numbers(12, 8));
    }
}

TEST_F(Raid5, RebuildsNothingFromWhatIsNotThere)
{
    ASSERT_TRUE(array.SetMember(2, nullptr)); // data of the first row, parity of the second
    // One member is missing already, so a second removal is refused and must leave the array as it
    // was.
    EXPECT_FALSE(array.SetMember(1, nullptr));
    // Block 5 of member 0 now lacks its partner on member 2, and so does the rebuilding of stripe
    // 2, which needs member 0: 5 and 128 + 5 are lost. In the second row member 2 held parity, so
    // only stripe 4 loses a block.
    members.Bad(0) = {5, 64 + 5};
    EXPECT_EQ(LostBlocks(array, 7), (cBlocks{5, 128 + 5, 4 * 64 + 5}));
    ASSERT_TRUE(array.SetMember(2, members.disks[2].get()));
    EXPECT_EQ(LostBlocks(array), cBlocks{});
}

TEST_F(Raid5, AsksEachMemberOnceAndSparesADeadOne)
{
    // Stripe 1 is now rebuilt from members 0, 2 and 3, whose blocks are partly wanted as data too.
    // Block 0 of member 0 serves array blocks 0 and 64 but may be requested just once.
    ASSERT_TRUE(array.SetMember(1, nullptr));
    EXPECT_EQ(LostBlocks(array, 10), cBlocks{});
    for (const auto &disk : members.disks)
        for (const auto &asked : disk->Requests().ofBlock)
            EXPECT_LE(asked, 1u);

    ASSERT_TRUE(array.SetMember(1, members.disks[1].get()));
    // The member is present but fails on each of its 128 blocks. The array has to give it up after
    // at most 12 failed requests and go on by parity, instead of waiting for an error at each
    // block.
    for (int64_t block = 0; block < 128; ++block)
        members.Bad(1).insert(block);
    EXPECT_EQ(LostBlocks(array), cBlocks{});
    EXPECT_LE(members.disks[1]->Requests().failed, 12);
}

// A smaller limit is raised, and the return value tells the limit that holds.
TEST_F(Raid5, AsksForEightBlocksAtLeast) { EXPECT_EQ(array.SetTransferLimit(1), 8u); }

TEST_F(Raid5, IsGoneWithItsSecondMember)
{
    members.disks[0]->Fails().isGone = true;
    EXPECT_FALSE(array.IsGone());
    EXPECT_EQ(LostBlocks(array), cBlocks{});
    members.disks[1]->Fails().isGone = true;
    EXPECT_TRUE(array.IsGone());
    uint8_t block[kBlockSize];
    // Even a map, which could mark the block as lost, doesn't turn a read of a gone array into a
    // success.
    cBitMap map;
    map.Create(1, false);
    EXPECT_EQ(array.ReadBlocksAt(0, block, 1, &map), 0u);
}

TEST_F(Raid5, RefusesWhatCannotBe)
{
    // Refused are a stripe of no blocks, one of 129 blocks on members that have 128, parity that
    // stays for 0 rows, and RightByTwo over these four members.
    for (const sParityLayout &layout :
         {sParityLayout{LeftSymmetric, 0}, {LeftSymmetric, 129}, {LeftSymmetric, 64, 0}, {RightByTwo, 64}})
        EXPECT_FALSE(cRaid5IO().OpenWithLayout(members.Without(), layout, false, true));
    EXPECT_FALSE(cRaid5IO().OpenWithLayout(members.Without({0, 3}), {LeftSymmetric, 64}, false, true));
    cRaid5IO other;
    // The same members in another layout give other data, so the two arrays must not count as one
    // source.
    ASSERT_TRUE(other.OpenWithLayout(members.Without(), {RightSymmetric, 64}, false, true));
    EXPECT_FALSE(other.IsSameSource(array));
}

TEST(Raid5WithScatteredBadSectors, LosesExactlyTheBlocksThatCannotBeRebuilt)
{
    // The seed is fixed and the standard defines the output of mt19937, so each run meets the same
    // bad sectors.
    std::mt19937 random(17);
    for (uint32_t round = 0; round < 60; ++round) {
        sMembers members = Draw("012P 45P3 8P67 P9ab", 16);
        // The damage grows from none in round 0 to 177 draws over 256 blocks in round 59, so the
        // rounds run from an intact array to one that is mostly beyond repair.
        for (uint32_t i = 0; i < 3 * round; ++i)
            members.Bad(random() % 4).insert(static_cast<int64_t>(random() % 64));
        cRaid5IO array;
        ASSERT_TRUE(array.OpenWithLayout(members.Without(), {LeftSymmetric, 16}, round % 2 == 0, true));

        cBlocks expected;
        for (int64_t block = 0; block < array.GetBlockCount(); ++block) {
            const auto place = array.MapToUnderlying(static_cast<uint64_t>(block) * kBlockSize).value();
            const auto isBad = [&](const auto &disk) {
                return disk->IsBad(static_cast<int64_t>(place.offset / kBlockSize));
            };
            // A block is lost when its own member is bad there and at least one other member is
            // bad at the same offset. The count includes the block's own member, hence more than
            // 1; a bad parity block counts like a bad data block.
            if (isBad(members.disks[static_cast<size_t>(place.member)]) &&
                std::ranges::count_if(members.disks, isBad) > 1)
                expected.push_back(block);
        }
        EXPECT_EQ(LostBlocks(array, 1 + round), expected) << round;
    }
}

TEST(Raid5OfHugeStripes, ReadsThemPieceByPiece)
{
    constexpr uint32_t kStripe = 100'000;
    cNestedIOResourceChain members;
    // Member 0 holds the whole range read here and is missing, so it is rebuilt as zeros XOR
    // numbers, which gives the numbers again. The sparse member spares the test from storing
    // 100,000 real blocks.
    members.AddPlaceholder();
    members.AddMember(*cMemoryIO::MakeSparse(kStripe * kBlockSize));
    members.AddMember(cFailingIO(kStripe)); // as parity of zeros and numbers
    cRaid5IO array;
    ASSERT_TRUE(array.OpenWithLayout(members, {ParityLast, kStripe}, false, true));
    EXPECT_EQ(NumbersRead(array, 43'680, 20), Numbers(43'680, 20));
    EXPECT_EQ(NumbersRead(array, kStripe - 5, 5), Numbers(kStripe - 5, 5));
}

TEST(Raid3, LosesEveryBlockThatHasBytesInABadSector)
{
    for (const uint32_t unit : {1u, 16u, 256u}) {
        sMembers members(4, 10);
        std::vector<uint8_t> data(30 * kBlockSize);
        for (size_t block = 0; block < 30; ++block)
            FillNumberedBlock(&data[block * kBlockSize], static_cast<int64_t>(block));
        // Deals the bytes out in units to three members and XORs each into member 3 as parity.
        // With a unit of 16, byte 100 lies in unit 6 and goes to member 0 at 6 / 3 * 16 + 4 = 36.
        // The XOR relies on members that start as zeros.
        for (size_t at = 0; at < data.size(); ++at)
            for (const size_t member : {at / unit % 3, size_t{3}})
                members.Block(member, 0)[at / unit / 3 * unit + at % unit] ^= data[at];

        cRaid3IO array;
        ASSERT_TRUE(array.OpenWithLayout(members.Without({3}), unit, false, true));
        array.SetTransferLimit(4);
        ExpectWhole(array, 30);
        members.Bad(0) = {5};
        // With parity missing, nothing can replace block 5 of member 0. Three array blocks share
        // it, except for units of 256 bytes: there it holds just units 30 and 33, which lie in
        // blocks 15 and 16.
        EXPECT_EQ(LostBlocks(array), unit == 256 ? (cBlocks{15, 16}) : (cBlocks{15, 16, 17}));
        // Units of 3, 48 or 768 bytes don't divide a block evenly.
        EXPECT_FALSE(array.OpenWithLayout(members.Without(), unit * 3, false, true));
    }
}

// One way to compute P and Q, with the factors by which the test itself weighs each data stripe
// when it fills the members.
struct sRaid6Case {
    sParityLayout layout;
    sRaid6Coding coding;
    const char *picture;
    std::vector<uint8_t> q; // by the member, or by the place of the stripe in its row
    std::vector<uint8_t> p = {1, 1, 1, 1, 1};
};

TEST(Raid6, ReadsEveryLayoutWithoutAnyTwoMembers)
{
    using enum eCoefficientIndex;
    using enum eCoefficientSource;
    const sRaid6Case cases[] = {
        {{LeftSymmetric, 2}, {}, "012PQ 45PQ3 8PQ67 PQ9ab QcdeP", {1, 2, 4}},
        {{LeftAsymmetric, 2}, {.index = AmongData}, "012PQ 34PQ5 6PQ78 PQ9ab QcdeP", {1, 2, 4}},
        {{RightSymmetric, 2, 1, 3}, {.source = Linear}, "012PQ Q345P PQ678", {1, 2, 3}},
        {{RightAsymmetric, 2}, {.index = Member}, "PQ012 3PQ45 67PQ8", {1, 2, 4, 8, 16}},
        {{ParityLast, 2}, {.isPBeforeQ = false, .source = Table}, "012QP 345QP", {0x65, 0xBA, 0xBC}},
        {{LeftByTwo, 2}, {.polynomial = ePolynomial::X14D}, "012PQ 5PQ34 Q678P", {1, 2, 4}},
        {{RightByTwo, 2},
         {.index = AmongData, .source = TwoTables},
         "PQ012 34PQ5 Q678P",
         {3, 7, 15},
         {2, 6, 14}},
        {{LeftSymmetric, 2, 2}, {.source = Given, .given = {9, 200, 77}}, "012PQ 345PQ 78PQ6", {9, 200, 77}},
    };
    for (const sRaid6Case &test : cases) {
        // Stripe 4 has place 4 % 3 = 1 in its row. In "3PQ45" it lies on member 3, so under Member
        // its factor for Q is q[3] = 8 instead of q[1].
        const auto weigh = [&](size_t member, size_t unit) {
            const size_t index = test.coding.index == Member ? member : unit % 3;
            return std::pair(test.p[index], test.q[index]);
        };
        // Drawn with the polynomial of the case, since products in another field would give a Q
        // that the array can't use.
        sMembers members = Draw(test.picture, 2, weigh, static_cast<int>(test.coding.polynomial));
        cRaid6IO array;
        for (const auto &missing : Losses(5, 2)) {
            SCOPED_TRACE(test.picture + testing::PrintToString(missing));
            ASSERT_TRUE(
                array.OpenWithLayout(members.Without(missing), test.layout, test.coding, false, true));
            ExpectWhole(array, members.disks[0]->GetBlockCount() * 3);
        }
    }
}

TEST(Raid6, LosesOnlyWhatThreeMembersLack)
{
    sMembers members = Draw("012PQ", 8, [](size_t member, size_t) { return std::pair(1, 1 << member); });
    // Member 0 is left out below, so two further bad members at one place are too many. That
    // happens at block 2 (member 1 and Q) and block 7 (member 1 and P), and costs stripes 0 and 1
    // a block each: 2, 10, 7 and 15. Blocks 1, 3 and 4 lack two members and are rebuilt.
    members.Bad(1) = {1, 2, 7};
    members.Bad(3) = {3, 7};
    members.Bad(4) = {2, 4};
    cRaid6IO array;
    ASSERT_TRUE(array.OpenWithLayout(members.Without({0}), {LeftSymmetric, 8}, {}, false, true));
    EXPECT_EQ(LostBlocks(array), (cBlocks{2, 7, 10, 15}));

    EXPECT_FALSE(array.OpenWithLayout(members.Without({0, 1, 2}), {LeftSymmetric, 8}, {}, false, true));
    EXPECT_FALSE(array.OpenWithLayout(members.Without(), {LeftSymmetric, 8, 1, -5}, {}, false, true));
    EXPECT_FALSE(array.OpenWithLayout(members.Without(), {LeftSymmetric, 8}, {.family = 1}, false, true));
}

TEST(Raid5EE, TakesNothingFromItsSpare)
{
    sMembers members = Draw("01-P 3-P2 -P45", 4);
    cAdaptecRaid5EEIO array;
    ASSERT_TRUE(array.OpenRaid5EE(members.Without({0}), LeftSymmetric, 4));
    ExpectWhole(array, 24);
    // Member 0 is missing, so bad block 1 of member 1 costs stripe 1 its own block 5 and stripe 0
    // the rebuilding of block 1. Block 2 of member 2 lies in the spare and costs nothing.
    members.Bad(1) = {1};
    members.Bad(2) = {2};
    EXPECT_EQ(LostBlocks(array), (cBlocks{1, 5}));
    EXPECT_FALSE(array.OpenRaid5EE(members.Without({0, 1}), LeftSymmetric, 4));
}

TEST(AdaptecRaid6, MapsItsDataAndNotItsParity)
{
    sMembers members(6, 12);
    // Each member has 4 data blocks and then 2 of parity in every 6. Run 7 goes to member 1 at
    // block 6 with numbers 28 to 31. The parity is left without numbers, so reading it as data
    // would show.
    for (size_t run = 0; run < 12; ++run)
        members.Number(run % 6, run / 6 * 6, 4, run * 4);
    cRaid6AIO array;
    ASSERT_TRUE(array.OpenWithLayout(members.Without(), 2, true));
    ExpectWhole(array, 48);
    EXPECT_EQ(array.MemberToArrayOffset(0, 4 * kBlockSize).status, cRaidIO::sArrayOffset::Parity);
}

TEST(AdaptecRaid6, RebuildsWhereItKnowsTheRelations)
{
    for (size_t count = 4; count <= 16; ++count) {
        const sMembers zeros(count, 8);
        std::vector<uint8_t> buffer(16 * 8 * kBlockSize);
        for (const auto &missing : Losses(count, 2)) {
            cRaid6AIO array;
            ASSERT_TRUE(array.OpenWithLayout(zeros.Without(missing), 1, true));
            // The read asks for 128 blocks, at least as many as any of these arrays holds, so an
            // intact one returns its full size. Zeros satisfy XOR parity without any preparation.
            // For 9 to 13, 15 and 16 members the array still opens with a loss, but the read must
            // fall short instead of passing off filler as data.
            EXPECT_EQ(array.ReadBlocksAt(0, buffer.data(), 16 * 8) == array.GetBlockCount(),
                      count <= 8 || count == 14 || missing.empty())
                << count << testing::PrintToString(missing);
        }
    }
}

} // namespace
} // namespace tessaro
