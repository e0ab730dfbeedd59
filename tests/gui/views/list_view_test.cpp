/*
 * Exercises the list view and a simpler list without columns, partly on bare objects and partly
 * through simulated keys, clicks and looks at single pixels. cList gives the view two sortable
 * columns and turns its actions into short words, which the scenarios on ListStage collect with
 * TakeReports or compare through Play. There "0>1" tells that the current row went from id 0 to id
 * 1, with -1 for none. Scenarios inside Run use Ask to read the view and Call to change it. Ids
 * stay with their rows while positions change with sorting and removal, so the expectations keep
 * the two apart.
 */
#include "gui/views/list_view_child.h"

#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/views/header_child.h"
#include "gui/views/simple_list_view_element.h"
#include "gui/views/view_stage.h"

namespace tessaro {
namespace {

using cIds = std::vector<int>;
using std::to_string;

cPictureRef Square(int side, uint32_t colour)
{
    // Red and blue change places because a picture holds them the other way round from the colours
    // that Shows compares: 0x000080 becomes 0xFF800000 here.
    return std::make_shared<const cPicture>(sSize{side, side}, 0xFF000000 | WithRedAndBlueSwapped(colour));
}

// Column 0 sorts by its text and column 1 by the number in the data of its cells, so the text of a
// size plays no part in the order.
class cList : public cListViewChild {
public:
    cList()
    {
        AddColumn(0, u"Name", 150);
        AddColumn(1, u"Size", 100);
        SetColumnSortProvider(0, std::make_unique<cListViewNameSortProvider>());
        SetColumnSortProvider(
            1, std::make_unique<cListViewU64PramSortProvider>([](const sCell &cell) { return cell.data; }));
    }
    void Fill(std::initializer_list<std::u16string_view> names)
    {
        for (const std::u16string_view name : names)
            AddItem(0, name);
    }
    cIds GetOrder() const
    {
        cIds order;
        for (int position = 0; position < GetItemCount(); ++position)
            order.push_back(GetItemAt(position));
        return order;
    }
    cIds GetSelected() const
    {
        cIds selected;
        // The first call names no row and so begins the walk; the later ones go on from the row
        // just found until kNoItem ends it.
        for (int item = GetNextSelectedItemId(); item != kNoItem; item = GetNextSelectedItemId(item))
            selected.push_back(item);
        return selected;
    }
    // Takes off the header and the frame, which is one pixel high above and below.
    int GetRowsHeight() const { return GetContentHeight() - 2 - GetHeader().GetHeight(); }

