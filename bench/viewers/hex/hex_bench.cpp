#include "io/images/open_source.h"
#include "viewers/hex/grid/hex_cells.h"
#include "viewers/hex/jobs/pattern_search.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>
#include <random>

namespace tessaro {
namespace {

constexpr int64_t kSize = 1 << 30;

// Random bytes in the system's cache. The file has no name any more.
cRawGridDataProvider &GetSource()
{
    static cRawIOGridDataProvider source([] {
        const std::filesystem::path path = std::filesystem::temp_directory_path() / "tessaro-hex-bench";
        std::string piece(1 << 20, 0);
        std::ranges::generate(piece, [random = std::mt19937()]() mutable { return char(random()); });
        std::ofstream file(path, std::ios::binary);
        for (int64_t done = 0; done < kSize; done += std::ssize(piece))
            file << piece;
        file.close();
        std::unique_ptr<cBaseIO> storage = OpenSource(path);
        std::filesystem::remove(path);
        return storage;
    }());
    return source;
}

// What a search is to be compared with.
void BM_ReadGiB(benchmark::State &state)
{
    cRawGridDataProvider &source = GetSource();
    std::vector<uint8_t> buffer(1 << 20);
    for (auto _ : state) {
        for (int64_t at = 0; at < kSize; at += std::ssize(buffer))
            source.Read(at, buffer);
    }
}
BENCHMARK(BM_ReadGiB)->Unit(benchmark::kMillisecond);

void BM_SearchGiB(benchmark::State &state, std::u16string_view pattern, bool isForward)
{
    struct : cProgressNotifyTarget {
        bool ReportPercent(double) override { return true; }
    } progress;
    const std::unique_ptr<cRawGridDataProvider> source = GetSource().Clone(); // as the job does
    sHexSearchRecord search{.isForward = isForward};
    search.pattern.Parse(pattern);
    for (auto _ : state)
        ScanForPattern(progress, search, *source, 0, kSize, [](int64_t) { return false; });
}
BENCHMARK_CAPTURE(BM_SearchGiB, down, u"DEADBEEF", true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_SearchGiB, up, u"DEADBEEF", false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_SearchGiB, either_case, u"-'word'", true)->Unit(benchmark::kMillisecond);

// Page Down: both panes with 60 new rows of so many bytes.
void BM_PaintPage(benchmark::State &state)
{
    const auto canvas = CreateOffscreenCanvas({1920, 1080});
    const int columns = int(state.range(0));
    cHexViewHexCell digits;
    cHexViewCharCell characters;
    digits.SetSource(&GetSource());
    characters.SetSource(&GetSource());
    int64_t position = 0;
    for (auto _ : state) {
        canvas->Fill({0, 0, 1920, 1080}, 0xFFFFFF);
        for (int i = 0; i < 60 * columns; ++i, ++position) {
            digits.Draw(*canvas, position, {i % columns * 26, i / columns * 17});
            characters.Draw(*canvas, position, {1400 + i % columns * 10, i / columns * 17});
        }
    }
}
BENCHMARK(BM_PaintPage)->Arg(16)->Arg(48)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace tessaro
