/*
 * Tests whether the sector count of an inode can belong to a volume with blocks of a given size,
 * by writing inodes byte by byte from a table and asking CountsBlocksOf about blocks of 1 KiB.
 */
#include "scan/workers/ext/found_structures.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace tessaro::ext_scan {
namespace {

// An inode with one extent, for blocks of 1 KiB.
TEST(ExtLeftovers, AreKnownByTheSectorsThatTheyCount)
{
    // 30'000 bytes need 30 blocks of 1 KiB, which are 60 sectors of 512 bytes. More can still be
    // right, like 128 for a cluster of 64 KiB, but 58 are too few.
    const struct {
        const char *formerVolume;
        uint32_t size;
        uint16_t blocks;
        uint32_t sectors;
        bool isRight;
    } cases[] = {
        {"like this one", 30'000, 30, 60, true},
        {"with clusters of 64 KiB", 30'000, 30, 128, true},
        {"with large attributes", 30'000, 30, 60 + 18, true},
        {"with blocks of 4 KiB", 30'000, 8, 64, false},
        {"with blocks of 4 KiB, a small file", 500, 1, 8, false},
        {"none", 30'000, 30, 58, false},
    };
    for (const auto &each : cases) {
        std::vector<uint8_t> inode(256);
        const auto put = [&](size_t at, auto value) { std::memcpy(&inode[at], &value, sizeof(value)); };
        put(0, uint16_t{0x81A4}); // a file
        put(4, each.size);
        put(28, each.sectors);
        put(32, uint32_t{0x80000}); // extents
        put(40, uint32_t{0x1F30A}); // one of four
        put(44, uint32_t{4});
        put(56, each.blocks);
        put(60, uint32_t{5000});
        EXPECT_EQ(CountsBlocksOf(inode, 1024), each.isRight) << each.formerVolume;
    }
}

} // namespace
} // namespace tessaro::ext_scan
