#include "base/containers/list_cache.h"

#include <benchmark/benchmark.h>

#include <random>

namespace tessaro {
namespace {

// Small reads scattered over twice (hits: half) of what the cache holds.
void ListCache(benchmark::State &state)
{
    std::mt19937_64 random(1);
    std::vector<uint64_t> keys(65536);
    for (uint64_t &key : keys)
        key = random() % static_cast<uint64_t>(state.range(0)) * 8;
    cListCache cache(4096, 256);
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            cache.Acquire(keys[i++ % keys.size()], [](std::span<uint8_t>) { return true; }));
}

BENCHMARK(ListCache)->ArgName("keys")->Arg(128)->Arg(512);

} // namespace
} // namespace tessaro
