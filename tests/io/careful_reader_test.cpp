/*
 * Checks that reading a disk with bad sectors loses those sectors and no others, takes few failed
 * requests, and reports a run of them once. ReadOver walks a disk as a patient caller would,
 * cReadFailures gathers the reports, and the counters of the fake disk tell what the search cost.
 */
#include "io/careful_reader.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

using namespace tessaro;

namespace {

class cReadFailures : public cEventSink {
public:
    cReadFailures() { InstallEventSink(this); }
    ~cReadFailures() override { InstallEventSink(nullptr); }
    void AddEvent(const sEvent &event) override
    {
        // The cast to a reference throws on an event of another kind, so an unexpected one does
        // not go unnoticed.
        blocks.push_back(dynamic_cast<const sReadFailed &>(event).block);
    }
    std::vector<int64_t> blocks;
};

// Reads the whole disk, stepping over what cannot be read. Answers the blocks that are missing.
std::vector<int64_t> ReadOver(cBaseIO &disk)
{
    std::vector<int64_t> missing;
    std::vector<uint8_t> buffer(1000 * kBlockSize);
    for (int64_t block = 0; block < disk.GetBlockCount();) {
        const uint32_t got = disk.ReadBlocksAt(block, buffer.data(), 1000);
        for (uint32_t i = 0; i < got; ++i)
            EXPECT_EQ(NumberOfBlock({&buffer[size_t{i} * kBlockSize], kBlockSize}), block + i);
        block += got;
        // A short read means that the next block is bad, unless the disk ends there. With block
        // 1000 of 2000 bad, the last read gives 999 blocks and nothing is missing.
        if (got < 1000 && block < disk.GetBlockCount())
            missing.push_back(block++);
    }
    return missing;
}

} // namespace

TEST(CarefulReader, LosesOnlyTheBadSectorsAndHardlyAsksTwice)
{
    for (const bool givesWhatLiesBefore : {false, true}) {
        cFailingIO disk(50000);
        std::vector<int64_t> bad;
        // 391 bad sectors, one in every 128 blocks, so at most 782 requests may fail.
        for (int64_t block = 77; block < disk.GetBlockCount(); block += 128)
            bad.push_back(block);
        disk.Fails().badBlocks = {bad.begin(), bad.end()};
        disk.Fails().givesWhatLiesBefore = givesWhatLiesBefore;

        EXPECT_EQ(ReadOver(disk), bad);
        EXPECT_LE(disk.Requests().failed, 2 * static_cast<int>(bad.size()));
    }
}

TEST(CarefulReader, TellsOnceOfEachRunOfBadSectors)
{
    cReadFailures log;
    cFailingIO disk(2000);
    for (int64_t block = 500; block < 600; ++block)
        disk.Fails().badBlocks.insert(block);
    disk.Fails().badBlocks.insert(1000);

    EXPECT_EQ(ReadOver(disk).size(), 101u);
    EXPECT_EQ(log.blocks, (std::vector<int64_t>{500, 1000}));
    EXPECT_LE(disk.Requests().failed, 101 + 2) << "inside a bad area each sector is asked for once";
}

TEST(CarefulReader, AsksOnceForAWideSector)
{
    cFailingIO disk(2000);
    disk.Fails().blocksPerSector = 8;
    disk.Fails().badBlocks = {1003};
    // Block 1003 lies in the sector of blocks 1000 to 1007, and all eight are lost with it. At
    // most two requests may fail for them, so most are given up without asking the disk again.
    EXPECT_EQ(ReadOver(disk), (std::vector<int64_t>{1000, 1001, 1002, 1003, 1004, 1005, 1006, 1007}));
    EXPECT_LE(disk.Requests().failed, 2);
}

TEST(CarefulReader, TakesAWideSectorThatComesAtTheSecondTry)
{
    cFailingIO disk(2000);
    disk.Fails().blocksPerSector = 8;
    disk.Fails().badBlocks = {1003};
    std::vector<uint8_t> buffer(1000 * kBlockSize);
    EXPECT_EQ(disk.ReadBlocksAt(1000, buffer.data(), 1000), 0u);
    disk.Fails().badBlocks.clear();
    // The failure just remembered for this sector must not be held against its blocks once the
    // sector can be read.
    for (int64_t block = 1000; block < 1008; ++block)
        EXPECT_EQ(disk.ReadBlocksAt(block, buffer.data(), 1), 1u) << block;
}

TEST(CarefulReader, DoesNotSearchADiskThatIsGone)
{
    cReadFailures log;
    cFailingIO disk(2000);
    disk.Fails().isGoneFrom = 1000;
    std::vector<uint8_t> buffer(2000 * kBlockSize);
    // 896 is 7 * 128. The good blocks 896 to 999 are given up with the piece in which the disk
    // went, since searching it would only cost more requests.
    EXPECT_EQ(disk.ReadBlocks(buffer.data(), 2000), 896u);
    EXPECT_TRUE(disk.IsGone());
    EXPECT_EQ(disk.ReadBlocks(buffer.data(), 1), 0u);
    EXPECT_LE(disk.Requests().all, 9);
    EXPECT_EQ(log.blocks.size(), 1u);
}
