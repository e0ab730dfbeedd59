// What a scan costs beside reading: an image in the page cache, examined by workers that test each sector for
// four signatures, as those of file systems do.

#include "scan/core/scan_reader.h"
#include "scan/core/scan_worker_pool.h"
#include "scan/store/virtual_rfs.h"
#include "support/cached_image.h"

#include <benchmark/benchmark.h>

#include <algorithm>

using namespace tessaro;

namespace {

// Only counts matches. It accepts every range and gives no results, so what is timed is the
// reading, the handing out of chunks and the comparing.
class cSignatures : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &, const sScanSettings &) override { return true; }
    void ScanSectors(const cScanChunk &chunk) override
    {
        for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
            const cByteView sector = chunk.From(i);
            const uint32_t start = sector.U32(0);
            // Three signatures are compared with the first four bytes of the sector, the fourth
            // with the eight bytes from offset 3.
            found_ += start == 0x454C4946 || start == 0x44414142 || start == 0x58444E49 ||
                      sector.U64(3) == 0x202020205346544E;
        }
        // Keeps the compiler from dropping the comparisons, whose count nobody reads.
        benchmark::DoNotOptimize(found_);
    }
    void BuildResults(const cFileByTypeInfoProvider *, cProgressNotifyTarget &, eImported) override {}
    std::vector<sScanResultEntry> CollectResults() override { return {}; }

private:
    // Each worker is an object of its own with its own count, so the count needs no lock.
    uint64_t found_ = 0;
};

void Scan(benchmark::State &state, sFreeSpaceHolder (*volumeOf)(uint64_t sectors))
{
    const auto io = Image().Open();
    const sPartRecord range(*io, 0, static_cast<uint64_t>(io->GetBlockCount()));
    for (auto _ : state) {
        // Made anew in every iteration, because the pool takes the workers over. Setting them up
        // is therefore timed too.
        std::vector<cVRFSUniScanWorkerThreadPool::sMember> members;
        for (int64_t i = 0; i < state.range(0); ++i)
            members.push_back({eFsType::Unknown, 1, std::make_unique<cSignatures>()});
        cVRFSUniScanWorkerThreadPool pool(std::move(members), 0, nullptr, {});
        cScanReader reader(range, cScanPlan(range.GetBlockCount(), volumeOf(range.GetBlockCount())));
        // An empty window marks the end of the plan.
        while (const auto window = reader.ReadWindow())
            pool.Scan(window, [] { return true; });
    }
    // The rate goes by the size of the whole image, whatever volume the plan was made with.
    state.SetBytesProcessed(state.iterations() * io->GetByteSize());
}

sFreeSpaceHolder NoVolume(uint64_t) { return {}; }

// Every other cluster of 4 KiB is free.
sFreeSpaceHolder FragmentedVolume(uint64_t sectors)
{
    // Eight sectors of 512 bytes make a unit of 4 KiB, with one bit for each unit. Sectors left
    // over after the last whole unit get no bit.
    sFreeSpaceHolder volume;
    volume.sectorsPerUnit = 8;
    volume.used.Create(sectors / 8, false);
    // 0x55 is 01010101 in binary, so used and free units take turns, across the borders of bytes
    // too. No free stretch is longer than one unit.
    std::ranges::fill(volume.used.Bytes(), uint8_t{0x55});
    return volume;
}

BENCHMARK_CAPTURE(Scan, WholeDisk, NoVolume)
    ->Arg(1)
    ->Arg(4)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MinTime(3);
// The argument is the number of workers, here one and four.
BENCHMARK_CAPTURE(Scan, FragmentedSpace, FragmentedVolume)
    ->Arg(1)
    ->Arg(4)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MinTime(3);

} // namespace
