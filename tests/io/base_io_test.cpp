/*
 * Checks positions, short reads and writes of the block device on two fake disks: one that fails
 * on demand and counts its requests, and one in memory whose bytes can be compared after a write.
 * Reads and writes that reach past the end do the part that fits, and their answer tells how far
 * they got or that not all of it fitted.
 */
#include "io/base_io.h"

#include "support/failing_io.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

using namespace tessaro;

namespace {

// A writable disk in memory whose blocks hold their numbers. The bytes of a block are its number: there are
// fewer than 256.
cMemoryIO WritableDisk(int64_t blockCount)
{
    std::vector<uint8_t> bytes(static_cast<size_t>(blockCount) * kBlockSize);
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t>(i / kBlockSize);
    cMemoryIO disk(std::move(bytes));
    disk.SetReadOnly(false);
    return disk;
}

} // namespace

TEST(BaseIO, SurvivesAnyPosition)
{
    cFailingIO disk(100);
    uint8_t block[kBlockSize];
    // 51200 is the first byte behind the 100 blocks, 1 << 63 is negative once taken as signed, and
    // UINT64_MAX - 5 plus the length of 10 wraps round to 4, which would look like a valid end.
    for (const uint64_t offset : {uint64_t{51200}, uint64_t{1} << 63, UINT64_MAX - 5})
        EXPECT_EQ(disk.ReadBytes(block, offset, 10), 0u) << offset;
    for (const int64_t position : {INT64_MIN, int64_t{-1}, int64_t{100}, INT64_MAX}) {
        EXPECT_EQ(disk.ReadBlocksAt(position, block, 1), 0u) << position;
        // A seek is held within 0 and 100. The end itself is a valid position, from which nothing
        // can be read.
        EXPECT_EQ(disk.SeekBlock(position), position < 0 ? 0 : 100) << position;
    }
    EXPECT_EQ(disk.Requests().all, 0);
}

TEST(BaseIO, StandsAtTheBadBlockAfterAFailure)
{
    cFailingIO disk(100);
    disk.Fails().badBlocks = {60};
    std::vector<uint8_t> buffer(100 * kBlockSize);
    cBitMap readMap;
    readMap.Create(100, false);

    disk.SeekBlock(10);
    // From block 10 only 90 of the 100 blocks exist, and the bad one at 60 leaves 50. The bits of
    // the map count from the start of the buffer, not of the disk.
    EXPECT_EQ(disk.ReadBlocks(buffer.data(), 100, &readMap), 50u);
    EXPECT_EQ(readMap.CountSetRun(0), 50u);
    EXPECT_EQ(readMap.CountClearRun(50), 50u);
    // The position stays at block 60, so reading on fails again. Stepping over it is up to the
    // caller, who then gets the 39 blocks from 61 to 99.
    EXPECT_EQ(disk.ReadBlocks(buffer.data(), 1), 0u);
    disk.SeekBlock(61);
    EXPECT_EQ(disk.ReadBlocks(buffer.data(), 100), 39u);
    EXPECT_EQ(NumberOfBlock({buffer.data(), kBlockSize}), 61);
}

TEST(BaseIO, HasANameForEachKind)
{
    const std::pair<int, std::u16string_view> cases[] = {
        {0, u"Unknown"}, {8, u"Virtual RAID"}, {67, u"VYM Sparse image"}, {73, u"Unknown"}, {-1, u"Unknown"}};
    for (const auto &[kind, name] : cases)
        EXPECT_EQ(GetIOKindName(static_cast<eIOKind>(kind)), name) << kind;
}

TEST(BaseIO, WritesBytesAndTouchesNothingBesideThem)
{
    struct sCase {
        size_t offset;
        uint32_t length;
        bool fits;
    };
    // 1000 lies within one block. 500 with 1100 bytes takes the last 12 bytes of block 0, two
    // whole blocks and 64 bytes of the next. 5110 with 11 bytes writes the 10 that fit and still
    // answers false.
    for (const sCase &write : {sCase{1000, 10, true}, sCase{0, 512, true}, sCase{500, 1100, true},
                               sCase{512, 0, true}, sCase{5110, 11, false}, sCase{5120, 1, false}}) {
        cMemoryIO disk = WritableDisk(10);
        std::vector<uint8_t> expected = disk.Bytes();
        std::fill_n(expected.begin() + static_cast<ptrdiff_t>(write.offset),
                    std::min<size_t>(write.length, expected.size() - write.offset), uint8_t{0xFF});

        const std::vector<uint8_t> data(write.length, 0xFF);
        EXPECT_EQ(disk.WriteBytes(data.data(), write.offset, write.length), write.fits) << write.offset;
        EXPECT_EQ(disk.Bytes(), expected) << write.offset;
    }
}

TEST(BaseIO, WritesOnlyTheBlocksOfTheMask)
{
    cMemoryIO disk = WritableDisk(10);
    const std::vector<uint8_t> data(4 * kBlockSize, 0xFF);
    cBitMap mask;
    mask.Create(4, true);
    mask.SetBit(2, false);

    // Blocks 3, 4 and 6 are written and 5 is left alone, but it counts in the answer.
    EXPECT_EQ(disk.WriteBlocksMasked(3, data.data(), 4, &mask), 4u);
    EXPECT_EQ(disk.Bytes()[3 * kBlockSize], 0xFF);
    EXPECT_EQ(disk.Bytes()[5 * kBlockSize], 5);
    EXPECT_EQ(disk.Bytes()[6 * kBlockSize], 0xFF);
    // Blocks 7 and 8 are written, 9 is masked out but counted, and 10 does not exist, which makes
    // 3.
    EXPECT_EQ(disk.WriteBlocksMasked(7, data.data(), 4, &mask), 3u) << "the second run lies behind the end";

    disk.SetReadOnly(true);
    EXPECT_EQ(disk.WriteBlocks(0, data.data(), 1), 0u);
    EXPECT_EQ(disk.Bytes()[0], 0);
}
