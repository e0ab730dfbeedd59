// The rows of a grid, its cursor and its selection.

#include "gui/views/grid/grid_child.h"

#include <limits>

namespace tessaro {
namespace {

// Rounds up without adding to the units first, which could overflow: 6 units at 4 in a row give 1
// + 1 rows, 8 give 2.
int64_t RowsFor(int64_t units, int unitsPerRow) { return units / unitsPerRow + (units % unitsPerRow != 0); }

} // namespace

cGridChild::cGridChild()
{
    SetConsumesArrowKeys(true);
    SetRedrawsOnResize(true);
}

bool cGridChild::SetCellModel(cGridCell *model, int unitsPerRow)
{
    // Everything is checked before the first member changes, so a refused model leaves the grid as
    // it was.
    const sSize cell = model ? model->Measure() : sSize{};
    if (unitsPerRow <= 0 || cell.width <= 0 || cell.height <= 0)
        return false;
    model_ = model;
    cell_ = cell;
    unitsPerRow_ = unitsPerRow;
    topRow_ = 0;
    lastWheel_ = {};
    // Only after model_ is set, since SetEnds and MoveCursor use it without a check. The new model
    // thereby learns that nothing is selected and the cursor is at 0.
    SetEnds(std::nullopt, false);
    MoveCursor(0);
    OnResized();
    return true;
}

void cGridChild::SetBlockSize(int64_t units)
{
    Change(blockSize_, units > 0 ? units : -1);
    // Other blocks mean another number of rows, so the limit is taken after the change. The owner
    // is not told.
    topRow_ = std::min(topRow_, GetLastTopRow());
}

void cGridChild::SetPartialRow(bool counts)
{
    countsPartialRow_ = counts;
    OnResized();
}

void cGridChild::DataChanged(bool notify)
{
    if (!model_)
        return;
    const int64_t size = GetUnitCount();
    if (topRow_ > GetLastTopRow())
        SetTopRow(GetLastTopRow(), notify);
    // A selection that reaches past the new end is dropped whole, not shortened.
    if (selection_ && std::max(selection_->anchor, selection_->end) >= size)
        ClearSelection(notify);
    // The place behind the last unit is not kept here: with 50 units left, a cursor at 50 or 80
    // goes to 49. Without units it goes to 0.
    if (cursor_ >= size && cursor_ > 0) {
        MoveCursor(std::max<int64_t>(size - 1, 0));
        if (notify)
            Notify(kCursorMoved, cursor_);
    }
    Invalidate();
}

void cGridChild::Notify(int kind, int64_t value)
{
    PostAction(std::make_shared<cNotifyCursorAction>(kind, value));
}

// --- Rows

// A damaged disk may claim any size, and with blocks there can be twice as many rows as units.
int64_t cGridChild::GetUnitCount() const
{
    return model_ ? std::clamp<int64_t>(model_->GetSize(), 0, std::numeric_limits<int64_t>::max() / 4) : 0;
}

// With the empty one.
int64_t cGridChild::GetRowsPerBlock() const
{
    // Only for a grid with blocks. 6 units at 4 in a row take 2 rows and the empty one, 3. A block
    // larger than the data counts as one unit more than the data, which avoids an overflow and
    // keeps the place behind the last unit out of the empty row.
    return RowsFor(std::min(blockSize_, GetUnitCount() + 1), unitsPerRow_) + 1;
}

int64_t cGridChild::GetRowCount() const
{
    const int64_t size = GetUnitCount();
    if (blockSize_ < 0)
        return RowsFor(size, unitsPerRow_);
    // Only full blocks bring their empty row: 15 units in blocks of 6, 4 in a row, make 2 * 3 + 1
    // = 7 rows.
    return size / blockSize_ * GetRowsPerBlock() + RowsFor(size % blockSize_, unitsPerRow_);
}

int64_t cGridChild::RowOfIndex(int64_t index) const
{
    if (blockSize_ < 0)
        return index / unitsPerRow_;
    // In the same grid index 10 is in block 1 at offset 4, so in row 3 + 1 = 4, column 0.
    return index / blockSize_ * GetRowsPerBlock() + index % blockSize_ / unitsPerRow_;
}

int cGridChild::ColumnOfIndex(int64_t index) const
{
    return int((blockSize_ < 0 ? index : index % blockSize_) % unitsPerRow_);
}

int64_t cGridChild::RowStartIndex(int64_t row) const
{
    if (row < 0 || row >= GetRowCount())
        return -1;
    if (blockSize_ < 0)
        return row * unitsPerRow_;
    const int64_t rows = GetRowsPerBlock();
    // The way back: row 4 is the second of block 1 and starts at 6 + 4 = 10, while row 2 is the
    // empty one of block 0.
    return row % rows == rows - 1 ? -1 : row / rows * blockSize_ + row % rows * unitsPerRow_;
}

int cGridChild::GetRowLength(int64_t row) const
{
    const int64_t start = RowStartIndex(row);
    if (start < 0)
        return 0;
    const int64_t inBlock = blockSize_ < 0 ? unitsPerRow_ : blockSize_ - start % blockSize_;
    return int(std::min<int64_t>({unitsPerRow_, inBlock, GetUnitCount() - start}));
}

int64_t cGridChild::IndexOfTopPlus(int n) const
{
    const int64_t start = RowStartOfTopPlus(n);
    return start < 0 || blockSize_ < 0 ? start : start % blockSize_;
}

// The unit in that row and column, or the nearest one. An empty row is passed in the given direction.
int64_t cGridChild::IndexNear(int64_t row, int column, bool isDown) const
{
    if (GetUnitCount() == 0)
        return -1;
    row = std::clamp<int64_t>(row, 0, RowOfIndex(GetUnitCount() - 1));
    // One step is enough: the row is at most that of the last unit, so an empty one has rows with
    // units on both sides.
    if (GetRowLength(row) == 0)
        row += isDown ? 1 : -1;
    return RowStartIndex(row) + std::clamp(column, 0, GetRowLength(row) - 1);
}

// --- What is in sight

int cGridChild::GetVisibleRows() const
{
    return int(std::clamp<int64_t>(GetRowCount() - topRow_, 0, visibleRows_));
}

void cGridChild::SetTopRow(int64_t row, bool notify)
{
    // One row past the last is allowed, because the cursor may stand there: behind 8 units at 4 in
    // a row it is in row 2 of a grid with rows 0 and 1.
    Change(topRow_, std::clamp<int64_t>(row, 0, GetRowCount()));
    if (notify)
        Notify(kTopRowChanged, RowStartIndex(topRow_));
}

void cGridChild::ScrollBy(int64_t rows)
{
    // Scrolling stops with two rows left, but a top row already beyond that is not pulled back: of
    // 10 rows, 8 is the usual limit, and from 9 a step down stays at 9.
    const int64_t row = std::clamp<int64_t>(topRow_ + rows, 0, std::max(GetLastTopRow(), topRow_));
    if (row != topRow_)
        SetTopRow(row, true);
}

void cGridChild::OnResized()
{
    if (!model_)
        return;
    // A height of 100 with cells of 16 gives 6 rows, or 115 / 16 = 7 if the partial one counts.
    const int rows = (GetHeight() + (countsPartialRow_ ? cell_.height - 1 : 0)) / cell_.height;
    if (std::exchange(visibleRows_, rows) != rows)
        Notify(kVisibleRowsChanged, rows);
    Invalidate();
}

void cGridChild::InvalidateIndex(int64_t index)
{
    const int64_t row = RowOfIndex(index) - topRow_;
    // The row is narrowed to int only after the test has shown that it is in sight.
    if (index >= 0 && row >= 0 && row < visibleRows_)
        Invalidate(sRect::At({ColumnOfIndex(index) * cell_.width, int(row) * cell_.height}, cell_));
}

void cGridChild::OnPaint(cCanvas &canvas)
{
    canvas.Fill(sRect::At({}, GetSize()), model_ ? model_->GetBackColour() : GetBackColour());
    for (int row = 0; row < GetVisibleRows(); ++row) {
        const int64_t start = RowStartOfTopPlus(row);
        // 0 for an empty row, so its start of -1 is never used. Without a model there are no rows
        // at all.
        const int length = GetRowLength(topRow_ + row);
        for (int column = 0; column < length; ++column) {
            const sPoint at{column * cell_.width, row * cell_.height};
            if (canvas.IsRectVisible(sRect::At(at, cell_)))
                model_->Draw(canvas, start + column, at);
        }
    }
}

// --- The cursor

void cGridChild::MoveCursor(int64_t index)
{
    // Needs a model. Both the cell that is left and the one that is entered have to be painted
    // again.
    InvalidateIndex(std::exchange(cursor_, index));
    InvalidateIndex(index);
    model_->OnCursorMoved(index);
}

bool cGridChild::SetCursorIndex(int64_t index)
{
    if (!model_ || index < 0 || index > GetUnitCount())
        return false;
    MoveCursor(index);
    Notify(kCursorMoved, index);
    const int64_t row = RowOfIndex(index);
    // Scrolls no further than needed. With 10 visible rows and the cursor in row 12, a top of 0
    // becomes 3 and a top of 20 becomes 12. The inner max keeps the lower bound from passing the
    // upper one when no row is visible.
    const int64_t top = std::clamp(topRow_, row - std::max(visibleRows_ - 1, 0), row);
    if (top != topRow_)
        SetTopRow(top, true);
    return true;
}

bool cGridChild::SetCursor(int64_t index, bool scroll)
{
    if (scroll)
        return SetCursorIndex(index);
    // Without a model there are no units, so every index is refused before MoveCursor would need
    // one.
    if (index < 0 || index >= GetUnitCount())
        return false;
    MoveCursor(index);
    return true;
}

// --- The selection

void cGridChild::SetEnds(std::optional<sEnds> ends, bool notify)
{
    selection_ = ends;
    cGridCell::sSelection range;
    if (ends)
        range = {std::min(ends->anchor, ends->end), std::abs(ends->end - ends->anchor) + 1};
    // Both ends belong to the selection, in either order: anchor 9 and end 5 give start 5, length
    // 5. Without ends the model gets -1 and 0, which clears its own copy.
    model_->SetSelection(range.start, range.length);
    if (notify)
        PostAction(std::make_shared<cNotifySelectedAction>(range));
    Invalidate();
}

void cGridChild::SelectRange(int64_t start, int64_t length, bool notify)
{
    // Below, the length is cut before it is added to the start, so a huge one cannot overflow: 10
    // units from 8 on, of 12, end at 11.
    if (start < 0 || start >= GetUnitCount() || length <= 0)
        ClearSelection(notify);
    else
        SetEnds(sEnds{start, start + std::min(length, GetUnitCount() - start) - 1}, notify);
}

void cGridChild::ClearSelection(bool notify)
{
    // With nothing selected the owner hears nothing, even if notify is set.
    if (selection_)
        SetEnds(std::nullopt, notify);
}

// Before the cursor moves there.
void cGridChild::ExtendTo(int64_t index)
{
    // A new selection is anchored at the old cursor, or at the last unit if the cursor stood
    // behind it. An unchanged end sends no second notice.
    if (!selection_ || selection_->end != index)
        SetEnds(sEnds{selection_ ? selection_->anchor : std::min(cursor_, GetUnitCount() - 1), index}, true);
}

} // namespace tessaro
