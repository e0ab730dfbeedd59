#include "gui/views/grid/grid_child.h"
#include "gui/views/grid/simple_grid_child.h"
#include "gui/views/view_stage.h"

namespace tessaro {
namespace {

using std::to_string;

// --- Cells to choose from

class cTiles : public cSimpleGridChild {
public:
    std::string Describe(const cChildAction &action) const
    {
        return (action.kind == kCellActivated ? "open " : "") +
               to_string(dynamic_cast<const cCellAction &>(action).index);
    }

    int count = 10;
    bool wraps = false;

private:
    void DrawCell(cCanvas &canvas, int index, bool isCursor) override
    {
        canvas.Fill({-50, -50, 500, 500}, isCursor ? 0xFF0000 : uint32_t(index));
    }
    int GetCellWidth() const override { return 100; }
    int GetCellHeight() const override { return 80; }
    int GetCellCount() const override { return count; }
    int GetSpacing() const override { return 20; }
    int GetMaxGap() const override { return 40; }
    bool WrapsRows() const override { return wraps; }
};

TEST(SimpleGrid, FillsItsWidthWithCells)
{
    cTiles grid;
    for (const auto &[width, fourth] : {std::pair{500, sPoint{400, 10}},
                                        {590, {440, 10}},
                                        {250, {150, 110}},
                                        {100, {0, 310}},
                                        {90, {0, 310}}}) {
        grid.SetRect({0, 0, width, 1000});
        EXPECT_EQ(grid.GetCellRect(3), sRect::At(fourth, {100, 80})) << width;
        EXPECT_EQ(grid.CellAt(fourth), 3);
        EXPECT_EQ(grid.CellAt({fourth.x - 1, fourth.y}), -1);
        EXPECT_EQ(grid.CellAt({fourth.x, fourth.y + 80}), -1);
    }
    grid.SetCursor(3, false);
    grid.SetRect({0, 0, 480, 200}); // the scroll bar takes the room of the fourth column
    EXPECT_EQ(grid.GetContentHeight(), 400);
    EXPECT_EQ(grid.GetCursor(), 3);
    grid.count = 9;
    grid.Relayout();
    EXPECT_EQ(grid.GetCursor(), -1);
}

using TileStage = ViewStage<cTiles>;

TEST_F(TileStage, ObeysKeysAndMouse) // three columns
{
    Run([&] {
        Play({{"TAB HOME UP LEFT", ""},
              {"RGHT RGHT RGHT RGHT", "0, 1, 2"},
              {"DOWN DOWN DOWN LFSH+LEFT", "5, 8"},
              {"END LEFT RTRN SPCE", "9, open 9, open 9"}});
        EXPECT_TRUE(Shows({60, kSize.height - 2}, 0xFF0000));
        Call([&] { view.wraps = true; });
        Play({{"LEFT RGHT UP PGUP", "8, 9, 6, 0"}});

        EXPECT_TRUE(Shows({200, 140}, 4));
        EXPECT_TRUE(Shows({200, 90}, 0xFFFFFF));
        DoubleClickAt({200, 140});
        ClickAt({200, 90});
        EXPECT_EQ(TakeReports(), "4, open 4, -1");
        Play({{"SPCE SPCE", "0, open 0"}}); // the frame of the focus was around the first
    });
}

// --- Units in rows

// Cells of 10 x 10, whose colour is their index. Takes the letter x, and Insert as a key that leads to 3.
class cUnits : public cGridCell {
public:
    struct cData : cGridDataProvider {
        int64_t GetSize() const override { return size; }
        int64_t size = 1024;
    } data;
    std::string asked;

    cUnits() { SetDataProvider(&data); }

private:
    sSize Measure() const override { return {10, 10}; }
    void Draw(cCanvas &canvas, int64_t index, sPoint at) override
    {
        canvas.Fill(sRect::At(at, Measure()), GetSelection().Contains(index) ? 0xFF0000 : uint32_t(index));
    }
    std::optional<int64_t> OnChar(char16_t character, int64_t cursor) override
    {
        return character == u'x' ? std::optional(cursor + 1) : std::nullopt;
    }
    std::optional<int64_t> OnKey(int key, platform::sModifiers, int64_t) override
    {
        return key == platform::kKeyInsert ? std::optional<int64_t>(3) : std::nullopt;
    }
    bool OnContextMenu(cGridChild &, int64_t index, sPoint at) override
    {
        asked += "menu " + to_string(index) + " at " + to_string(at.x);
        return true;
    }
    bool OnDoubleClick(cGridChild &, int64_t index) override
    {
        asked += "double " + to_string(index) + ", ";
        return true;
    }
};

class cGrid : public cGridChild {
public:
    cGrid()
    {
        SetFocusable(true);
        SetCellModel(&model, 16);
    }
    std::string Describe(const cChildAction &action) const
    {
        if (const auto *selected = dynamic_cast<const cNotifySelectedAction *>(&action))
            return to_string(selected->start) + "+" + to_string(selected->length);
        constexpr const char *kNames[] = {"", "typed ", "top ", "rows ", "undo", "enter"};
        const auto *notice = dynamic_cast<const cNotifyCursorAction *>(&action);
        return kNames[action.kind - kCursorMoved] + (notice ? to_string(notice->value) : "");
    }

