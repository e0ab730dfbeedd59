/*
 * Checks a window onto part of a parent device: its size, its writes, its name and its identity.
 * Positions are shifted by the window's first block on their way down, and the range is cut to
 * what the parent holds. Writes are refused until SetReadOnly(false) is called.
 */
#include "io/views/subrange_io.h"

#include "io/views/cached_io.h"

#include "support/failing_io.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

using namespace tessaro;

TEST(SubrangeIO, IsCutAtItsParentsEnds)
{
    const cFailingIO disk(1000);
    struct sCase {
        int64_t first, count, expected;
    };
    // A start below 0 counts as 0 and leaves the count alone, so INT64_MIN with 10 gives 10
    // blocks. INT64_MAX twice must not wrap round to a valid end.
    for (const sCase &window : {sCase{900, 200, 100}, sCase{0, INT64_MAX, 1000}, sCase{1000, 5, 0},
                                sCase{INT64_MAX, INT64_MAX, 0}, sCase{10, -5, 0}, sCase{INT64_MIN, 10, 10}})
        EXPECT_EQ(cSubrangeIO(disk.Clone(), window.first, window.count).GetBlockCount(), window.expected)
            << window.first << ' ' << window.count;
    EXPECT_EQ(cSubrangeIO(nullptr, 0, 10).GetBlockCount(), 0);
}

TEST(SubrangeIO, WritesOnlyInsideItself)
{
    cMemoryIO disk(std::vector<uint8_t>(10 * kBlockSize));
    cSubrangeIO window(disk.Clone(), 4, 3);
    const std::vector<uint8_t> data(5 * kBlockSize, 'x');
    EXPECT_EQ(window.WriteBlocks(1, data.data(), 5), 0u);
    ASSERT_TRUE(window.SetReadOnly(false));
    // Window block 1 is disk block 5 and the window ends before 7, so two of the five blocks are
    // written.
    EXPECT_EQ(window.WriteBlocks(1, data.data(), 5), 2u);
    EXPECT_EQ(cByteView(disk.Bytes()).Text(), std::string(5 * kBlockSize, '\0') +
                                                  std::string(2 * kBlockSize, 'x') +
                                                  std::string(3 * kBlockSize, '\0'));
}

TEST(SubrangeIO, IsNamedByWhatItShows)
{
    cFailingIO disk(1000);
    disk.SetName(u"Disk 1");
    disk.SetPath(u"/dev/sda");
    cSubrangeIO window(disk.Clone(), 900, 200);
    // The end is exclusive and taken after the cut: 900 + 100, not 900 + 200.
    EXPECT_EQ(window.GetName(), u"900-1000 on Disk 1");
    EXPECT_EQ(cSubrangeIO(disk.Clone()).GetName(), u"Disk 1");
    EXPECT_EQ(cCachedIO(window.Clone()).GetName(), u"[900-1000 on Disk 1]");
    EXPECT_EQ(cCachedIO(window.Clone()).GetSourceId(), u"/dev/sda");

    window.SetName(u"Photos");
    // A new name is handed down to the parent.
    EXPECT_EQ(window.GetNestedIO()->GetName(), u"Photos");
    EXPECT_EQ(window.Clone()->GetName(), u"Photos");
    EXPECT_EQ(window.MapToUnderlying(100)->offset, 900u * 512 + 100);
}

TEST(SubrangeIO, IsTheSameSourceAsTheSameWindow)
{
    const cFailingIO disk(1000);
    const cSubrangeIO window(disk.Clone(), 100, 200);
    EXPECT_TRUE(window.IsSameSource(*window.Clone()));
    EXPECT_TRUE(window.IsSameSource(disk));
    EXPECT_FALSE(window.IsSameSource(cSubrangeIO(disk.Clone(), 100, 201)));
    EXPECT_FALSE(window.IsSameSource(cSubrangeIO(cFailingIO(1000).Clone(), 100, 200)));
}
