// How fast an image in the page cache is read, next to what the machine itself can do, and what a small read
// of metadata costs that is in the cache.

#include "io/async_io.h"
#include "io/views/cached_io.h"
#include "io/views/subrange_io.h"
#include "support/cached_image.h"

#include <benchmark/benchmark.h>

#include <random>

using namespace tessaro;

namespace {

void Cat(benchmark::State &state)
{
    const cImage &image = Image();
    for (auto _ : state)
        image.Cat();
    state.SetBytesProcessed(static_cast<int64_t>(kImageBytes) * state.iterations());
}

void SequentialReader(benchmark::State &state)
{
    const cSubrangeIO partition(Image().Open(), 2048);
    for (auto _ : state) {
        cAsyncIO reader;
        reader.SetTolerant(true);
        reader.Open(partition);
        reader.Start(0, partition.GetBlockCount());
        while (const cAsyncIO::sChunk *chunk = reader.WaitChunk())
            benchmark::DoNotOptimize(chunk->data);
    }
    state.SetBytesProcessed(partition.GetByteSize() * state.iterations());
}

// Reads of `length` bytes from anywhere in the half MiB that the cache holds, seen through a partition.
void CachedRead(benchmark::State &state)
{
    const auto length = static_cast<uint32_t>(state.range(0));
    cCachedIO cache(std::make_unique<cSubrangeIO>(Image().Open(), 2048));
    std::mt19937 random;
    std::vector<uint64_t> offsets(4096);
    for (uint64_t &offset : offsets)
        offset = random() % (512 * 1024);
    std::vector<uint8_t> buffer(length);
    size_t i = 0;
    for (auto _ : state) {
        cache.ReadBytes(buffer.data(), offsets[i++ % offsets.size()], length);
        benchmark::DoNotOptimize(buffer.data());
    }
}

BENCHMARK(Cat)->Unit(benchmark::kMillisecond)->UseRealTime()->MinTime(3);
BENCHMARK(SequentialReader)->Unit(benchmark::kMillisecond)->UseRealTime()->MinTime(3);
BENCHMARK(CachedRead)->Arg(16)->Arg(512)->Arg(1024)->Arg(4096);

} // namespace
