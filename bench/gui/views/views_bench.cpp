// Lists and trees of 100,000 items. Scrolling is timed in a window of 1200 x 800 on a screen of its own, from
// the step until its pixels are sent there.

#include "base/text/format.h"
#include "gui/core/window_maker.h"
#include "gui/draw/artwork.h"
#include "gui/views/list_view_child.h"
#include "gui/views/tree/tree_view_child.h"
#include "support/screen.h"

#include <benchmark/benchmark.h>

namespace tessaro {
namespace {

constexpr int kItems = 100'000;
enum eColumn { kName, kMark, kDate, kKind, kSize, kColumns };

const std::vector<std::u16string> &GetNames()
{
    // Made once, on the first call, and shared by the list and the tree.
    static const auto names = [] {
        std::vector<std::u16string> made;
        // The product wraps at 32 bits, which scatters the numbers so that the names are not in
        // order from the start: 0, 1 and 2 give 00000000, 10368889 and 03960563. The shift leaves
        // 24 bits, at most 16,777,215, which fits the eight digits.
        for (uint32_t i = 0; i < kItems; ++i)
            made.push_back(FormatWideText(u"Фотография IMG_%08d.jpg", i * 2654435761U >> 8));
        return made;
    }();
    return names;
}

const cPictureMap *GetPictures()
{
    // Static, because the views get only a pointer to the map and it has to outlive them.
    static const cPictureMap pictures = [] {
        cPictureMap map;
        map.Set(0, GetArtwork(eArt::RowImage));
        map.Set(1, GetArtwork(eArt::ForecastGood));
        return map;
    }();
    return &pictures;
}

std::unique_ptr<cListViewChild> MakeList()
{
    auto list = std::make_unique<cListViewChild>();
    for (int column = 0; column < kColumns; ++column)
        list->AddColumn(column, u"Column", 220);
    list->SetColumnSortProvider(kName, std::make_unique<cListViewChild::cListViewNameSortProvider>());
    // Sorts by the number kept with the cell, not by its text, which is the same in every row.
    list->SetColumnSortProvider(kSize, std::make_unique<cListViewChild::cListViewU64PramSortProvider>(
                                           [](const cListViewChild::sCell &cell) { return cell.data; }));
    list->SetRowPictures(GetPictures());
    list->ShowCheckBoxes(true);
    list->BeginUpdate();
    for (const std::u16string &name : GetNames()) {
        const int item = list->AddItem(kName, name, 0);
        list->SetItem(item, kMark, std::nullopt, 1);
        list->SetItem(item, kDate, u"24.12.2024 18:30:00");
        list->SetItem(item, kKind, u"Изображение");
        // The numbers are out of order too: item 1 gets 40503 and item 2 gets 81006 - 65521 =
        // 15485. There are more items than possible remainders, so some values repeat and the sort
        // meets equal keys.
        list->SetItem(item, kSize, u"1234 KB", -1, uint32_t(item) * 40503U % 65521);
    }
    list->EndUpdate();
    return list;
}

std::unique_ptr<cTreeViewChild> MakeTree()
{
    auto tree = std::make_unique<cTreeViewChild>();
    tree->SetPictureList(GetPictures());
    tree->BeginUpdate();
    cTreeViewChild::cTreeViewItem *branch = nullptr;
    for (size_t i = 0; i < kItems; ++i) {
        // Every hundredth item goes to the top level and the 99 after it go below it, which makes
        // 1000 branches of 99 items.
        auto &item = tree->InsertItem(i % 100 ? branch : nullptr,
                                      std::make_unique<cTreeViewChild::cTreeViewItem>(GetNames()[i], 0));
        // Changes only when a new branch has been inserted; the items below a branch leave it as
        // it is.
        branch = i % 100 ? branch : &item;
    }
    tree->EndUpdate();
    return tree;
}

// Each painting asks for the next step.
class cScroller : public cChildElement {
public:
    // The view is handed over to the base as a child, and only a reference to it is kept here.
    cScroller(benchmark::State &state, std::unique_ptr<cScrollableElement> view)
        : state_(state), view_(AddAnchoredChild(std::move(view), {0, 0, -1, -1}))
    {
    }

private:
    static constexpr int kPainted = 100;

    // Only posts the action. The scrolling is left to HandleAction, so the view does not move in
    // the middle of a painting.
    void OnPaint(cCanvas & /*canvas*/) override { PostActionKind(kPainted); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (action.kind != kPainted)
            return cChildElement::HandleAction(origin, action);
        // KeepRunning has already returned false, so paintings that still come in must not ask it
        // again.
        if (isOver_)
            return true;
        // Takes the place of the usual loop over the state: one call for each painting, so an
        // iteration lasts from one painting to the next.
        isOver_ = !state_.KeepRunning();
        if (isOver_)
            EndModal(0);
        // Starts over near the top instead of stopping at the end. If the content were 1,000,000
        // pixels high in a window of 800, a step of 9973 from 995,000 would lead to 1,004,973 %
        // 999,200 = 5773. The content has to be higher than the window, or the divisor would not
        // be positive.
        view_.ScrollTo(
            {0, (view_.GetScrollY() + int(state_.range())) % (view_.GetContentHeight() - GetHeight())});
        return true;
    }

    benchmark::State &state_;
    cScrollableElement &view_;
    bool isOver_ = false;
};

void Scroll(benchmark::State &state, std::unique_ptr<cScrollableElement> view)
{
    // Declared first so that it exists before the window is made and until its run is over.
    const cTestScreen screen;
    cWindowMaker::Make()->RunMainWindow(u"Scrolling", {1200, 800},
                                        std::make_unique<cScroller>(state, std::move(view)));
}

template <auto Make> void BM_Fill(benchmark::State &state)
{
    // Makes the names before the timing starts; otherwise the first filling would pay for them.
    GetNames();
    for (auto _ : state) {
        auto view = Make();
        // Only the filling is timed, not the destruction of the view.
        state.PauseTiming();
        view.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(BM_Fill<MakeList>)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_Fill<MakeTree>)->Unit(benchmark::kMillisecond);

// By one column, from the order of the other.
void BM_SortList(benchmark::State &state)
{
    const std::unique_ptr<cListViewChild> list = MakeList();
    for (auto _ : state) {
        state.PauseTiming();
        // Puts the list in the order of the other column, untimed. Without it, all sorts after the
        // first would start from a list already in order.
        list->SortByColumn(state.range() == kName ? kSize : kName);
        state.ResumeTiming();
        list->SortByColumn(int(state.range()));
    }
}
BENCHMARK(BM_SortList)->Arg(kName)->Arg(kSize)->Unit(benchmark::kMillisecond);

// By the pixels of a row, and by those of a jump to rows that were never in sight.
template <auto Make> void BM_Scroll(benchmark::State &state) { Scroll(state, Make()); }
// A step of 22 leaves most rows in sight, while 9973 is more than the window's height and leaves
// none. The fixed count gives both the same number of paintings.
BENCHMARK(BM_Scroll<MakeList>)->Arg(22)->Arg(9973)->Iterations(200)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_Scroll<MakeTree>)->Arg(22)->Arg(9973)->Iterations(200)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace tessaro
