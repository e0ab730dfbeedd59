#include "storage/probe_io.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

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
    EXPECT_LE(disk.Requests().failed, 12);
    EXPECT_EQ(NumbersRead(probe, 2048, 2), (std::vector<int64_t>{2048, 2049}));
}

} // namespace
} // namespace tessaro
