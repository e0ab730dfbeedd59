/*
 * Checks that probing a disk with bad blocks asks for few of them, yet still finds what can be
 * read behind them. The failing disk counts the requests, and NumbersRead tells which blocks
 * arrived.
 */
#include "storage/probe_io.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(ProbeIO, AsksForNoBadBlockTwiceHoweverMuchItReads)
{
    cFailingIO disk(100'000);
    disk.Fails().badBlocks = {5};
    cProbeIO probe(disk);
    EXPECT_EQ(NumbersRead(probe, 3, 10), (std::vector<int64_t>{3, 4}));
    const int failed = disk.Requests().failed;
    // These 90,000 blocks are meant to push out whatever the probe keeps of earlier reads; the
    // knowledge of bad block 5 must outlast them.
    std::vector<uint8_t> buffer(30'000 * kBlockSize);
    for (const int64_t first : {10, 30'010, 60'010})
        EXPECT_EQ(probe.ReadBlocksAt(first, buffer.data(), 30'000), 30'000u);
    EXPECT_EQ(NumbersRead(probe, 3, 10), (std::vector<int64_t>{3, 4}));
    EXPECT_EQ(disk.Requests().failed, failed);
}

TEST(ProbeIO, SparesADyingDiskAndStillFindsThePartitionsBehindTheBadArea)
{
    cFailingIO disk(10'000);
    for (int64_t block = 1; block < 2048; ++block)
        disk.Fails().badBlocks.insert(block);
    cProbeIO probe(disk);
    ReadWithZeros(probe, 0, 40);
    EXPECT_EQ(NumbersRead(probe, 0, 1), std::vector<int64_t>{0});
    for (const int64_t place : {63, 64, 128, 256, 1024, 2000})
        EXPECT_TRUE(NumbersRead(probe, place, 1).empty());
    // 2047 blocks are bad, but the reads above may cost no more than 12 failed requests.
    EXPECT_LE(disk.Requests().failed, 12);
    EXPECT_EQ(NumbersRead(probe, 2048, 2), (std::vector<int64_t>{2048, 2049}));

    // Block 20 can be read from now on, though it lies in the area that was given up;
    // eBadAreas::Asked gets it all the same.
    disk.Fails().badBlocks = {1, 2, 3, 10};
    std::vector<uint8_t> block(kBlockSize);
    EXPECT_EQ(probe.Read(20, block.data(), 1, cProbeIO::eBadAreas::Asked), 1u) << "a file system names it";
}

TEST(ProbeIO, ReadsWhatLiesBehindALostPhysicalSector)
{
    const std::tuple<std::set<int64_t>, int64_t> cases[] = {
        {{0, 1, 2}, 6}, // the copy of a boot sector
        {{0, 1, 2, 3, 4, 5, 6, 7}, 8},
        {{2048, 2049, 2050}, 2054},
    };
    for (const auto &[bad, place] : cases) {
        cFailingIO disk(10'000);
        disk.Fails().badBlocks = bad;
        cProbeIO probe(disk);
        // The long read meets the bad blocks first, and must not make the probe give up the place
        // behind them.
        ReadWithZeros(probe, static_cast<uint64_t>(*bad.begin()), 40);
        EXPECT_EQ(NumbersRead(probe, place, 1), std::vector{place});
    }
}

} // namespace
} // namespace tessaro
