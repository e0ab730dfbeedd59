/*
 * Checks the ordered maps: the nearest entry at or below and at or above a key, values that are
 * made once, and duplicates kept in order of insertion. The arena version is filled and reset
 * several times.
 */
#include "base/containers/tree_map.h"

#include <gtest/gtest.h>

#include <string>

namespace tessaro {
namespace {

TEST(TreeMap, FindsTheRunThatMayCoverAnOffset)
{
    const cTreeMap<uint64_t, char> runs = {{10, 'a'}, {100, 'b'}, {200, 'c'}};
    struct {
        uint64_t key;
        char floor, ceil; // 0 for none
    } const cases[] = {{9, 0, 'a'}, {10, 'a', 'a'}, {150, 'b', 'c'}, {200, 'c', 'c'}, {250, 'c', 0}};
    // For 150 the floor is the run from 100 and the ceiling the one from 200; an exact key is
    // both.
    for (const auto &[key, floor, ceil] : cases) {
        const auto below = runs.FindFloor(key);
        const auto above = runs.FindCeil(key);
        EXPECT_EQ(below == runs.end() ? 0 : below->second, floor) << key;
        EXPECT_EQ(above == runs.end() ? 0 : above->second, ceil) << key;
    }
}

TEST(TreeMap, MakesAValueOnce)
{
    cTreeMap<int, std::string> map;
    EXPECT_EQ(map.Find(1), nullptr);
    std::string &value = map.GetOrInsert(1);
    value = "kept";
    // The same address shows that the second call found the value instead of making another.
    EXPECT_EQ(&map.GetOrInsert(1), &value);
    EXPECT_EQ(*map.Find(1), "kept");
}

TEST(TreeMap, KeepsValuesOfOneKeyInTheirOrder)
{
    cTreeMultiMap<int, char> map;
    for (const auto &[key, value] : {std::pair{2, 'c'}, {1, 'a'}, {2, 'd'}, {1, 'b'}, {2, 'e'}})
        map.emplace(key, value);
    std::string values;
    for (const auto &[key, value] : map)
        values += value;
    EXPECT_EQ(values, "abcde");
}

TEST(ArenaTreeMap, StartsAnewAfterReset)
{
    cArenaTreeMap<uint64_t, uint32_t> map;
    for (uint32_t round = 0; round < 3; ++round) {
        EXPECT_TRUE(map->empty());
        // 7919 and 5000 share no factor, so 10000 steps meet each of the 5000 keys exactly twice.
        // The count of 2 also needs new values to start at zero.
        for (uint64_t i = 0; i < 10000; ++i)
            ++map->GetOrInsert(i * 7919 % 5000);
        EXPECT_EQ(map->size(), 5000u);
        EXPECT_EQ(*map->Find(4999), 2u);
        map.Reset();
    }
}

} // namespace
} // namespace tessaro
