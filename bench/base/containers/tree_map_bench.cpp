/*
 * Times the insertion of a million random keys and then the finding of each, for std::map,
 * cTreeMap and cArenaTreeMap. All three take the same keys in the same order from one shared
 * vector. The first two make a new map in each iteration, so its destruction is timed too, while
 * the third keeps one map and resets it.
 */
#include "base/containers/tree_map.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

namespace tessaro {
namespace {

const std::vector<uint64_t> &Keys()
{
    static const std::vector<uint64_t> keys = [] {
        // The fixed seed gives the same keys in every run, which keeps results comparable.
        std::mt19937_64 random(1);
        std::vector<uint64_t> made(1000000);
        for (uint64_t &key : made)
            key = random();
        return made;
    }();
    return keys;
}

void BareMap(benchmark::State &state)
{
    for (auto _ : state) {
        std::map<uint64_t, uint64_t> map;
        for (const uint64_t key : Keys())
            map[key] = key;
        for (const uint64_t key : Keys())
            benchmark::DoNotOptimize(map.find(key)->second);
    }
}

void TreeMap(benchmark::State &state)
{
    for (auto _ : state) {
        cTreeMap<uint64_t, uint64_t> map;
        for (const uint64_t key : Keys())
            map.GetOrInsert(key) = key;
        for (const uint64_t key : Keys())
            benchmark::DoNotOptimize(*map.Find(key));
    }
}

void ArenaTreeMap(benchmark::State &state)
{
    cArenaTreeMap<uint64_t, uint64_t> map;
    for (auto _ : state) {
        for (const uint64_t key : Keys())
            map->GetOrInsert(key) = key;
        for (const uint64_t key : Keys())
            benchmark::DoNotOptimize(*map->Find(key));
        // Without this the next iteration would find every key already there and time no
        // insertions.
        map.Reset();
    }
}

BENCHMARK(BareMap)->Unit(benchmark::kMillisecond);
BENCHMARK(TreeMap)->Unit(benchmark::kMillisecond);
BENCHMARK(ArenaTreeMap)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace tessaro
