/*
 * Reads ranges of a simulated disk window by window and compares each sector handed out with the
 * number its block carries. A helper builds range, plan and reader, passes each chunk to a
 * checking function and returns the sums, from which the tests judge bad blocks, a vanished disk
 * and fragmented free space. The last test drives the reader itself, to see that a window somebody
 * still holds keeps its content.
 */
#include "scan/core/scan_reader.h"

#include "storage/part_record.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

namespace tessaro {
namespace {

// Being more than 0, it exposes a mix-up of sectors in the range with blocks on the disk, and it
// keeps the 0 expected of unread sectors apart from the number of a readable one.
constexpr uint64_t kFirst = 1000; // of the range on the disk

// What a worker would see of a range, after every sector was compared with the disk.
struct sSeen {
    uint64_t sectors = 0;
    size_t windows = 0;
    std::set<uint64_t> unreadable;
    uint64_t position = 0;
    uint64_t known = 0;
};

void Look(const cScanChunk &chunk, sSeen &seen)
{
    const uint32_t all = chunk.GetCount() + chunk.GetLookAhead();
    EXPECT_EQ(chunk.From(all).Size(), 0U);
    for (uint32_t i = 0; i < all; ++i) {
        const uint64_t sector = chunk.GetFirstSector() + i;
        const bool wasRead = chunk.WasRead(i);
        const int64_t number = NumberOfBlock(chunk.From(i).Sub(0, kBlockSize));
        ASSERT_EQ(number, wasRead ? static_cast<int64_t>(kFirst + sector) : 0) << "sector " << sector;
        // The look-ahead is compared as well, but it stays out of the sums, since its sectors
        // belong to a later chunk and would be counted twice.
        if (!wasRead && i < chunk.GetCount())
            seen.unreadable.insert(sector);
    }
    seen.sectors += chunk.GetCount();
}

sSeen ReadAll(cFailingIO &disk, uint64_t sectors, sFreeSpaceHolder volume = {})
{
    const sPartRecord range(disk, kFirst, sectors);
    cScanReader reader(range, cScanPlan(sectors, std::move(volume)));
    sSeen seen;
    while (const auto window = reader.ReadWindow()) {
        ++seen.windows;
        for (const cScanChunk &chunk : window->chunks)
            Look(chunk, seen);
        EXPECT_LE(window->chunks.back().GetFirstSector() + window->chunks.back().GetCount(),
                  reader.GetPosition());
    }
    seen.position = reader.GetPosition();
    seen.known = reader.CountKnown();
    return seen;
}

TEST(ScanReader, ShowsEverySectorOfTheRangeAndItsBadOnes)
{
    cFailingIO disk(kFirst + 20'000);
    // The first and the last of these lie just outside the range and must not show up. The others
    // are its first and last sector and the pair 8191 and 8192, which lies across the border of
    // the first two windows. 18,000 sectors less these 4 leave 17,996 known ones.
    disk.Fails().badBlocks = {kFirst - 1,    kFirst,          kFirst + 8191,
                              kFirst + 8192, kFirst + 17'999, kFirst + 18'000};
    const sSeen seen = ReadAll(disk, 18'000);
    EXPECT_EQ(seen.sectors, 18'000U);
    EXPECT_EQ(seen.unreadable, (std::set<uint64_t>{0, 8191, 8192, 17'999}));
    EXPECT_EQ(seen.position, 18'000U);
    EXPECT_EQ(seen.known, 17'996U);
}

TEST(ScanReader, EndsWhereTheDiskVanished)
{
    cFailingIO disk(kFirst + 40'000);
    disk.Fails().isGoneFrom = kFirst + 20'000;
    const sSeen seen = ReadAll(disk, 40'000);
    // The position must not run ahead of the sectors handed out, or a scan that goes on from it
    // would leave some out. What a vanished disk did not deliver is not reported as unreadable
    // either.
    EXPECT_EQ(seen.sectors, seen.position);
    EXPECT_GT(seen.position, 17'000U);
    EXPECT_LE(seen.position, 20'000U);
    EXPECT_TRUE(seen.unreadable.empty());
}

// Every other cluster of a volume is free: thousands of runs, and hardly more windows than for one.
TEST(ScanReader, ReadsFragmentedFreeSpaceInLargePieces)
{
    constexpr uint64_t kSectors = 100'000;
    sFreeSpaceHolder volume;
    volume.sectorsPerUnit = 8;
    volume.used.Create(10'000, false);
    for (uint64_t unit = 0; unit < 10'000; unit += 2)
        volume.used.SetBit(unit, true);
    // Of the 5000 free units this takes away 1000, so 4000 units of 8 sectors and the 20,000
    // sectors behind the volume remain. The hole is too long to be read over, and sector 40,000
    // lies in its middle.
    volume.used.SetRange(4000, 2000, true);

    cFailingIO disk(kFirst + kSectors);
    const sSeen seen = ReadAll(disk, kSectors, std::move(volume));
    EXPECT_EQ(seen.sectors, 4000 * 8 + 20'000U);
    EXPECT_LE(seen.windows, 13U);
    EXPECT_EQ(disk.Requests().ofBlock[kFirst + 40'000], 0U) << "the volume's own data was read";
}

TEST(ScanReader, LeavesAWindowToWhoeverStillNeedsIt)
{
    cFailingIO disk(kFirst + 40'000);
    const sPartRecord range(disk, kFirst, 40'000);
    cScanReader reader(range, cScanPlan(40'000));
    const auto kept = reader.ReadWindow();
    // The reader gives up its window here while the test keeps it. The reads that follow must not
    // overwrite its memory, which the comparison of the first chunk at the end would reveal.
    reader.LeaveWindow();
    const auto next = reader.ReadWindow();
    EXPECT_EQ(next->chunks.front().GetFirstSector(), 8192U);
    while (reader.ReadWindow()) {
    }
    sSeen seen;
    Look(kept->chunks.front(), seen);
    EXPECT_EQ(reader.GetPosition(), 40'000U);
}

} // namespace
} // namespace tessaro
