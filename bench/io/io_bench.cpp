// How fast an image in the page cache is read, next to what the machine itself can do, and what a small read
// of metadata costs that is in the cache.

#include "io/async_io.h"
#include "io/cached_io.h"
#include "io/flat_io.h"
#include "io/subrange_io.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

using namespace tessaro;

namespace {

constexpr uint64_t kImageBytes = uint64_t{4} << 30;

// A file that is there for as long as the program runs, and was read once.
class cImage {
public:
    cImage()
    {
        std::ofstream(path_).put(0);
        std::filesystem::resize_file(path_, kImageBytes);
        Cat();
    }
    ~cImage() { std::filesystem::remove(path_); }

    void Cat() const
    {
        if (std::system(("cat " + path_ + " > /dev/null").c_str()) != 0)
            std::abort();
    }
    std::unique_ptr<cBaseIO> Open() const
    {
        auto image = std::make_unique<cFlatIO>();
        if (!image->Open(cNamedFileResource(std::u16string(path_.begin(), path_.end())), true))
            std::abort();
        return image;
    }

private:
    const std::string path_ = std::filesystem::temp_directory_path() / "tessaro-bench.img";
};

const cImage &Image()
{
    static const cImage image;
    return image;
}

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