    cUnits model;
};

TEST(Grid, CountsRowsWithAndWithoutBlocks)
{
    struct sCase {
        int64_t size, block, rows, index, row;
    };
    constexpr int64_t kHuge = int64_t{1} << 50;
    for (const sCase &each : {sCase{1025, -1, 65, 1024, 64},
                              {1025, 0, 65, 17, 1},
                              {1024, 512, 66, 512, 33},
                              {50, 20, 7, 39, 4},
                              {32, INT64_MAX, 2, 31, 1},
                              {kHuge, 1, 2 * kHuge, kHuge - 1, 2 * kHuge - 2}}) {
        cGrid grid;
        grid.model.data.size = each.size;
        grid.SetBlockSize(each.block);
        EXPECT_EQ(grid.GetRowCount(), each.rows) << each.block;
        EXPECT_EQ(grid.RowOfIndex(each.index), each.row) << each.block;
        EXPECT_EQ(grid.RowStartIndex(each.row) + grid.ColumnOfIndex(each.index), each.index) << each.block;
        EXPECT_EQ(grid.RowStartIndex(each.rows), -1);
    }
    cGrid grid;
    grid.SetBlockSize(512);
    grid.SetTopRow(32, false);
    EXPECT_EQ(grid.RowStartOfTopPlus(0), -1);
    EXPECT_EQ(grid.RowStartOfTopPlus(2), 528);
    EXPECT_EQ(grid.IndexOfTopPlus(2), 16);
    EXPECT_FALSE(grid.SetUnitsPerRow(0));
    grid.SetRect({0, 0, 160, 25});
    EXPECT_EQ(grid.GetVisibleRows(), 2);
    grid.SetPartialRow(true);
    EXPECT_EQ(grid.GetVisibleRows(), 3);
}

TEST(Grid, StaysInsideDataThatShrinks)
{
    cGrid grid;
    grid.SetRect({0, 0, 160, 100});
    EXPECT_FALSE(grid.SetCursorIndex(1025));
    EXPECT_FALSE(grid.SetCursor(1024, false));
    EXPECT_TRUE(grid.SetCursorIndex(1024));
    grid.SelectRange(1000, INT64_MAX, false);
    EXPECT_EQ(grid.model.GetSelection(), (cGridCell::sSelection{1000, 24}));

    grid.model.data.size = 100;
    grid.DataChanged(false);
    EXPECT_EQ(grid.GetCursor(), 99);
    EXPECT_EQ(grid.GetTopRow(), 5);
    grid.model.data.size = 0;
    grid.DataChanged(false);
    for (const int key :
         std::initializer_list<int>{'A', platform::kKeyEnd, platform::kKeyDown, platform::kKeyPageUp})
        grid.OnKeyDown(key, {.control = true});
    EXPECT_EQ(grid.GetCursor(), 0);
    EXPECT_EQ(grid.model.GetSelection(), cGridCell::sSelection{});
}

TEST(Grid, ScrollsFartherWhenTheWheelIsSpun)
{
    cGrid grid;
    for (const auto &[isUp, notches, top] :
         {std::tuple{false, 3, 9}, {true, 1, 8}, {false, 99, 62}, {true, 99, 0}}) {
        grid.OnMouseWheel({}, isUp, notches, {});
        EXPECT_EQ(grid.GetTopRow(), top);
    }
    grid.EnableMouseScrolling(false);
    EXPECT_FALSE(grid.OnMouseWheel({}, false, 1, {}));
}

using GridStage = ViewStage<cGrid>;

TEST_F(GridStage, ObeysTheKeys) // a block is a row of 16, one of 4 and an empty one
{
    view.SetBlockSize(20);
    Run([&] {
        EXPECT_EQ(TakeReports(), "rows 30");
        Play({{"TAB LEFT UP HOME", ""},
              {"END DOWN DOWN UP RGHT", "15, 19, 23, 19, 20"},
              {"LFSH+RGHT LFSH+UP", "20+2, 21, 17+4, 17"},
              {"ESC ESC RTRN LCTL+AB01", "-1+0, enter, undo"},
              {"PGDN PGUP", "217, top -1, 17, top 16"},
              {"LCTL+END", "1023, top 836"},
              {"LCTL+HOME LCTL+AC01", "0, top 0, 0+1024, 1023, top 836"},
              {"INS AB03", "3"},
              {"AB02", "-1+0, typed 3, 4, top 0"}});
    });
}

TEST_F(GridStage, SelectsWithTheMouseAndScrollsBeyondItsEdge)
{
    view.SetBlockSize(20);
    Run([&] {
        TakeReports();
        EXPECT_TRUE(Shows({15, 35}, 21));
        EXPECT_TRUE(Shows({45, 15}, 0xFFFFFF));
        Drag({25, 5}, {300, 15});
        ClickHolding("LFSH", {5, 25});
        EXPECT_EQ(TakeReports(), "2, 2+18, 19, 2+19, 20");
        EXPECT_TRUE(Shows({5, 35}, 0xFF0000));

        DoubleClickAt({55, 35});
        ClickAt({45, 15}, 3);
        ClickAt({35, 15}, 3);
        EXPECT_EQ(Ask([&] { return view.model.asked; }),
                  "double 25, menu 19 at " + to_string(kCorner.x + 35));

        MoveTo({5, 5});
        screen.HoldButton(1, true);
        MoveTo({300, kSize.height + 250});
        EXPECT_TRUE(
            Eventually([&] { return Ask([&] { return view.model.GetSelection().length; }) == 1024; }));
        screen.HoldButton(1, false);
        TakeReports();
        MoveTo({5, -50});
        EXPECT_EQ(TakeReports(), "");
    });
}

} // namespace
} // namespace tessaro
