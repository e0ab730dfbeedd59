/*
 * Tests a cache of fixed-size buffers that drops the least recently used key. A miss shows itself
 * by running the fill callback, and a random sequence is compared with a simple list model. Fills
 * that fail or throw must leave no entry behind.
 */
#include "base/containers/list_cache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <list>
#include <random>
#include <stdexcept>

namespace tessaro {
namespace {

// Whether the key was cached; it is afterwards, and its buffer holds the key's low byte.
bool IsHit(cListCache &cache, uint64_t key)
{
    bool isHit = true;
    const std::span<uint8_t> buffer = cache.Acquire(key, [&](std::span<uint8_t> empty) {
        isHit = false;
        std::fill(empty.begin(), empty.end(), static_cast<uint8_t>(key));
        return true;
    });
    EXPECT_EQ(buffer.size(), 4u);
    EXPECT_TRUE(std::all_of(buffer.begin(), buffer.end(), [&](uint8_t b) { return b == uint8_t(key); }));
    return isHit;
}

// Against a plain list in the order of use.
TEST(ListCache, KeepsWhatWasUsedLast)
{
    constexpr size_t kCapacity = 7;
    std::mt19937_64 random(1);
    cListCache cache(4, kCapacity);
    std::list<uint64_t> model;
    for (int round = 0; round < 20000; ++round) {
        // Twelve keys for seven places give both hits and misses. They differ only above bit 39,
        // so a key shortened to 32 bits would be noticed.
        const uint64_t key = (random() % 12) << 40;
        const auto known = std::find(model.begin(), model.end(), key);
        const bool isKnown = known != model.end();
        // Erasing here and pushing to the front below makes a used key the newest; a dropped key
        // stays erased.
        if (isKnown)
            model.erase(known);
        if (random() % 8 == 0) {
            ASSERT_EQ(cache.Drop(key), isKnown);
            continue;
        }
        ASSERT_EQ(IsHit(cache, key), isKnown);
        model.push_front(key);
        // Cuts off the back, where the key unused for longest stands.
        model.resize(std::min(model.size(), kCapacity));
    }
}

TEST(ListCache, ForgetsWhatCouldNotBeFilled)
{
    cListCache cache(4, 2);
    IsHit(cache, 1);
    IsHit(cache, 2);
    EXPECT_TRUE(cache.Acquire(3, [](std::span<uint8_t>) { return false; }).empty());
    EXPECT_THROW(cache.Acquire(4, [](std::span<uint8_t>) -> bool { throw std::runtime_error("aborted"); }),
                 std::runtime_error);
    // Asked first, because filling 3 and 4 takes both buffers and would push 2 out.
    EXPECT_TRUE(IsHit(cache, 2));
    EXPECT_FALSE(IsHit(cache, 3));
    EXPECT_FALSE(IsHit(cache, 4));
}

TEST(ListCache, HoldsNothingWithoutACapacity)
{
    // Throws if it is called at all, so no buffer may be offered for filling.
    const auto fill = [](std::span<uint8_t>) -> bool { throw std::logic_error("nothing to fill"); };
    EXPECT_TRUE(cListCache().Acquire(0, fill).empty());
    EXPECT_TRUE(cListCache(0, 5).Acquire(0, fill).empty());
    EXPECT_FALSE(cListCache(5, 0).Drop(0));
}

} // namespace
} // namespace tessaro
