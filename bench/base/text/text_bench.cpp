// A million names of a disk, and what reading its folders does with each of them.

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/letter_case.h"
#include "base/text/utf8.h"

#include <benchmark/benchmark.h>

#include <vector>

using namespace tessaro;

namespace {

constexpr size_t kNames = 1'000'000;

// All in one block, as on a disk.
struct sNames {
    sNames(std::u16string_view pattern, int codePage)
    {
        // The views can be made only when `bytes` has its final size: growing may move the text
        // and leave earlier views pointing at freed memory. Until then only the end of each name
        // is kept.
        std::vector<size_t> ends;
        for (size_t i = 0; i < kNames; ++i) {
            bytes += WideToMultiByteText(FormatWideText(pattern, i), codePage);
            ends.push_back(bytes.size());
        }
        // Each name starts where the last one ended. With names of 15 bytes the ends are 15, 30
        // and so on, and the second view is substr(15, 15).
        for (size_t start = 0; const size_t end : ends) {
            each.push_back(std::string_view(bytes).substr(start, end - start));
            start = end;
        }
    }

    std::string bytes;
    // These look into `bytes` of the same object, so a copy of the struct would still point into
    // the first one.
    std::vector<std::string_view> each;
};

// The names are made by the caller before the timed loop, and a temporary passed here lives until
// the call returns.
template <class Call> void ForEachName(benchmark::State &state, const sNames &names, Call call)
{
    for (auto _ : state) {
        for (const std::string_view name : names.each)
            benchmark::DoNotOptimize(call(name));
    }
    // Counts the encoded bytes that are read, not the UTF-16 text that comes out.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * names.bytes.size()));
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * kNames));
}

// The least that a decoder can do: make a text of two bytes a character.
void Widen(benchmark::State &state)
{
    // Widening byte by byte gives the right text only because these names are plain ASCII.
    ForEachName(state, sNames(u"IMG_%07u.JPG", 1252),
                [](std::string_view name) { return std::u16string(name.begin(), name.end()); });
}

void Decode(benchmark::State &state, std::u16string_view pattern, int codePage)
{
    ForEachName(state, sNames(pattern, codePage),
                [&](std::string_view name) { return MultiByteToWideText(name, codePage); });
}

void DecodeAndFold(benchmark::State &state, std::u16string_view pattern, int codePage)
{
    ForEachName(state, sNames(pattern, codePage),
                [&](std::string_view name) { return FoldWideText(MultiByteToWideText(name, codePage)); });
}

void CompareNoCase(benchmark::State &state)
{
    // The texts differ only in the case of their letters, so no early difference can cut the
    // comparison short.
    const std::u16string a = u"Фотографии 2015 лето.JPEG";
    const std::u16string b = u"ФОТОГРАФИИ 2015 ЛЕТО.jpeg";
    for (auto _ : state)
        benchmark::DoNotOptimize(CompareWideTextNoCase(a, b));
    // Both texts count: 2 x 25 characters x 2 bytes make 100 bytes an iteration.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * 2 * a.size() * sizeof(char16_t)));
}

} // namespace

BENCHMARK(Widen)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Decode, utf8, u"IMG_%07u.JPG", kUtf8CodePage)->Unit(benchmark::kMillisecond);
// Cyrillic letters take two bytes in UTF-8, so a name has 20 bytes here and 16 in code page 1251
// below. Compare the items per second rather than the bytes.
BENCHMARK_CAPTURE(Decode, utf8_cyrillic, u"Фото %07u.JPG", kUtf8CodePage)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Decode, cp1251, u"Фото %07u.JPG", 1251)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(DecodeAndFold, utf8, u"IMG_%07u.JPG", kUtf8CodePage)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(DecodeAndFold, cp1251, u"Фото %07u.JPG", 1251)->Unit(benchmark::kMillisecond);
BENCHMARK(CompareNoCase);
