/*
 * Times the measuring of single names in several scripts, the drawing of a window full of names
 * and the blending of a picture as large as the surface. Fonts, surfaces and pixels are made
 * before the timed loops, so only the calls on them count.
 */
#include "platform/surface.h"

#include <benchmark/benchmark.h>
#include <string>

namespace tessaro::platform {
namespace {

std::shared_ptr<const cFont> Font() { return cFont::Make({.face = u"Tahoma", .height = 13, .width = 5}); }

void BM_Measure(benchmark::State &state, std::u16string_view text)
{
    const auto font = Font();
    for (auto _ : state)
        benchmark::DoNotOptimize(font->Measure(text));
}
BENCHMARK_CAPTURE(BM_Measure, latin, u"IMG_20240117_093412.jpg");
BENCHMARK_CAPTURE(BM_Measure, chinese, u"我的照片和文件夹副本.jpg");
BENCHMARK_CAPTURE(BM_Measure, arabic, u"مجلد الصور القديمة.jpg");
// The accents are characters of their own that follow their letters, so several code units make
// one visible character.
BENCHMARK_CAPTURE(BM_Measure, decomposed, u"Re\u0301sume\u0301 nai\u0308ve.jpg");

// A window of 1280 x 800 full of file names, as a list shows them.
void BM_DrawList(benchmark::State &state, std::u16string_view name)
{
    const auto font = Font();
    const auto surface = cSurface::Make({1280, 800});
    const cRegion clip(surface->Bounds());
    for (auto _ : state) {
        // 50 rows of 8 names, so one iteration draws 400 names.
        for (int y = 0; y < 800; y += 16) {
            // Clears the row before its names are drawn, or each iteration would draw over the
            // text of the last one.
            surface->Fill(clip, {0, y, 1280, y + 16}, 0xFFFFFF);
            for (int x = 0; x < 1280; x += 160)
                font->Draw(*surface, clip, {x + 2, y + 1}, name, 0x402000);
        }
    }
}
BENCHMARK_CAPTURE(BM_DrawList, latin, u"IMG_20240117_093412.jpg")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_DrawList, arabic, u"مجلد الصور القديمة.jpg")->Unit(benchmark::kMillisecond);

void BM_BlendPicture(benchmark::State &state)
{
    const auto surface = cSurface::Make({1280, 800});
    // One value for each pixel of the surface, since the picture is passed with the surface's
    // size.
    const std::vector<uint32_t> pixels(1280 * 800, 0x80402010);
    for (auto _ : state)
        surface->BlendPicture(surface->Bounds(), {0, 0}, {pixels, surface->Size()});
}
BENCHMARK(BM_BlendPicture)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace tessaro::platform
