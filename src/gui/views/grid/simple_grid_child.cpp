/*
 * Works out from the client width how many columns fit, and from that where a cell stands, so that
 * painting, hit tests and the focus outline share the arithmetic of GetCellRect. Relayout takes
 * the count from the derived class and has Arrange set the columns, the gap and the left edge; it
 * has to run again when the count or the size of the cells changes. Mouse and keys both lead to
 * SetCursor, which ignores an index without a cell, so key handling may compute places outside the
 * grid. What the user changes or activates is posted as a cCellAction.
 */
#include "gui/views/grid/simple_grid_child.h"

#include "gui/controls/focus_outline.h"

#include <algorithm>

namespace tessaro {

cSimpleGridChild::cSimpleGridChild()
{
    SetBackColour(0xFFFFFF);
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
    SetConsumesEnterKey(true);
}

// --- Layout

void cSimpleGridChild::OnResized()
{
    cScrollableElement::OnResized();
    Relayout();
}

void cSimpleGridChild::Relayout()
{
    const int count = GetCellCount();
    // The old index might now mean another cell or none. The cursor goes without an action, so an
    // owner that changes the count has to expect that.
    if (std::exchange(count_, count) != count)
        cursor_ = kNoCell;
    SetLineSteps(GetSpacing(), GetRowPitch());
    SetContentWidth(GetCellWidth());
    const int bar = GetVScrollWidth();
    Arrange();
    // Arrange sets the content height, which can bring or remove the scroll bar. There is one
    // second pass and no third, so the layout cannot swing between the two states.
    if (GetVScrollWidth() != bar) // which leaves another width to the cells
        Arrange();
    Invalidate();
}

void cSimpleGridChild::Arrange()
{
    const int room = GetClientRect().Width();
    const int width = std::max(GetCellWidth(), 1);
    columns_ = std::max(room / (width + GetSpacing()), 1); // a cell too wide for the room is scrolled
    // One more column is taken when the gaps can still be as wide as a cell: c + 1 cells and c
    // such gaps need 2c + 1 widths. This matters for cells narrower than the spacing.
    if ((2 * columns_ + 1) * width <= room)
        ++columns_;
    const int spare = std::max(room - columns_ * width, 0);
    // Cells of 100 with spacing 10 in a room of 325 give 2 columns and 125 to spare, so the gap is
    // cut to 30 and the left edge is 15. In a room of 220 the gap is 20 and the left edge 0, since
    // nothing is left over.
    gap_ = columns_ > 1 ? std::min(spare / (columns_ - 1), GetMaxGap()) : 0;
    left_ = std::min(gap_ / 2, spare - gap_ * (columns_ - 1)); // the last column stays inside
    // Rounds up to whole rows: 7 cells in 3 columns need 3, and no cells need none.
    SetContentHeight((count_ + columns_ - 1) / columns_ * GetRowPitch());
}

std::optional<sRect> cSimpleGridChild::GetCellRect(int index) const
{
    if (index < 0 || index >= count_)
        return std::nullopt;
    // Index 7 in 3 columns is row 2, column 1. Half of the spacing stands above the row and the
    // rest below.
    return sRect::At({left_ + index % columns_ * (GetCellWidth() + gap_),
                      index / columns_ * GetRowPitch() + GetSpacing() / 2},
                     {GetCellWidth(), GetCellHeight()});
}

int cSimpleGridChild::CellAt(sPoint at) const
{
    const sPoint point{at.x + GetScrollX(), at.y + GetScrollY()};
    // This is a first guess, which may name a wrong cell for a point in a gap or right of the last
    // column. The rectangle of that cell then decides.
    const int column = (point.x - left_) / std::max(GetCellWidth() + gap_, 1);
    const int index = point.y / GetRowPitch() * columns_ + column;
    const std::optional<sRect> cell = GetCellRect(index);
    return cell && cell->Contains(point) ? index : kNoCell;
}

void cSimpleGridChild::DrawContent(cCanvas &canvas)
{
    const sRect shown = GetShownContent();
    // Whole rows are painted, from the one at the upper edge to the one at the lower edge. The end
    // is held to count_, so GetCellRect has an answer for the indexes up to it.
    const int end = std::min((shown.bottom / GetRowPitch() + 1) * columns_, count_);
    for (int index = shown.top / GetRowPitch() * columns_; index < end; ++index) {
        if (std::optional<cCanvas> cell = canvas.CreateSubCanvas(*GetCellRect(index)))
            DrawCell(*cell, index, index == cursor_);
    }
    // Without a cursor the outline goes around cell 0, and in an empty grid around what is shown.
    if (HasFocus()) // around the cell that the keys work on, or begin with
        DrawFocusOutline(canvas, GetCellRect(std::max(cursor_, 0)).value_or(shown));
}

// --- The cursor

void cSimpleGridChild::SetCursor(int index, bool notify)
{
    const std::optional<sRect> cell = GetCellRect(index);
    // Choosing the present cell again posts nothing and does not scroll.
    if (!cell || index == cursor_)
        return;
    Change(cursor_, index);
    ScrollRectIntoView(*cell);
    if (notify)
        PostAction(std::make_shared<cCellAction>(kCursorChanged, index));
}

void cSimpleGridChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                     platform::sModifiers /*held*/)
{
    if (button != platform::eMouseButton::Left || !isDown)
        return;
    if (const int index = CellAt(at); index != kNoCell) {
        SetCursor(index, true);
    } else if (cursor_ != kNoCell) {
        ClearCursor();
        PostAction(std::make_shared<cCellAction>(kCursorChanged, kNoCell));
    }
}

