/*
 * Checks that a cache over a test disk answers repeated reads from memory, for good and bad blocks
 * alike. The cache gets a clone of the disk and the test keeps the original, whose faults and
 * request counts are shared with the clone. So faults can be set after the cache is built, and the
 * counts show which reads reached the disk.
 */
#include "io/views/cached_io.h"

#include "io/io_resource.h"
#include "support/failing_io.h"

#include <gtest/gtest.h>

using namespace tessaro;

TEST(CachedIO, AsksTheDiskOnceForWhatIsReadOften)
{
    cFailingIO disk(10000);
    cCachedIO cache(disk.Clone());
    // Blocks 4 to 11 lie in two units of eight, 0 to 7 and 8 to 15, hence two requests however
    // often they are read.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(NumbersRead(cache, 4, 8), (std::vector<int64_t>{4, 5, 6, 7, 8, 9, 10, 11}));
    EXPECT_EQ(disk.Requests().all, 2);

    EXPECT_EQ(NumbersRead(cache, 4, 9).size(), 9u);
    EXPECT_EQ(disk.Requests().all, 3) << "more than a unit goes straight to the disk";
}

TEST(CachedIO, RemembersWhatCannotBeRead)
{
    cFailingIO disk(100);
    disk.Fails().badBlocks = {3};
    cCachedIO cache(disk.Clone());
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(NumbersRead(cache, 0, 8), (std::vector<int64_t>{0, 1, 2}));
        EXPECT_EQ(NumbersRead(cache, 3, 1), (std::vector<int64_t>{}));
        EXPECT_EQ(NumbersRead(cache, 5, 1), (std::vector<int64_t>{5}));
    }
    // Counted over three rounds together, so it would be higher if each round tried block 3 again.
    EXPECT_EQ(disk.Requests().failed, 2);
}

TEST(CachedIO, FillsWhatCannotBeReadWhenAskedTo)
{
    cFailingIO disk(100);
    disk.Fails().badBlocks = {3};
    cCachedIO cache(disk.Clone(), 8, 1, cCachedIO::eUnreadable::IsFilled);
    std::vector<uint8_t> buffer(8 * kBlockSize);
    cBitMap readMap;
    readMap.Create(8, false);
    EXPECT_EQ(cache.ReadBlocks(buffer.data(), 8, &readMap), 8u);
    EXPECT_EQ(std::vector<uint8_t>(&buffer[3 * kBlockSize], &buffer[4 * kBlockSize]),
              std::vector<uint8_t>(kBlockSize, 0xBA));
    EXPECT_EQ(NumberOfBlock({&buffer[4 * kBlockSize], kBlockSize}), 4);
    // Bits are set for real data alone, so the clear bit 3 tells the filler from a good block.
    EXPECT_EQ(readMap.CountSetRun(0), 3u);
    EXPECT_EQ(readMap.CountSetRun(4), 4u);
}

TEST(CachedIO, ForgetsAnUnpluggedDisk)
{
    cFailingIO disk(100);
    cCachedIO cache(disk.Clone(), 8, 1, cCachedIO::eUnreadable::IsFilled);
    disk.Fails().isGone = true;
    EXPECT_TRUE(NumbersRead(cache, 0, 4).empty()) << "fillers stand for bad blocks only";
    EXPECT_TRUE(cache.IsGone());
}

TEST(CachedIO, BeginsEmptyWithAnotherGeometryOrDevice)
{
    cFailingIO disk(100), other(100);
    cCachedIO cache(disk.Clone());
    EXPECT_TRUE(cache.Clone()->IsSameSource(cache));
    EXPECT_FALSE(cCachedIO(other.Clone()).IsSameSource(cache));
    NumbersRead(cache, 0, 1);
    cache.SetCacheGeometry(16, 0);
    NumbersRead(cache, 0, 1);
    // With 0 as second number the old contents stay and block 0 costs no request; 16 and 1 then
    // drops them.
    EXPECT_EQ(disk.Requests().all, 1);
    cache.SetCacheGeometry(16, 1);
    NumbersRead(cache, 0, 1);
    EXPECT_EQ(NumbersRead(cache, 15, 1), std::vector<int64_t>{15});
    EXPECT_EQ(disk.Requests().all, 2);

    // Block 0 is bad here, so a number read from it could only be left over from the old device.
    other.Fails().badBlocks = {0};
    ASSERT_TRUE(cache.Open(cNestedIOResource(other.Clone()), true));
    EXPECT_TRUE(NumbersRead(cache, 0, 1).empty());
    EXPECT_FALSE(cache.Open(cNumberedDeviceResource(1), true));
    EXPECT_EQ(cache.Describe(), u"[n/a]");
}
