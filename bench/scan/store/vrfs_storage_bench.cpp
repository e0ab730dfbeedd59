// A volume of ten million files in a million folders, told to the store as the workers tell it.

#include "base/text/format.h"
#include "scan/store/vrfs_storage.h"

#include <benchmark/benchmark.h>

#include <fstream>

namespace tessaro {
namespace {

constexpr uint64_t kFiles = 10'000'000;
constexpr uint64_t kPerFolder = 10;
constexpr uint64_t kRoot = 5;
constexpr uint32_t kTime = 1'600'000'000;

// The second number in statm is the count of resident pages, taken here as 4096 bytes each.
uint64_t ResidentBytes()
{
    uint64_t total = 0;
    uint64_t resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * 4096;
}

// An id for each file, in a row as record numbers are, or apart as first clusters are.
uint64_t IdOf(uint64_t file, uint64_t apart) { return 1000 + file * apart; }

// Every tenth object is a folder and the nine after it are its files, which makes a million
// folders and nine million files. A parent is always put before what it holds.
void Fill(cVFSRSharedMemoryStorageV4 &store, uint64_t apart)
{
    store.ResetWithRoot(kRoot);
    cExtentMap run;
    run.AppendRun(1 << 20, 50'000);
    std::u16string name = u"Holiday pictures 0000000.jpeg";
    for (uint64_t i = 0; i < kFiles; ++i) {
        // Writes the number into the seven digits at positions 17 to 23, last digit first, which
        // is cheaper than formatting ten million names. The largest number, 9,999,999, just fits.
        for (uint64_t rest = i, at = 23; at > 16; rest /= 10, --at)
            name[at] = static_cast<char16_t>(u'0' + rest % 10);
        const uint64_t inFolder = i % kPerFolder;
        // The parent of a folder: the first ten folders lie in the root, and the others in a
        // folder with a lower number. Object 1230 goes into 1230 / 100 * 10 = 120, while file 1234
        // goes into 1230.
        const uint64_t parent =
            i < kPerFolder * kPerFolder ? kRoot : IdOf(i / kPerFolder / kPerFolder * kPerFolder, apart);
        const sVRFSEntry entry{
            inFolder == 0 ? parent : IdOf(i - inFolder, apart), name, {kTime, kTime, kTime}};
        if (inFolder == 0)
            store.PutFolder(IdOf(i, apart), entry);
        else
            store.PutFile(IdOf(i, apart), entry, run);
    }
}

void Add(benchmark::State &state)
{
    for (auto _ : state) {
        // Taken before the store exists, so the difference below is what the store has added.
        const uint64_t before = ResidentBytes();
        cVFSRSharedMemoryStorageV4 store;
        Fill(store, static_cast<uint64_t>(state.range(0)));
        // The memory is read while the store is still alive, but outside the timing.
        state.PauseTiming();
        state.counters["bytes_per_object"] = static_cast<double>(ResidentBytes() - before) / kFiles;
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(kFiles));
}
BENCHMARK(Add)->Arg(1)->Arg(37)->Unit(benchmark::kSecond)->Iterations(1);

void FindAtRandom(benchmark::State &state)
{
    const auto apart = static_cast<uint64_t>(state.range(0));
    cVFSRSharedMemoryStorageV4 store;
    Fill(store, apart);
    uint64_t file = 1;
    for (auto _ : state) {
        // A linear congruential generator that wraps at 64 bits. Its low bits repeat after short
        // periods, so only the upper 32 are used to choose a file.
        file = (file * 6'364'136'223'846'793'005 + 1'442'695'040'888'963'407);
        // Every number below kFiles was put by Fill under this id, so the lookup finds an object
        // to ask for its size.
        benchmark::DoNotOptimize(store.FindObject(IdOf((file >> 32) % kFiles, apart))->GetSize());
    }
}
BENCHMARK(FindAtRandom)->Arg(1)->Arg(37);

void Link(benchmark::State &state)
{
    const uint64_t before = ResidentBytes();
    cVFSRSharedMemoryStorageV4 store;
    Fill(store, static_cast<uint64_t>(state.range(0)));
    // Runs once, as Iterations(1) sets below, so the links are made in a store that has none yet.
    for (auto _ : state)
        store.LinkObjectsIntoTree(nullptr);
    state.counters["bytes_per_object"] = static_cast<double>(ResidentBytes() - before) / kFiles;
}
BENCHMARK(Link)->Arg(1)->Arg(37)->Unit(benchmark::kSecond)->Iterations(1);

} // namespace
} // namespace tessaro
