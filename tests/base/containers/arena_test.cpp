/*
 * Takes thousands of pieces from an arena, fills each with its own value and only then checks them
 * all, so overlaps or moved memory would show. The second round repeats this after a release.
 */
#include "base/containers/arena.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>

namespace tessaro {
namespace {

TEST(Arena, PiecesAreAlignedAndKeepTheirBytesWhileItGrows)
{
    cArena arena;
    for (int round = 0; round < 2; ++round) {
        std::vector<std::span<uint8_t>> pieces;
        for (size_t i = 0; i < 3000; ++i) {
            const size_t size = i == 2500 ? 3 << 20 : i;
            // Alignments run from 1 to 128, as the remainder is taken before the shift.
            const size_t alignment = size_t{1} << i % 8;
            pieces.emplace_back(static_cast<uint8_t *>(arena.allocate(size, alignment)), size);
            ASSERT_EQ(reinterpret_cast<uintptr_t>(pieces.back().data()) % alignment, 0u);
            std::ranges::fill(pieces.back(), static_cast<uint8_t>(i));
        }
        for (size_t i = 0; i < pieces.size(); ++i)
            ASSERT_EQ(std::ranges::count(pieces[i], static_cast<uint8_t>(i)), std::ssize(pieces[i])) << i;
        arena.Release();
    }
}

TEST(Arena, KeepsCopiesOfBytes)
{
    cArena arena;
    std::string text = "name";
    const cByteView kept = arena.Keep(text);
    // Same length, so the string is overwritten in place and a mere view of it would now read
    // "gone".
    text = "gone";
    EXPECT_EQ(kept.Text(), "name");
    EXPECT_TRUE(arena.Keep({}).IsEmpty());
}

} // namespace
} // namespace tessaro