// The press before it has chosen the cell.
void cSimpleGridChild::OnDoubleClick(sPoint /*at*/)
{
    if (cursor_ != kNoCell)
        PostAction(std::make_shared<cCellAction>(kCellActivated, cursor_));
}

bool cSimpleGridChild::OnKeyDown(int key, platform::sModifiers held)
{
    const bool activates = key == platform::kKeyEnter || key == platform::kKeySpace;
    const bool moves = key >= platform::kKeyPageUp && key <= platform::kKeyDown;
    // A key with a modifier held is left to others. One that is taken counts as used even at the
    // edge, where the cursor stays.
    if (held != platform::sModifiers{} || (!activates && !moves))
        return false;
    if (activates && cursor_ != kNoCell)
        PostAction(std::make_shared<cCellAction>(kCellActivated, cursor_));
    else
        SetCursor(FindCellForKey(key), true);
    return true;
}

// One that does not exist where the key leads nowhere.
int cSimpleGridChild::FindCellForKey(int key) const
{
    const bool hasCursor = cursor_ != kNoCell;
    // Without a cursor this is not a real column. Left and Up then give negative indexes or
    // kNoCell, which SetCursor ignores.
    const int column = cursor_ % columns_;
    switch (key) {
    case platform::kKeyHome:
    case platform::kKeyPageUp:
        return hasCursor ? 0 : kNoCell;
    case platform::kKeyEnd:
    case platform::kKeyPageDown:
        return count_ - 1;
    case platform::kKeyLeft:
        return column > 0 || WrapsRows() ? cursor_ - 1 : kNoCell;
    case platform::kKeyEnter:
    case platform::kKeySpace:
        return 0;
    case platform::kKeyRight:
        // Without a cursor this is -1 + 1, the first cell.
        return !hasCursor || column < columns_ - 1 || (WrapsRows() && columns_ > 1) ? cursor_ + 1 : kNoCell;
    case platform::kKeyUp:
        return cursor_ - columns_;
    case platform::kKeyDown:
        // May pass the end: with 8 cells in 3 columns, Down from 5 gives 8, which does not exist,
        // so the cursor stays.
        return hasCursor ? cursor_ + columns_ : 0;
    default:
        return kNoCell;
    }
}

} // namespace tessaro
