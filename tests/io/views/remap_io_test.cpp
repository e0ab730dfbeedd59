/*
 * Checks a view that puts together blocks of several devices: extents added later lie over earlier
 * ones, and the blocks outside them come from an attached base, if there is one. A disk block
 * holds its own number, so the number read through the view tells where it came from. Ranges are
 * checked when they are added, and a refused one leaves the view's size as it was.
 */
#include "io/views/remap_io.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

using namespace tessaro;

namespace {

// Block numbers start at 0, so -1 can stand for a block that was not read.
int64_t NumberAt(cBaseIO &io, int64_t block)
{
    uint8_t data[kBlockSize];
    return io.ReadBlocksAt(block, data, 1) == 1 ? NumberOfBlock(data) : -1;
}

} // namespace

TEST(RemapIO, ReadsExtentsWhereTheyLieAndTheRestFromTheBase)
{
    const cFailingIO disk(1000);
    const cFailingIO other(100);
    cIORemapIO view;
    EXPECT_FALSE(view.AddMapping(0, 1, 0)) << "without a base";
    ASSERT_TRUE(view.Attach(disk.Clone(), 10, 200));
    // Targets count from the base's start at 10, so view block 103 is 10 + 500 + 3 = 513. The next
    // extent covers 104 and 105 only, and 106 goes on at 516.
    EXPECT_TRUE(view.AddMapping(100, 10, 500));
    EXPECT_TRUE(view.AddMapping(104, 2, 600));
    EXPECT_TRUE(view.AddMappingToIO(300, 10, other.Clone(), 50));
    EXPECT_TRUE(view.AddMapping(400, 5, cIORemapIO::kNoData));

    // The last extent ends at 400 + 5, past the 200 given to Attach. The gap before it still comes
    // from the base: 399 gives 10 + 399 = 409.
    EXPECT_EQ(view.GetBlockCount(), 405);
    EXPECT_EQ(NumberAt(view, 99), 109);
    EXPECT_EQ(NumberAt(view, 103), 513);
    EXPECT_EQ(NumberAt(view, 105), 611);
    EXPECT_EQ(NumberAt(view, 106), 516);
    EXPECT_EQ(NumberAt(view, 301), 51);
    EXPECT_EQ(NumberAt(view, 399), 409);
    EXPECT_EQ(NumberAt(view, 402), -1);
    EXPECT_EQ(view.MapToUnderlying(301 * 512 + 7)->offset, 51u * 512 + 7);
    EXPECT_EQ(view.MapToUnderlying(402 * 512)->device, nullptr);

    std::vector<std::pair<int64_t, int64_t>> parts;
    for (const cBaseIO::sPart &part : view.GetPartsOf(99, 300))
        parts.emplace_back(part.first, part.count);
    EXPECT_EQ(parts, (std::vector<std::pair<int64_t, int64_t>>{
                         {109, 1}, {510, 4}, {610, 2}, {516, 4}, {120, 190}, {50, 10}, {320, 89}}));

    const std::unique_ptr<cBaseIO> clone = view.Clone();
    EXPECT_TRUE(clone->IsSameSource(view));
    EXPECT_EQ(NumberAt(*clone, 301), 51);
    // The clone has its own list of extents, so this one makes the two differ.
    EXPECT_TRUE(view.AddMapping(7, 1, 8));
    EXPECT_FALSE(clone->IsSameSource(view));
}

TEST(RemapIO, NeedsNoBase)
{
    cIORemapIO view;
    ASSERT_TRUE(view.AddMappingToIO(5, 10, cFailingIO(100).Clone(), 50));
    EXPECT_EQ(view.GetBlockCount(), 15);
    EXPECT_EQ(NumberAt(*view.Clone(), 8), 53);
    EXPECT_EQ(NumberAt(view, 4), -1);
}

TEST(RemapIO, ReadsInOneRequestWhatLiesSideBySide)
{
    cFailingIO disk(1000);
    cIORemapIO view;
    ASSERT_TRUE(view.Attach(disk.Clone()));
    EXPECT_TRUE(view.AddMapping(100, 10, 500));
    EXPECT_TRUE(view.AddMapping(110, 10, 510));
    EXPECT_TRUE(view.AddMapping(105, 5, 505));
    std::vector<uint8_t> buffer(20 * kBlockSize);
    EXPECT_EQ(view.ReadBlocksAt(100, buffer.data(), 20), 20u);
    EXPECT_EQ(disk.Requests().all, 1);
}

TEST(RemapIO, RefusesWhatItsDevicesDoNotHold)
{
    const cFailingIO disk(1000);
    cIORemapIO view;
    EXPECT_FALSE(view.Attach(nullptr));
    EXPECT_FALSE(view.Attach(disk.Clone(), 1000));
    ASSERT_TRUE(view.Attach(disk.Clone()));
    EXPECT_FALSE(view.AddMapping(0, 0, 0));
    EXPECT_FALSE(view.AddMapping(0, 2, 999));
    // From here on the ends would overflow 64 bits or the start is negative, so a plain comparison
    // of first + count would not do.
    EXPECT_FALSE(view.AddMapping(0, INT64_MAX, 1));
    EXPECT_FALSE(view.AddMapping(0, 10, INT64_MAX - 5));
    EXPECT_FALSE(view.AddMapping(INT64_MAX - 5, 10, 0));
    EXPECT_FALSE(view.AddMapping(-5, 10, 0));
    EXPECT_FALSE(view.AddMappingToIO(0, 1, disk.Clone(), 1000));
    EXPECT_EQ(view.GetBlockCount(), 1000);
}
