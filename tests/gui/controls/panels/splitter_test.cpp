/*
 * Shares a width among panes and moves the bars between them, by mouse and by keys. The first test
 * needs no window and compares the widths after each change of size, share or visibility. The
 * others drag and type on a view stage and read the widths through Ask, on the thread of the view.
 * The expected numbers follow from bars that are 3 wide and from the minimum of each pane.
 */
#include "gui/controls/panels/splitter_child.h"

#include "gui/draw/theme.h"
#include "gui/views/view_stage.h"

namespace tessaro {
namespace {

using cWidths = std::vector<int>;

class cSplitter : public cSplitterChild {
public:
    // The id has to be one that SetPane accepts, because its result is dereferenced at once and a
    // refused id such as -1 gives null.
    cChildElement &Add(int id, int size, int minimum = 0)
    {
        auto pane = std::make_unique<cChildElement>();
        pane->SetMinSize({minimum, 0});
        return *SetPane(id, std::move(pane), size);
    }
    cWidths GetWidths() const
    {
        cWidths widths;
        for (const auto &child : GetChildren())
            widths.push_back(child->GetWidth());
        return widths;
    }
    std::string Describe(const cChildAction &action) const
    {
        const auto *request = dynamic_cast<const cResizeRequestAction *>(&action);
        return request ? "width " + std::to_string(request->width) : "changed";
    }
};

TEST(Splitter, SharesItsWidth)
{
    cSplitter splitter;
    splitter.SetBarWidth(1);
    EXPECT_EQ(splitter.GetBarWidth(), 3);
    EXPECT_EQ(splitter.SetPane(-1, std::make_unique<cChildElement>(), 10), nullptr);
    splitter.Add(1, 150, 40); // before it has a width
    cChildElement &second = splitter.Add(2, 350, 120);
    // The bar takes 3, so 503 leaves 500 to be shared 150 to 350. In 168 the second pane would get
    // 115 of 165, less than its minimum of 120, and the first one gives way to 45. The last width
    // shows that the shares themselves survive such a squeeze.
    for (const auto &[width, widths] : std::initializer_list<std::pair<int, cWidths>>{
             {503, {150, 350}}, {1003, {300, 700}}, {168, {45, 120}}, {503, {150, 350}}}) {
        splitter.SetRect({0, 0, width, 50});
        EXPECT_EQ(splitter.GetWidths(), widths) << width;
    }
    EXPECT_EQ(splitter.GetMinSize().width, 160);
    EXPECT_EQ(second.GetRect(), (sRect{153, 0, 503, 50}));

    splitter.SetPaneSize(1, 25);
    splitter.SetPaneSize(2, 75);
    // Sizes count as shares here: 25 and 75 divide 500 into 125 and 375.
    EXPECT_EQ(splitter.GetWidths(), (cWidths{125, 375}));
    EXPECT_EQ(splitter.GetPaneSize(1), 25);
    splitter.SetPaneSize(1, 0);
    EXPECT_EQ(splitter.GetWidths(), (cWidths{40, 460}));
    splitter.SetPaneSize(1, 50);
    second.Hide();
    splitter.Relayout();
    // A single visible pane needs no bar and gets its 3 pixels too.
    EXPECT_EQ(splitter.GetWidths()[0], 503);

    // The id is in use already, so the new pane replaces the old one and there are still two
    // widths.
    splitter.Add(2, 50);
    EXPECT_EQ(splitter.GetWidths(), (cWidths{250, 250}));
}

using SplitterStage = ViewStage<cSplitter>;

TEST_F(SplitterStage, ABarIsDraggedAsFarAsItsNeighboursAllow)
{
    view.SetRect({0, 0, 400, 100});
    view.SetColours(0x0000FF, 0x00FF00);
    view.SetLineMargins(10, 0);
    view.Add(0, 97, 30);
    view.Add(1, 97, 20);
    view.Add(2, 200);
    Run([&] {
        EXPECT_TRUE(Shows({97, 50}, 0x00FF00));
        EXPECT_TRUE(Shows({98, 50}, 0x0000FF));
        EXPECT_TRUE(Shows({98, 9}, 0x00FF00));
        const auto widths = [&] { return Ask([&] { return view.GetWidths(); }); };
        Drag({98, 50}, {128, 50});
        EXPECT_EQ(widths(), (cWidths{127, 67, 200}));
        // The first two panes have 194 together. The second keeps its minimum of 20, so the bar
        // stops at 174 and the third pane is not touched.
        Drag({128, 50}, {390, 50});
        EXPECT_EQ(widths(), (cWidths{174, 20, 200}));
        Drag({175, 50}, {-50, 50});
        EXPECT_EQ(widths(), (cWidths{30, 164, 200}));

        Call([&] { view.SetLocked(true); });
        TakeReports();
        Drag({31, 50}, {100, 50});
        EXPECT_EQ(TakeReports(), "");
    });
}

TEST_F(SplitterStage, KeysMoveEveryBarInsideItAndGiveTheFocusBack)
{
    view.SetRect({0, 0, 403, 100});
    cChildElement &first = view.Add(0, 200, 175);
    cSplitter &inner = *view.SetPane(1, std::make_unique<cSplitter>(), 200);
    cChildElement &second = inner.Add(0, 50);
    inner.Add(1, 50);
    first.SetFocusable(true);
    Run([&] {
        screen.Type("TAB FK08 RGHT");
        EXPECT_EQ(Ask([&] { return first.GetWidth(); }), 210);
        EXPECT_TRUE(Shows({210, 50}, GetUiTheme().GetColour(kSelectedFill)));
        // Four steps of 10 would lead to 170, but the minimum stops the bar at 175. FK08 then goes
        // on to the inner bar, whose panes have 111 each by now, and one step makes that 101.
        screen.Type("LEFT LEFT LEFT LEFT FK08");
        EXPECT_EQ(Ask([&] { return first.GetWidth(); }), 175);
        screen.Type("LEFT");
        EXPECT_EQ(Ask([&] { return second.GetWidth(); }), 101);
        for (const char *keys : {"FK08", "FK08 RTRN", "FK08 FK08 ESC"}) {
            screen.Type(keys);
            EXPECT_TRUE(Ask([&] { return first.HasFocus(); })) << keys;
        }
        Call([&] { view.SetLocked(true); });
        // A locked splitter is passed over, so the first FK08 already reaches the inner bar.
        screen.Type("FK08 RGHT");
        EXPECT_EQ(Ask([&] { return second.GetWidth(); }), 111);
    });
}

TEST_F(SplitterStage, AnAbsoluteOneFollowsItsPanes)
{
    view.SetRect({0, 0, 400, 100});
    view.SetProportional(false);
    view.SetFiller(300, std::make_unique<cChildElement>());
    view.Add(0, 100);
    view.Add(1, 50);
    Run([&] {
        EXPECT_EQ(Ask([&] { return view.GetWidths(); }), (cWidths{144, 100, 50}));
        TakeReports();
        // The filler is the first child but stands last on the screen. The panes with their bars
        // grow to 300 + 3 + 50 + 3 = 356, more than the 300 of before, so a new width is asked for
        // and the filler shrinks to 0.
        Drag({101, 0}, {301, 0});
        EXPECT_EQ(TakeReports(), "width 356, changed");
        EXPECT_EQ(Ask([&] { return view.GetWidths(); }), (cWidths{0, 300, 50}));
    });
}

} // namespace
} // namespace tessaro
