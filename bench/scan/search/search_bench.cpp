// A search through a million names, a thousand in each folder of a scan's result.

#include "base/text/format.h"
#include "scan/search/search_job.h"
#include "scan/store/virtual_rfs.h"

#include <benchmark/benchmark.h>

namespace tessaro {
namespace {

void SearchMillionNames(benchmark::State &state, const char16_t *query)
{
    constexpr uint64_t kFolders = 1000;
    constexpr uint64_t kFiles = 1'000'000;
    cVirtualRFS found(eFsType::Ntfs, 0);
    for (uint64_t id = 1; id <= kFolders; ++id)
        found.GetStore().PutFolder(id, {0, FormatWideText(u"Folder %d", id), {1}});
    // File ids go on where those of the folders end. File 2500 gets id 1001 + 2500 = 3501 and
    // parent 1 + 2500 / 1000 = folder 3.
    for (uint64_t i = 0; i < kFiles; ++i)
        found.GetStore().PutDataFile(
            kFolders + 1 + i, {1 + i / kFolders, FormatWideText(u"Holiday photo %07d.JPG", i), {1}}, {});
    // Comes after all objects are in the store and before the search, which starts from object 0.
    found.GetStore().LinkObjectsIntoTree(nullptr);

    // Declared before the job, whose callback uses it, so it is destroyed after the job.
    cSignal ended;
    cAsyncSearchJob job([&] { ended.Signal(); });
    for (auto _ : state) {
        job.StartSearch({*found.GetObjectById(0), query, u"Found"});
        ended.Wait();
    }
    state.SetItemsProcessed(state.iterations() * int64_t{kFiles});
}
// No name contains "letter" and none ends in ".png", so both queries have to go through all the
// names without a hit.
BENCHMARK_CAPTURE(SearchMillionNames, part, u"letter")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SearchMillionNames, pattern, u"*o*o*.png")->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
} // namespace tessaro
