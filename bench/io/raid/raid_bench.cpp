// How fast arrays are read whose members lie in the page cache, next to `cat` of those members.

#include "io/flat_io.h"
#include "io/raid/raid6_io.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

using namespace tessaro;

namespace {

constexpr int kMembers = 5;
constexpr int64_t kMemberBytes = 256 << 20;

// Files that are there for as long as the program runs. Their parity is wrong, which costs no time.
class cMemberFiles {
public:
    // Writes five files of 256 MiB, 1.25 GiB in all, which leaves their content in the page cache
    // as far as memory allows.
    cMemberFiles()
    {
        std::filesystem::create_directory(folder_);
        const std::string content(kMemberBytes, 'x');
        for (int i = 0; i < kMembers; ++i)
            std::ofstream(folder_ / std::to_string(i)) << content;
    }
    ~cMemberFiles() { std::filesystem::remove_all(folder_); }

    bool Cat() const { return std::system(("cat " + folder_.string() + "/* > /dev/null").c_str()) == 0; }
    // The first `missing` members are left out: 1 leaves out member 0, and 2 leaves out members 0
    // and 1. Placeholders keep the other members at their positions in the array.
    cNestedIOResourceChain Open(int64_t missing) const
    {
        cNestedIOResourceChain members;
        for (int i = 0; i < kMembers; ++i) {
            cFlatIO file;
            // A file that fails to open becomes a placeholder as well, so the array is then
            // measured with one member fewer.
            if (i >= missing &&
                file.Open(cNamedFileResource((folder_ / std::to_string(i)).u16string()), true))
                members.AddMember(file);
            else
                members.AddPlaceholder();
        }
        return members;
    }

private:
    const std::filesystem::path folder_ = std::filesystem::temp_directory_path() / "tessaro-bench-members";
};

const cMemberFiles &Files()
{
    // Made on first use. The benchmarks here all ask for it before their timed loops, so writing
    // the files is not measured.
    static const cMemberFiles files;
    return files;
}

void CatOfMembers(benchmark::State &state)
{
    const cMemberFiles &files = Files();
    for (auto _ : state)
        benchmark::DoNotOptimize(files.Cat());
    state.SetBytesProcessed(kMembers * kMemberBytes * state.iterations());
}

void ReadWhole(benchmark::State &state, cRaidIO &array)
{
    constexpr uint32_t kBlocks = 2048;
    std::vector<uint8_t> buffer(kBlocks * kBlockSize);
    for (auto _ : state) {
        // Reading moves the position on, so without this every iteration after the first would
        // start at the end and read nothing.
        array.SeekBlock(0);
        // Ends at zero, the end of the array, and also at a negative result.
        while (array.ReadBlocks(buffer.data(), kBlocks) > 0)
            benchmark::DoNotOptimize(buffer.data());
    }
    // Counts the size of the array, whereas CatOfMembers counts all the bytes of its members,
    // parity included. Keep this in mind when comparing the two rates.
    state.SetBytesProcessed(array.GetByteSize() * state.iterations());
}

// The arguments: missing members, and the blocks of a stripe.
void Raid5(benchmark::State &state)
{
    cRaid5IO array;
    array.OpenWithLayout(Files().Open(state.range(0)), {.stripeBlocks = uint32_t(state.range(1))}, false,
                         true);
    ReadWhole(state, array);
}

void Raid6(benchmark::State &state)
{
    cRaid6IO array;
    array.OpenWithLayout(Files().Open(state.range(0)), {.stripeBlocks = uint32_t(state.range(1))}, {}, false,
                         true);
    ReadWhole(state, array);
}

// Real time is needed here because `cat` runs in another process, whose CPU time would not be
// counted.
BENCHMARK(CatOfMembers)->Unit(benchmark::kMillisecond)->UseRealTime();
// Four runs: with all members and with the first one missing, each with both sizes of stripe.
BENCHMARK(Raid5)->ArgsProduct({{0, 1}, {128, 1024}})->Unit(benchmark::kMillisecond)->UseRealTime();
// Two missing members are the most that RAID 6 can make up for, so both parities are needed.
BENCHMARK(Raid6)->ArgsProduct({{2}, {128, 1024}})->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
