#include "scan/store/occupied_space.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

cExtentMap At(int64_t place, uint64_t length)
{
    cExtentMap runs;
    runs.AppendRun(place, length);
    return runs;
}

// Also on a disk so large that a map of all its sectors would take too much memory, and for a volume that
// does not begin at a multiple of its blocks.
TEST(OccupiedSpace, ABlockBelongsToOneFileHoweverSmall)
{
    for (const uint64_t sectors : {uint64_t{1} << 20, uint64_t{1} << 33}) {
        for (const int64_t start : {-63 * 512, 0, 63 * 512}) {
            cOccupiedSpace occupied(sectors, start, 1024);
            const int64_t block = start + 100 * 1024;
            occupied.Mark(At(block, 300));
            EXPECT_TRUE(occupied.HasAnyOf(At(block, 1)));
            EXPECT_TRUE(occupied.HasAnyOf(At(block - 2048, 2049)));
            EXPECT_FALSE(occupied.HasAnyOf(At(block - 1024, 1024)));
            EXPECT_FALSE(occupied.HasAnyOf(At(block + 1024, 10)));
        }
    }
}

TEST(OccupiedSpace, OfSeveralVolumesKeepsSmallFilesBesideEachOtherApart)
{
    for (const uint64_t sectors : {uint64_t{1} << 20, uint64_t{1} << 33}) {
        cOccupiedSpace occupied(sectors);
        occupied.Mark(At(8192, 300));
        EXPECT_TRUE(occupied.HasAnyOf(At(8192, 1)));
        EXPECT_FALSE(occupied.HasAnyOf(At(4096, 4096)));
        EXPECT_FALSE(occupied.HasAnyOf(At(12288, 4096)));
    }
}

} // namespace
} // namespace tessaro
