/*
 * Times the counting of runs of equal bits in a map of 2^31 bits, once over short runs that take
 * turns and once over a single run. The maps are made and filled before the timed loops.
 */
#include "base/bit_map.h"

#include <benchmark/benchmark.h>

namespace tessaro {
namespace {

constexpr uint64_t kTerabyte = uint64_t{1} << 31; // in sectors

// Every second 64 KiB of a terabyte is used.
void WalksFragmentedDisk(benchmark::State &state)
{
    cBitMap map;
    map.Create(kTerabyte, false);
    for (uint64_t at = 0; at < kTerabyte; at += 256)
        map.SetRange(at, 128, true);
    for (auto _ : state) {
        uint64_t runs = 0;
        // Each turn passes one used and one free stretch, 256 bits together, so a walk takes 2^31
        // / 256 = 8,388,608 turns.
        for (uint64_t at = 0; at < kTerabyte; ++runs) {
            at += map.CountSetRun(at);
            at += map.CountClearRun(at);
        }
        benchmark::DoNotOptimize(runs);
    }
}

void LooksThroughFullDisk(benchmark::State &state)
{
    cBitMap map;
    map.Create(kTerabyte, true);
    for (auto _ : state)
        benchmark::DoNotOptimize(map.CountSetRun(0));
}

BENCHMARK(WalksFragmentedDisk)->Unit(benchmark::kMillisecond);
BENCHMARK(LooksThroughFullDisk)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace tessaro
