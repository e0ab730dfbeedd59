/*
 * Times three kinds of drawing without a window on screen: the repainting of a form full of
 * buttons, the blending of a stretched picture and the wrapping of a long text. Surfaces, pictures
 * and fonts are obtained before the timed loops, while the canvas of the form is made anew in each
 * iteration, so its clipping starts whole.
 */
#include "gui/draw/canvas.h"
#include "gui/draw/text_layout.h"
#include "gui/draw/theme.h"

#include <benchmark/benchmark.h>

namespace tessaro {
namespace {

// A window of 1280 x 800 full of buttons, each painted as a child of its own.
void BM_RepaintWindowOfControls(benchmark::State &state)
{
    const auto surface = cSurface::Make({1280, 800});
    const cWYTheme &theme = GetUiTheme();
    for (auto _ : state) {
        cCanvas window(*surface, surface->Bounds());
        std::vector<sRect> buttons;
        // Gives 30 rows (y from 4 to 758) of 10 buttons (x from 4 to 1129), 300 in all.
        for (int y = 4; y + 24 < 800; y += 26) {
            for (int x = 4; x + 120 < 1280; x += 125)
                buttons.push_back({x, y, x + 120, y + 24});
        }
        // The buttons are cut out of the clip first, so the fill below paints only the gaps
        // between them and no pixel of a button twice.
        for (const sRect &button : buttons)
            window.ExcludeClipRect(button);
        window.Fill({0, 0, 1280, 800}, theme.GetColour(kFormFill));
        for (const sRect &rect : buttons) {
            // The button's own area was excluded above and has to be let back in before its canvas
            // is made. After the painting it is excluded again.
            window.AddClipRect(rect);
            std::optional<cCanvas> button = window.CreateSubCanvas(rect);
            // Coordinates now count from the button's corner, not from the window's.
            button->DrawRect({0, 0, 120, 24}, 0, theme.GetColour(kFrame));
            button->DrawPictureBlended({1, 1}, *theme.GetPicture(kButtonFace), {118, 22});
            button->DrawPictureBlended({3, 4}, *theme.GetPicture(kOkPicture));
            button->SetTextColours(theme.GetColour(kText));
            button->DrawTextInBox({26, 0, 116, 24}, u"Восстановить", eAlign::Centre);
            window.ExcludeClipRect(rect);
        }
    }
}
BENCHMARK(BM_RepaintWindowOfControls)->Unit(benchmark::kMillisecond);

void BM_StretchPicture(benchmark::State &state)
{
    const auto canvas = CreateOffscreenCanvas({1280, 800});
    const cPicture picture({100, 100}, 0x80402010);
    for (auto _ : state)
        canvas->DrawPictureBlended({}, picture, {400, 300});
}
BENCHMARK(BM_StretchPicture)->Unit(benchmark::kMicrosecond);

void BM_WrapText(benchmark::State &state)
{
    std::u16string text;
    // A hundred sentences make a paragraph far wider than 400 pixels, so many lines have to be
    // broken and justified.
    for (int i = 0; i < 100; ++i)
        text += u"Файлы не найдены. ";
    const auto font = GetFont(6, 16);
    for (auto _ : state)
        benchmark::DoNotOptimize(WrapText(*font, text, 400, eAlign::Justified));
}
BENCHMARK(BM_WrapText)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace tessaro
