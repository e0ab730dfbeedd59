/*
 * Tests the map from file offsets to places on a volume. Runs are listed as file offset, place and
 * length. The map keeps them sorted, without overlap and joined where both offset and place
 * continue, and a refused run leaves it unchanged.
 */
#include "fs/core/reading/extent_map.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

using cRuns = std::vector<sExtent>;

cRuns RunsOf(const cExtentMap &map) { return {map.GetExtents().begin(), map.GetExtents().end()}; }

TEST(ExtentMap, JoinsRunsThatContinueEachOther)
{
    cExtentMap map;
    EXPECT_TRUE(map.AppendRun(100, 50));
    EXPECT_TRUE(map.AppendRun(150, 30));
    EXPECT_TRUE(map.AppendRun(kSparse, 10));
    EXPECT_TRUE(map.AppendRun(kSparse, 20));
    // An empty run is accepted but leaves no entry.
    EXPECT_TRUE(map.AppendRun(190, 0));
    EXPECT_TRUE(map.AppendRun(190, 5));
    EXPECT_EQ(RunsOf(map), (cRuns{{0, 100, 80}, {80, kSparse, 30}, {110, 190, 5}}));
}

TEST(ExtentMap, FillsAGapBeforeAnAppendedRunOnly)
{
    cExtentMap appended;
    EXPECT_TRUE(appended.AppendRunAt(10, 500, 10));
    EXPECT_FALSE(appended.AppendRunAt(19, 600, 10));
    EXPECT_EQ(RunsOf(appended), (cRuns{{0, kSparse, 10}, {10, 500, 10}}));

    cExtentMap inserted;
    EXPECT_TRUE(inserted.InsertRun(40, 500, 10));
    EXPECT_TRUE(inserted.InsertRun(10, 100, 10));
    // Offset 20 continues 10 + 10 and place 110 continues 100 + 10, so the two become one run of
    // 15. It ends at 25, which is why 24 is refused next.
    EXPECT_TRUE(inserted.InsertRun(20, 110, 5));
    EXPECT_FALSE(inserted.InsertRun(24, 0, 2));
    EXPECT_FALSE(inserted.InsertRun(35, 0, 6));
    EXPECT_EQ(RunsOf(inserted), (cRuns{{10, 100, 15}, {40, 500, 10}}));
}

TEST(ExtentMap, MapsTheEndOfARunBehindItsLastByte)
{
    cExtentMap map;
    map.InsertRun(0, 4096, 4096);
    map.InsertRun(8192, kSparse, 1808);
    EXPECT_EQ(map.MapOffset(4095), 8191);
    // This offset is already behind the run but still maps to its end, 4096 + 4096; one byte
    // further is sparse.
    EXPECT_EQ(map.MapOffset(4096), 8192);
    EXPECT_EQ(map.MapOffset(4097), kSparse);
    EXPECT_EQ(map.MapOffset(8200), kSparse);
    EXPECT_EQ(cExtentMap().MapOffset(0), kSparse);
}

TEST(ExtentMap, IsCutAtAnOffset)
{
    cExtentMap map;
    map.InsertRun(0, 100, 10);
    map.InsertRun(20, 200, 10);
    map.InsertRun(40, 300, 10);
    map.TruncateAt(25);
    EXPECT_EQ(RunsOf(map), (cRuns{{0, 100, 10}, {20, 200, 5}}));
    // 15 lies in the gap, so the run at 20 goes as a whole.
    map.TruncateAt(15);
    EXPECT_EQ(RunsOf(map), (cRuns{{0, 100, 10}}));
    map.TruncateAt(0);
    EXPECT_EQ(map.GetEnd(), 0u);
}

TEST(ExtentMap, RefusesWhatNoVolumeCanHold)
{
    constexpr uint64_t kLongest = cExtentMap::kLongest;
    cExtentMap map;
    EXPECT_FALSE(map.AppendRun(-2, 1));
    // Place plus length would pass INT64_MAX. The -2 above is negative without being kSparse.
    EXPECT_FALSE(map.AppendRun(INT64_MAX, 1));
    EXPECT_FALSE(map.AppendRun(0, UINT64_MAX));
    EXPECT_FALSE(map.AppendRunAt(UINT64_MAX, 0, 1));
    EXPECT_EQ(map.GetEnd(), 0u);
    EXPECT_TRUE(map.AppendRun(kSparse, kLongest));
    EXPECT_FALSE(map.AppendRun(kSparse, 1));
}

} // namespace
} // namespace tessaro