    std::string Describe(const cChildAction &action) const
    {
        // A change is told by its type and needs two ids, so it has to be picked out before the
        // kind is used as an index.
        if (const auto *change = dynamic_cast<const cListViewItemChangeAction *>(&action))
            return to_string(change->previous) + ">" + to_string(change->id);
        // Indexed by the distance from kItemActivated. The empty second name only keeps the later
        // ones in step with their kinds, and a kind outside these seven has no entry.
        constexpr const char *kNames[] = {"open", "", "refresh", "back", "check", "sort", "delete"};
        const auto *item = dynamic_cast<const cListViewItemAction *>(&action);
        return kNames[action.kind - kItemActivated] + (item ? " " + to_string(item->id) : "");
    }
};

int RowHeight() { return CreateNormalFont()->Height() + 4; }
// The middle of a row by position, not by id, in a list that is not scrolled. The default x lies
// in column 0, which is 150 wide.
sPoint InRow(int row, int x = 100)
{
    return {x, 1 + GetUiTheme().GetMetric(kListHeaderHeight) + row * RowHeight() + RowHeight() / 2};
}

TEST(ListView, KeepsItsCells)
{
    cList list;
    EXPECT_FALSE(list.SetItem(-1, 0, u"none"));
    EXPECT_EQ(list.AddItem(0, u"first", 3, 77), 0);
    // Setting a cell of an unknown id makes the row, at the end. Positions therefore follow the
    // order of creation: 0, 9, 4.
    EXPECT_TRUE(list.SetItem(9, 1, u"ninth"));
    EXPECT_TRUE(list.SetItem(4, 0, u"fourth", -1, 44));
    EXPECT_EQ(list.GetOrder(), (cIds{0, 9, 4}));
    // Goes by the value of the ids, not by position: 4 comes after 0 although row 9 stands between
    // them. An id without a row has no successor.
    EXPECT_EQ(list.GetNextItemIdAfter(0), 4);
    EXPECT_EQ(list.GetNextItemIdAfter(1), -1);

    // Without a text the cell keeps both its text and its data, and only the picture changes.
    list.SetItem(0, 0, std::nullopt, 5);
    EXPECT_EQ(list.GetCellText(0, 0), u"first");
    EXPECT_EQ(list.GetCellData(0, 0), 77U);
    EXPECT_EQ(list.GetCellPictureIndex(0, 0), 5);
    EXPECT_EQ(list.GetCellPictureIndex(0, 1), -1);

    EXPECT_FALSE(list.SelectItemByData(0, 45));
    EXPECT_TRUE(list.SelectItemByData(0, 44));
    // Row 4 is the current one. It moves up from position 2 to 1 when row 9 goes, and its own
    // removal leaves no current row.
    EXPECT_TRUE(list.RemoveItem(9));
    EXPECT_EQ(list.GetItemPosition(list.GetCurrentItemId()), 1);
    EXPECT_TRUE(list.RemoveItem(4));
    EXPECT_FALSE(list.RemoveItem(4));
    EXPECT_EQ(list.GetCurrentItemId(), -1);
    // The removed ids 4 and 9 leave no trace in the numbering: with only row 0 left the next id is
    // 1.
    EXPECT_EQ(list.AddItem(0, u"again"), 1);
    list.ClearAll();
    EXPECT_EQ(list.GetFirstItemId(), -1);
    EXPECT_EQ(list.GetRowsHeight(), 0);
}

TEST(ListView, MakesRowsAsHighAsTheirCells)
{
    cPictureMap selected;
    // Only the map for selected rows has picture 1. A row must be high enough for it even while it
    // is not selected, or it would change its height with the selection.
    selected.Set(1, Square(30, 0));
    cList list;
    list.SetRowPictures(nullptr, nullptr, &selected);
    EXPECT_FALSE(list.EndUpdate());
    list.BeginUpdate();
    list.Fill({u"", u"text"});
    // Rows added between BeginUpdate and EndUpdate do not count until the update ends. EndUpdate
    // returns false when none was begun, as above.
    EXPECT_EQ(list.GetRowsHeight(), 0);
    EXPECT_TRUE(list.EndUpdate());
    // A row with an empty text still takes 13 pixels.
    EXPECT_EQ(list.GetRowsHeight(), 13 + RowHeight());
    list.SetItem(0, 1, std::nullopt, 1);
    list.SetRowSpacing(2);
    // Row 0 now has the picture of 30 and 4 pixels around it, which makes 34. The spacing is added
    // once for each of the two rows.
    EXPECT_EQ(list.GetRowsHeight(), 34 + RowHeight() + 2 * 2);

    // A hidden column no longer holds its row open, so row 0 falls back to 13. The width is that
    // of column 0, 3 more pixels and the frame on both sides.
    list.ShowColumn(1, false);
    EXPECT_EQ(list.GetRowsHeight(), 13 + RowHeight() + 2 * 2);
    EXPECT_EQ(list.GetContentWidth(), 1 + 150 + 3 + 1);
    list.ShowHeader(false);
    EXPECT_EQ(list.GetContentHeight(), 1 + 13 + RowHeight() + 2 * 2 + 1);
}

class ListStage : public ViewStage<cList> {
protected:
    cIds Selected()
    {
        return Ask([&] { return view.GetSelected(); });
    }
};

TEST_F(ListStage, SortsByTheColumnThatIsClicked)
{
    // Names are compared by code point and with regard to case: "B" comes before "a", and U+1F600
    // after U+FFFD although its first UTF-16 unit is the smaller one. The two rows named "a" show
    // what becomes of equals.
    view.Fill({u"b", u"\U0001F600", u"", u"ab", u"\uFFFD", u"a", u"B", u"a"});
    // The first pair fixes the type for the whole list, so its ULL is needed for ~0ULL to fit.
    // Rows 2, 4, 5 and 7 get no size.
    for (const auto &[item, size] : {std::pair{0, 5ULL}, {1, ~0ULL}, {3, 5}, {6, 1}})
        view.SetItem(item, 1, u"size", -1, size);
    view.AddColumn(2, u"Neither", 60);
    view.SetColumnSortProvider(2, std::make_unique<cList::cListViewU64PramSortProvider>());
    Run([&] {
        // A second click on a column turns its order round, equals included. Sorting by size
        // starts from the order then shown: the rows without a size come first as 4, 7, 5, 2, and
        // rows 0 and 3, both with 5, keep their places. Column 2 has a provider without a key, and
        // x = 380 is beyond the columns, so neither click does anything.
        const std::tuple<int, const char *, cIds> clicks[] = {
            {50, "sort 0", {2, 6, 5, 7, 3, 0, 4, 1}},  {60, "sort 0", {1, 4, 0, 3, 7, 5, 6, 2}},
            {200, "sort 1", {4, 7, 5, 2, 6, 0, 3, 1}}, {280, "", {4, 7, 5, 2, 6, 0, 3, 1}},
            {380, "", {4, 7, 5, 2, 6, 0, 3, 1}},
        };
        for (const auto &[x, report, order] : clicks) {
            ClickAt({x, 10});
            EXPECT_EQ(TakeReports(), report);
            EXPECT_EQ(Ask([&] { return view.GetOrder(); }), order) << x;
        }
        Play({{"DOWN DOWN", "-1>4, 4>7"}});
    });
}

TEST_F(ListStage, AColumnThatIsDraggedWiderScrolls)
{
    Run([&] {
        const auto widths = [&] {
            return Ask([&] { return std::pair(view.GetContentWidth(), view.GetHeader().GetWidth()); });
        };
        // Two columns of 150 and 100, 3 pixels more for each, and the frame make 258. The header
        // is never narrower than the inside of the view, 398, and grows with the content beyond
        // that.
        EXPECT_EQ(widths(), std::pair(258, 398));
        Drag({152, 10}, {352, 10});
        TakeReports();
        EXPECT_EQ(widths(), std::pair(458, 456));
        // Adding a column that exists sets its width anew, 350 to 50, and keeps the title when
        // none is given.
        Call([&] { view.AddColumn(0, std::nullopt, 50); });
        EXPECT_EQ(widths(), std::pair(158, 398));
        EXPECT_EQ(Ask([&] { return view.GetHeader().GetColumnButton(0)->GetText(); }), u"Name");
    });
}

TEST_F(ListStage, SortsWidensAndScrollsSidewaysByKeys)
{
    view.Fill({u"b", u"c", u"a"});
    view.AddColumn(7, u"Wide", 400);
    Run([&] {
        Play({{"TAB LCTL+AE01", "sort 0"}});
        EXPECT_EQ(Ask([&] { return view.GetOrder(); }), (cIds{2, 0, 1}));
        EXPECT_TRUE(
            Shows(InRow(0, 1), GetUiTheme().GetColour(kSelectedFrame))); // nothing else shows the focus
        // None of the last three keys reports anything: the third column has no sort provider,
        // there is no ninth, and a digit without Ctrl is only typed text.
        Play({{"LCTL+AE01", "sort 0"}, {"LCTL+AE03 LCTL+AE09 AE02", ""}});
        EXPECT_EQ(Ask([&] { return view.GetOrder(); }), (cIds{1, 0, 2}));

        // Pressing F8 twice reaches the second column, and each arrow widens it by 10, from 100 to
        // 120. Return ends this, so that Down moves among the rows again.
        Play({{"FK08 FK08 RGHT RGHT RTRN DOWN", "-1>1"}});
        EXPECT_EQ(Ask([&] { return view.GetHeader().GetColumnWidth(1); }), 120);
        Play({{"RGHT RGHT LEFT", ""}});
        EXPECT_GT(Ask([&] { return view.GetScrollX(); }), 0);

        // The digit counts the columns that are shown: with column 0 hidden, Ctrl+1 means column
        // 1.
        Call([&] { view.ShowColumn(0, false); });
        Play({{"LCTL+AE01", "sort 1"}});
    });
}

TEST_F(ListStage, ObeysTheKeys)
{
    view.Fill({u"one", u"two", u"three", u"Four", u"five", u"six"});
    view.ShowCheckBoxes(true);
    Run([&] {
        // Return and the space bar first make the framed row current when there is none, then act
        // on it. With single selection Shift+Down merely moves on, and Ctrl+A does nothing.
        Play({{"TAB RTRN ESC", "-1>0, open 0, 0>-1"}, // the row with the frame of the focus
              {"SPCE ESC", "-1>0, check 0, 0>-1"},
              {"UP UP", "-1>0"},
              {"LFSH+DOWN LCTL+AC01", "0>1"},
              {"RTRN SPCE FK05 BKSP DELE", "open 1, check 1, refresh, back, delete"}});
        EXPECT_EQ(Selected(), (cIds{1}));
        EXPECT_TRUE(Ask([&] { return view.IsItemChecked(1); }));

        Call([&] { view.SetMultipleSelection(true); });
        // The change to multiple selection has dropped the current row, hence the -1. Shift+Up
        // moves back to row 1 but does not take row 2 out of the selection.
        Play({{"HOME LFSH+DOWN LFSH+DOWN LFSH+UP", "-1>0, 0>1, 1>2, 2>1"}});
        EXPECT_EQ(Selected(), (cIds{0, 1, 2}));
        // Down has nowhere to go from the last row and reports nothing. Ctrl+Up then adds row 4 to
        // row 5, and rows 0 to 2 are no longer selected.
        Play({{"LCTL+END DOWN LCTL+UP", "1>5, 5>4"}});
        EXPECT_EQ(Selected(), (cIds{4, 5}));
        Play({{"LCTL+AC01", "4>0"}});
        EXPECT_EQ(Selected().size(), 6U);
        Play({{"ESC", "0>-1"}});
        EXPECT_EQ(Selected(), cIds{});
    });
}

TEST(ListView, FindsWhatIsTyped)
{
    struct cTyped : cList {
        int Type(std::u16string_view text)
        {
            for (const char16_t character : text)
                OnChar(character, {});
            return GetCurrentItemId();
        }
    } list;
    list.Fill({u"Ящик", u"ясень", u"", u"ЯБЛОКО", u"ящер", u"бук"});
    // So long a pause makes the letters of separate calls one search, however slowly the test
    // runs.
    list.SetTypingPause(std::chrono::hours(1));
    EXPECT_EQ(list.Type(u"я"), 0);
    // The search now holds "яБл", which finds "ЯБЛОКО" whatever the case. One more "я" fits no
    // row, and the current one stays.
    EXPECT_EQ(list.Type(u"Бл"), 3);
    EXPECT_EQ(list.Type(u"я"), 3);
    list.SetTypingPause({});
    // The new search begins below the current row 3 and so finds row 4 before it would come round
    // to row 0.
    EXPECT_EQ(list.Type(u"я"), 4) << "a pause begins another search";
}

TEST(ListView, TakesABlankWithinANameForAPartOfIt)
{
    struct cTyped : cList {
        void Type(std::u16string_view text)
        {
            for (const char16_t character : text) {
                OnChar(character, {});
                OnKeyDown(character, {}); // the key of a blank has the same number
            }
        }
    } list;
    list.ShowCheckBoxes(true);
    list.SetTypingPause(std::chrono::hours(1));
    list.Fill({u"big.bin", u"big boat", u" blank"});
    list.SelectItemById(0);
    // With no search under way a blank ticks the current row, and does not look for " blank".
    list.Type(u"  ");
    EXPECT_FALSE(list.IsItemChecked(0)); // set and taken away
    list.Type(u" ");
    // Here the blank follows "big" and belongs to the name, which leads on to row 1. Taken for a
    // key it would have cleared the tick of row 0.
    list.Type(u"big b");
    EXPECT_TRUE(list.IsItemChecked(0));
    EXPECT_EQ(list.GetCurrentItemId(), 1);
}

TEST_F(ListStage, ObeysTheMouse)
{
    view.Fill({u"one", u"two", u"three", u"four", u"five"});
    view.SetMultipleSelection(true);
    view.ShowCheckBoxes(true);
    view.SetCheckBoxMargin(10);
    Run([&] {
        ClickAt(InRow(1));
        // Shift selects rows 1 to 3, and Ctrl takes row 2 out again. A changed selection that
        // names no row is reported as "-1>-1". Neither the tick of row 4 nor the third button on
        // row 1, which is selected already, disturbs what is selected.
        ClickHolding("LFSH", InRow(3));
        ClickHolding("LCTL", InRow(2));
        ClickAt(InRow(4, 6));
        ClickAt(InRow(1, 110), 3);
        EXPECT_EQ(TakeReports(), "-1>1, 1>3, -1>-1, check 4");
        EXPECT_EQ(Selected(), (cIds{1, 3}));
        EXPECT_EQ(TakeActions().back(), '2');

        ClickAt(InRow(1, 300));
        EXPECT_EQ(TakeReports(), "-1>-1");
        EXPECT_EQ(Selected(), (cIds{1}));
        // The check box ends between x = 19 and x = 20. A double click on it ticks twice and opens
        // nothing, and the current row stays 0 until the click below the last row clears it.
        DoubleClickAt(InRow(0, 20));
        DoubleClickAt(InRow(2, 19));
        ClickAt(InRow(7));
        EXPECT_EQ(TakeReports(), "1>0, open 0, check 2, check 2, 0>-1");

        ClickAt(InRow(3, 60));
        ClickHolding("LCTL", InRow(3, 90)); // the current one
        EXPECT_EQ(TakeReports(), "-1>3, -1>-1");
        EXPECT_EQ(Selected(), cIds());
    });
}

TEST_F(ListStage, PaintsCellsAndTheSelection)
{
    // A picture as high as the font leaves the rows at RowHeight, on which InRow relies.
    const int side = RowHeight() - 4;
    cPictureMap normal, marked, selected;
    normal.Set(0, Square(side, 0x000080));
    marked.Set(0, Square(side, 0x008000));
    selected.Set(0, Square(side, 0x800000));
    view.SetRowPictures(&normal, &marked, &selected);
    for (int item = 0; item < 3; ++item)
        view.AddItem(0, u"x", 0);
    // The indent moves the picture from x = 8 to x = 28, and the mark takes it from the second
    // map.
    view.SetCellLook(1, 0, {.indent = 20, .level = 255, .isMarked = true});
    view.SetUnfocusedSelectionColours(0, 0x111111, 0x222222);
    view.SetFocusedSelectionColours(0, 0x333333, 0x444444);
    view.SelectItemById(2);
    const uint32_t fill = view.GetBackColour();
    Run([&] {
        // The selection covers only the cell of column 0, whose last pixel is at x = 150; at x =
        // 200 the plain background shows.
        for (const auto &[at, colour] : {std::pair{InRow(0, 8), 0x000080U},
                                         {InRow(1, 8), fill},
                                         {InRow(1, 28), 0x008000},
                                         {InRow(1), 0xF0F0F0},
                                         {InRow(2, 8), 0x800000},
                                         {InRow(2), 0x111111},
                                         {InRow(2, 150), 0x222222},
                                         {InRow(2, 200), fill}})
            EXPECT_TRUE(Shows(at, colour)) << at.x << " " << at.y;
        screen.Press("TAB");
        EXPECT_TRUE(Shows(InRow(2), 0x333333));
        Call([&] { view.SetFullRowSelect(true); });
        EXPECT_TRUE(Shows(InRow(2, 390), GetUiTheme().GetColour(kSelectedFill)));
        Call([&] { view.SetFullRowColours(0x555555, 0); });
        EXPECT_TRUE(Shows(InRow(2, 390), 0x555555));
    });
}

TEST_F(ListStage, ReachesTheLastOfAHundredThousand)
{
    // Puts the layout off until all rows are there.
    view.BeginUpdate();
    for (int item = 0; item < 100'000; ++item)
        view.AddItem(0, u"x");
    view.EndUpdate();
    view.SetFocusedSelectionColours(0, 0x333333, 0x333333);
    const int page = (kSize.height - 2 - view.GetHeader().GetHeight() - 1) / RowHeight();
    Run([&] {
        Play(
            {{"TAB DOWN PGDN", "-1>0, 0>" + to_string(page)}, {"PGUP END", to_string(page) + ">0, 0>99999"}});
        EXPECT_TRUE(Shows({100, kSize.height - 4}, 0x333333)); // inside the frame of the focus
        ClickAt({100, kSize.height - 2 - RowHeight()});
        EXPECT_EQ(TakeReports(), "99999>99998");

        // The header stays on top, and the wheel does not lead beyond the last row.
        screen.Click(5);
        ClickAt({100, kSize.height - 2});
        ClickAt({50, 10});
        EXPECT_EQ(TakeReports(), "99998>99999, sort 0");

        // Without a current row the last one that was keeps the frame.
        const int place = Ask([&] { return view.GetScrollY(); });
        Play({{"ESC", "99999>-1"}});
        EXPECT_EQ(Ask([&] { return view.GetScrollY(); }), place);
        Play({{"UP ESC RTRN", "-1>99998, 99998>-1, -1>99998, open 99998"}});

        // Unless its owner has dropped another since.
        Play({{"ESC", "99998>-1"}});
        // Only the selection of row 5 is reported, not its clearing by the owner. Down then starts
        // at the first row again.
        Call([&] {
            view.SelectItemById(5);
            view.ClearSelection();
        });
        EXPECT_EQ(TakeReports(), "-1>5");
        Play({{"DOWN", "-1>0"}});
    });
}

TEST_F(ListStage, ShowsTheFocusWithoutRowsToo)
{
    // This point is below a single row, so the frame is seen here only while it surrounds the
    // whole view.
    const sPoint edge{1, kSize.height / 2};
    Run([&] {
        screen.Type("TAB");
        EXPECT_TRUE(Shows(edge, GetUiTheme().GetColour(kSelectedFrame)));
        Call([&] { view.AddItem(0, u"row"); });
        EXPECT_TRUE(Shows(edge, view.GetBackColour()));
    });
}

TEST(ListView, SortsByNumbersOnlyOnceItKnowsThem)
{
    cListViewChild list;
    list.AddColumn(0, u"Name", 100);
    auto numbers = std::make_unique<cListViewChild::cListViewU64PramSortProvider>();
    // The list takes over the provider, but the object itself does not move, so the reference
    // stays good for as long as the list keeps it.
    auto &sorter = *numbers;
    list.SetColumnSortProvider(0, std::move(numbers));
    for (const uint64_t data : {3, 1, 2})
        list.AddItem(0, u"", -1, data);
    EXPECT_FALSE(list.SortByColumn(0));
    EXPECT_EQ(list.GetItemAt(0), 0);
    sorter.SetKeyFunction([](const cListViewChild::sCell &cell) { return cell.data; });
    EXPECT_TRUE(list.SortByColumn(0));
    EXPECT_EQ(list.GetItemAt(0), 1);
}

// --- The simple list

TEST(SimpleList, KeepsItsLinesInTheOrderOfTheirKeys)
{
    cPictureMap pictures;
    pictures.Set(1, Square(30, 0));
    const int line = CreateNormalFont()->Height() + 2;
    cSimpleListViewElement list;
    list.SetPictureList(&pictures);
    EXPECT_EQ(list.AddItem(u"a"), 0);
    EXPECT_EQ(list.AddItem(u"b", 7, &pictures), 7);
    // Without a key a line gets the one after the highest: 8 after 7, not 1 after 0.
    EXPECT_EQ(list.AddItem(u"c"), 8);
    EXPECT_EQ(list.AddItem(u"d", 3), 3);
    EXPECT_EQ(list.GetContentHeight(), 2 + 4 * line);

    // A key in use changes its line. The null data leaves the old data in place, and the next
    // call, which names no picture, keeps picture 1: 30 pixels and 2 around it make 32.
    list.AddItem(u"with a picture", 7, nullptr, 1);
    const int width = list.GetContentWidth();
    list.AddItem(u"with the same picture", 7);
    EXPECT_EQ(list.GetContentHeight(), 2 + 3 * line + 32);
    EXPECT_GT(list.GetContentWidth(), width);
    EXPECT_EQ(list.GetItem(7)->text, u"with the same picture");
    EXPECT_EQ(list.GetItemData(7), &pictures);

    // No text at all removes the line.
    EXPECT_EQ(list.AddItem(std::nullopt, 7), -1);
    EXPECT_FALSE(list.EnsureItemVisible(7));
    list.SetLineSpacing(3);
    EXPECT_EQ(list.GetContentHeight(), 2 + 3 * (line + 3));
    list.Clear();
    EXPECT_EQ(list.GetItem(0), nullptr);
    EXPECT_EQ(list.GetContentWidth() + list.GetContentHeight(), 0);
}

TEST_F(Stage, ASimpleListScrollsToALineAndByKeys)
{
    cPictureMap pictures;
    pictures.Set(1, Square(30, 0x00FF00));
    auto &list = stage.AddAnchoredChild(std::make_unique<cSimpleListViewElement>(), {0, 0, -1, -1});
    list.SetPictureList(&pictures);
    for (int i = 0; i < 1000; ++i)
        list.AddItem(u"copied", -1, nullptr, i == 1 || i == 999 ? 1 : -1);
    Run([&] {
        Call([&] { list.EnsureItemVisible(999); });
        EXPECT_TRUE(Eventually([&] { return ColourAt({20, kSize.height - 5}) == 0x00FF00; }));
        screen.Type("TAB HOME");
        EXPECT_TRUE(Eventually([&] {
            return ColourAt({1, 100}) == WithRedAndBlueSwapped(GetUiTheme().GetColour(kSelectedFrame));
        })); // the focus
        EXPECT_TRUE(Eventually([&] { return ColourAt({20, 30}) == 0x00FF00; }));
    });
}

} // namespace
} // namespace tessaro
