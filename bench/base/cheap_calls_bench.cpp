// What happens for every read, every listed file and every checked structure.

#include "base/checksums.h"
#include "base/date_time.h"
#include "base/job.h"

#include <benchmark/benchmark.h>

#include <vector>

using namespace tessaro;

namespace {

void AskWhetherToStop(benchmark::State &state)
{
    struct sJob : cJob {
        explicit sJob(benchmark::State &toRun) : state(toRun) {}
        // Stop has to be called here, while `done` and this type's Run still exist; by the time
        // the base's destructor runs, both are gone.
        ~sJob() override { Stop(); }
        int Run() override
        {
            for (auto _ : state)
                benchmark::DoNotOptimize(IsCurrentStopRequested());
            done.Signal();
            return 0;
        }
        benchmark::State &state;
        cSignal done;
    } job(state);
    job.Start();
    // Run signals after its loop. Without this wait the destructor would call Stop while the
    // iterations are still being counted.
    job.done.Wait();
}
BENCHMARK(AskWhetherToStop);

void ShowTimeOfFile(benchmark::State &state)
{
    // Each call gets a time about 28 hours after the last, so no two calls in a row ask for the
    // same day. After some 33,000 calls the sum wraps around, which is well defined for an
    // unsigned number.
    uint32_t time = 1'000'000'000;
    for (auto _ : state)
        benchmark::DoNotOptimize(UnixTimeUtcToLocal(time += 100'003));
}
BENCHMARK(ShowTimeOfFile);

template <uint32_t (*Compute)(cByteView)> void Checksum(benchmark::State &state)
{
    const std::vector<uint8_t> data(static_cast<size_t>(state.range(0)), 0x5A);
    for (auto _ : state)
        benchmark::DoNotOptimize(Compute(data));
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Checksum<ComputeCrc32>)->Arg(24)->Arg(65536);
BENCHMARK(Checksum<ComputeCrc32C>)->Arg(24)->Arg(65536);

} // namespace
