/*
 * Tests three records of the free units of a volume: a bit map, a list of used ranges and a fake
 * that takes everything as free. Each is given its count of units, marked, searched and compared
 * in its saved form. NextFree of the bit map and the fake looks behind the given unit, that of the
 * ranges begins with the unit itself.
 */
#include "fs/core/space/free_space_providers.h"

#include "io/streams/mem_io_target.h"

#include <gtest/gtest.h>

#include <random>

namespace tessaro {
namespace {

using cBytes = std::vector<uint8_t>;

// Of a clone, so that those are tested too.
cBytes Saved(const cVFSFreeSpaceInfoProvider &provider)
{
    cMemIOTarget stream;
    EXPECT_TRUE(provider.Clone()->Save(stream));
    const auto buffer = stream.CopyToBuffer();
    return {buffer.begin(), buffer.end()};
}

TEST(FreeSpaceProviders, BitMapSearchesAfterAUnit)
{
    cBmpBasedFreeSpaceInfoProvider space;
    EXPECT_FALSE(space.Invert());
    ASSERT_TRUE(space.Init(10));
    space.MarkUsed(2, 2);
    space.MarkUsed(7, 1);
    EXPECT_EQ(space.GetFreeRun(2), (sUnitRun{4, 3}));
    EXPECT_EQ(space.NextFree(1), 4u);
    EXPECT_EQ(space.NextUsed(3), 7u);
    // If nothing used comes before the limit, the limit is the answer.
    EXPECT_EQ(space.NextUsed(3, 5), 5u);
    EXPECT_FALSE(space.NextFree(9) || space.NextUsed(7) || space.NextFree(UINT64_MAX));
    // Units 2, 3 and 7 are the bits 4 + 8 + 128 = 0x8C. Bits are saved in words of four bytes, so
    // the 33 units below need 8 bytes.
    EXPECT_EQ(Saved(space), (cBytes{1, 10, 0, 0, 0, 0, 0, 0, 0, 0x8C, 0, 0, 0}));

    cBmpBasedFreeSpaceInfoProvider full(true);
    ASSERT_TRUE(full.Init(33));
    EXPECT_FALSE(full.GetFreeRun(0));
    EXPECT_TRUE(full.Invert());
    EXPECT_EQ(full.GetFreeRun(0), (sUnitRun{0, 33}));
    EXPECT_EQ(Saved(full).size(), 1u + 8 + 8);
}

TEST(FreeSpaceProviders, RangesSearchFromAUnitOn)
{
    cTreeBasedFreeSpaceInfoProvider space;
    EXPECT_FALSE(space.Init(0));
    ASSERT_TRUE(space.Init(10));
    space.MarkUsed(4, 3);
    // This joins the range at 4, so a single range of 5 units from 2 is saved.
    space.MarkUsed(2, 2);
    EXPECT_EQ(space.NextFree(1), 1u);
    EXPECT_EQ(space.NextFree(2), 7u);
    EXPECT_EQ(space.NextUsed(3), 3u);
    EXPECT_EQ(space.NextUsed(0, 1), 1u);
    // The first free unit is 7, but a limit of 7 excludes it, so nothing is found.
    EXPECT_FALSE(space.NextFree(2, 7) || space.NextUsed(7) || space.Invert());
    EXPECT_EQ(space.GetFreeRun(8), (sUnitRun{8, 2}));
    EXPECT_EQ(Saved(space), (cBytes{10, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, // units, ranges
                                    2,  0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0}));
}

TEST(FreeSpaceProviders, RangesAgreeWithTheBitMapHoweverTheyOverlap)
{
    constexpr uint64_t kUnits = 200;
    std::mt19937_64 random(1);
    cTreeBasedFreeSpaceInfoProvider ranges;
    cBmpBasedFreeSpaceInfoProvider bits;
    ASSERT_TRUE(ranges.Init(kUnits) && bits.Init(kUnits));
    for (int round = 0; round < 60; ++round) {
        // Starts up to 204 and counts up to 19 allow empty runs and runs past the end at 200. The
        // fixed seed gives the same ones each time.
        const sUnitRun used{random() % (kUnits + 5), random() % 20};
        ranges.MarkUsed(used.first, used.count);
        bits.MarkUsed(used.first, used.count);
        for (uint64_t unit = 0; unit < kUnits + 2; ++unit) {
            ASSERT_EQ(ranges.IsUsed(unit), bits.IsUsed(unit)) << unit;
            ASSERT_EQ(ranges.AnyUsed(unit, 5), bits.AnyUsed(unit, 5)) << unit;
            ASSERT_EQ(ranges.GetFreeRun(unit), bits.GetFreeRun(unit)) << unit;
        }
    }
}

TEST(FreeSpaceProviders, FakeHasEverythingFree)
{
    cFakeFreeSpaceInfoProvider space;
    ASSERT_TRUE(space.Init(100));
    // Marking has no effect on the fake, as the searches below show.
    space.MarkUsed(0, 100);
    EXPECT_EQ(space.GetFreeRun(40), (sUnitRun{40, 60}));
    EXPECT_EQ(space.NextFree(98), 99u);
    EXPECT_FALSE(space.IsUsed(0) || space.GetFreeRun(100) || space.NextFree(99) || space.NextUsed(0));
    EXPECT_EQ(Saved(space), (cBytes{0, 100, 0, 0, 0, 0, 0, 0, 0}));
}

} // namespace
} // namespace tessaro
