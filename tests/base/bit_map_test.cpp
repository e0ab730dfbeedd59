/*
 * Checks the bit maps with worked numbers and with 20000 random rounds against a plain vector of
 * bits. A window, cSubBitMap, writes through to the map it lies on, so one model serves both.
 * Places beyond the end are allowed: writes there change nothing, tests give false and runs stop
 * at the end. cInvBitMap differs in both respects, as it counts from the highest bit and reads as
 * set beyond its end.
 */
#include "base/bit_map.h"
#include "base/inv_bit_map.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace tessaro {
namespace {

TEST(BitMap, SetsAndCountsRunsAcrossWords)
{
    cBitMap map;
    ASSERT_TRUE(map.Create(70, false));
    map.SetRange(30, 40, true);
    EXPECT_EQ(map.CountSetRun(30), 40u);
    // The second argument is the place to stop at, not a length: 35 - 30 = 5. For AnySet it is a
    // length, so (0, 30) ends at bit 29 and (0, 31) takes in the set bit 30.
    EXPECT_EQ(map.CountSetRun(30, 35), 5u);
    EXPECT_EQ(map.CountClearRun(0), 30u);
    EXPECT_FALSE(map.AnySet(0, 30));
    EXPECT_TRUE(map.AnySet(0, 31));
    EXPECT_FALSE(map.TestBit(70));
}

// Every operation against a plain vector of bits, on a map and on a window of it.
TEST(BitMap, AgreesWithABitAtATime)
{
    constexpr uint64_t kSize = 300;
    constexpr uint64_t kWindow = 37;
    // A fixed seed, so a failure comes back at the same round.
    std::mt19937_64 random(1);
    cBitMap whole;
    ASSERT_TRUE(whole.Create(kSize, false));
    // Bits 37 to 236 of the map. The odd start makes the bytes and words of the window fall across
    // those of the map.
    cSubBitMap window(whole, kWindow, 200);
    std::vector<bool> model(kSize);

    for (int round = 0; round < 20000; ++round) {
        const bool inWindow = random() % 2 == 0;
        cBitMap &map = inWindow ? window : whole;
        const uint64_t shift = inWindow ? kWindow : 0;
        const uint64_t size = map.GetSize();
        // Up to 9 places past the end are tried as well.
        const uint64_t first = random() % (size + 10);
        // One time in eight a number of full 64 bits, for which first + count may overflow.
        const uint64_t count = random() % 8 == 0 ? random() : random() % 150;
        const bool value = random() % 2 == 0;

        map.SetRange(first, count, value);
        // Written as a difference because i - first cannot overflow.
        for (uint64_t i = first; i < size && i - first < count; ++i)
            model[shift + i] = value;

        const uint64_t from = random() % (size + 10);
        const uint64_t limit = random() % 4 == 0 ? cBitMap::kToTheEnd : random() % (size + 10);
        // The limit may lie before the start; then both loops end at once and both runs are 0.
        const uint64_t end = std::min(size, limit);
        uint64_t setRun = 0;
        while (from + setRun < end && model[shift + from + setRun])
            ++setRun;
        uint64_t clearRun = 0;
        while (from + clearRun < end && !model[shift + from + clearRun])
            ++clearRun;
        ASSERT_EQ(map.CountSetRun(from, limit), setRun);
        ASSERT_EQ(map.CountClearRun(from, limit), clearRun);
        // Here limit is a length. With 300 bits, from 290 and limit 20, 10 bits are left, and one
        // of them is set if the clear run is shorter than 10.
        ASSERT_EQ(map.AnySet(from, limit),
                  from < size && map.CountClearRun(from) < std::min(limit, size - from));
        ASSERT_EQ(map.TestBit(from), from < size && model[shift + from]);
    }
}

TEST(BitMap, TakesAnyArgument)
{
    cBitMap map;
    // Nothing was created yet, so the map has no bits and the write has no effect.
    map.SetRange(0, 10, true);
    EXPECT_FALSE(map.AnySet(0, UINT64_MAX));
    EXPECT_FALSE(map.Create(UINT64_MAX, true));
    EXPECT_EQ(map.GetSize(), 0u);

    ASSERT_TRUE(map.Create(70, false));
    // Cut at the end of the map: bits 60 to 69, hence the run of 10.
    map.SetRange(60, UINT64_MAX, true);
    map.SetRange(UINT64_MAX, UINT64_MAX, false);
    map.SetBit(UINT64_MAX, true);
    EXPECT_EQ(map.CountSetRun(60), 10u);
    EXPECT_TRUE(map.AnySet(69, UINT64_MAX));
    EXPECT_FALSE(map.AnySet(UINT64_MAX, 2));
    EXPECT_EQ(map.CountClearRun(UINT64_MAX), 0u);

    // 70 - 8 = 62 bits are left, and a longer wish is cut to that. A start beyond the end gives an
    // empty window.
    EXPECT_EQ(cSubBitMap(map, 8).GetSize(), 62u);
    EXPECT_EQ(cSubBitMap(map, 8, 1000).GetSize(), 62u);
    EXPECT_EQ(cSubBitMap(map, 71).GetSize(), 0u);
    EXPECT_EQ(cSubBitMap(map, UINT64_MAX, 5).GetSize(), 0u);
}

TEST(BitMap, LeavesNothingBehindWhenItMoves)
{
    cBitMap from;
    ASSERT_TRUE(from.Create(70, true));
    const cBitMap to = std::move(from);
    EXPECT_EQ(to.CountSetRun(0), 70u);
    // The source must be empty after the move and not keep a second hold on the bits.
    EXPECT_FALSE(from.TestBit(0));
    EXPECT_TRUE(from.Bytes().empty());
}

TEST(BitMap, TakesTheBytesOfAnAllocationMap)
{
    cBitMap map;
    ASSERT_TRUE(map.Create(20, false));
    ASSERT_EQ(map.Bytes().size(), 3u);
    // Bits are counted from the lowest one of a byte, so 0x81 in byte 1 sets bits 8 and 15 and
    // leaves the six from 9 to 14 clear.
    map.Bytes()[1] = 0x81;
    EXPECT_TRUE(map.TestBit(8));
    EXPECT_TRUE(map.TestBit(15));
    EXPECT_EQ(map.CountClearRun(9), 6u);
}

TEST(InvBitMap, CountsFromTheHighestBitAndIsSetBeyondItsEnd)
{
    cInvBitMap map;
    map.Bytes() = {0x80};
    EXPECT_TRUE(map.TestBit(0));
    EXPECT_FALSE(map.TestBit(7));
    map.SetBit(0, false);
    map.SetBit(1, false);
    // 0x80 shifted by 6 is 0x02, the one bit left once 0 and 1 are cleared. Bit 8 lies beyond the
    // single byte, so clearing it changes nothing and it still reads as set.
    map.SetBit(6, true);
    map.SetBit(8, false);
    EXPECT_EQ(map.Bytes(), std::vector<uint8_t>{0x02});
    map.Fill(false);
    EXPECT_FALSE(map.TestBit(6));
    EXPECT_TRUE(map.TestBit(8));
}

} // namespace
} // namespace tessaro
