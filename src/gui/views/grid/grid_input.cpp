// What keys and the mouse do in a grid.

#include "gui/views/grid/grid_child.h"

namespace tessaro {

using platform::eMouseButton;
using platform::sModifiers;

// --- Keys

void cGridChild::OnChar(char16_t character, sModifiers /*held*/)
{
    // A grid without a model and a model that refuses the character end alike: nothing is cleared,
    // reported or painted.
    const std::optional<int64_t> next = model_ ? model_->OnChar(character, cursor_) : std::nullopt;
    if (!next)
        return;
    ClearSelection(true);
    Notify(kCharacterEntered, cursor_);
    // The unit that was typed into is still cursor_ here. It has to be repainted before the cursor
    // leaves it.
    InvalidateIndex(cursor_);
    if (*next != cursor_)
        SetCursorIndex(*next);
}

bool cGridChild::OnKeyDown(int key, sModifiers held)
{
    // Answering false leaves the key to whoever else wants it. The menu key goes that way even
    // when there is a model.
    if (!model_ || key == platform::kKeyMenu)
        return false;
    // The order of the tests decides who gets a key. The model is asked last, so it sees neither
    // Escape nor the arrows, and an answer equal to cursor_ counts as a key that was not used.
    if (key == platform::kKeyEnter && !held.shift && !held.alt) {
        PostActionKind(kEnterPressed);
    } else if (key == 'Z' && held.control) {
        PostActionKind(kUndoRequested);
    } else if (key == platform::kKeyEscape) {
        ClearSelection(true);
    } else if (key == 'A' && held.control && !held.shift) {
        SelectRange(0, GetUnitCount(), true);
        SetCursorIndex(GetUnitCount() - 1);
    } else if (key >= platform::kKeyPageUp && key <= platform::kKeyDown) {
        // The selection goes even if the key then leads nowhere, as Left does on the first unit.
        if (!held.shift)
            ClearSelection(true);
        GoTo(FindIndexForKey(key, held.control), held.shift);
    } else if (const std::optional<int64_t> next = model_->OnKey(key, held, cursor_);
               next && *next != cursor_) {
        MoveCursor(*next);
        Notify(kCursorMoved, cursor_);
        Invalidate();
    } else {
        return false;
    }
    return true;
}

// The answer may lie outside the grid: Left on unit 0 gives -1, and Right on the last unit gives
// the count. GoTo drops both, so no case checks the ends itself.
int64_t cGridChild::FindIndexForKey(int key, bool isControlHeld) const
{
    const int64_t row = RowOfIndex(cursor_);
    const int column = ColumnOfIndex(cursor_);
    switch (key) {
    case platform::kKeyLeft:
        return cursor_ - 1;
    case platform::kKeyRight:
        return cursor_ + 1;
    case platform::kKeyUp:
        return IndexNear(row - 1, column, false);
    case platform::kKeyDown:
        return IndexNear(row + 1, column, true);
    case platform::kKeyPageUp:
        return IndexNear(row - visibleRows_, column, false);
    case platform::kKeyPageDown:
        return IndexNear(row + visibleRows_, column, true);
    case platform::kKeyHome:
        // With the cursor on index 35 in column 3, Home leads to 32, the start of that row.
        return isControlHeld ? 0 : cursor_ - column;
    default:
        // The key left over is End. Columns count from 0, so unitsPerRow_ is one past the last
        // column of a full row.
        return isControlHeld ? GetUnitCount() - 1 : IndexNear(row, unitsPerRow_, true);
    }
}

// Nothing happens for what is no unit.
void cGridChild::GoTo(int64_t index, bool isSelecting)
{
    if (index < 0 || index >= GetUnitCount() || index == cursor_)
        return;
    // ExtendTo comes first, while cursor_ still holds the place that the move starts from.
    if (isSelecting)
        ExtendTo(index);
    SetCursorIndex(index);
}

// --- The mouse

int64_t cGridChild::IndexAt(sPoint at) const
{
    // The test comes before the divisions because they round towards zero: a y of -3 with cells 16
    // high would give row 0 and hit a unit that the mouse is not over.
    if (!sRect{0, 0, unitsPerRow_ * cell_.width, GetVisibleRows() * cell_.height}.Contains(at))
        return -1;
    const int64_t row = topRow_ + at.y / cell_.height;
    const int column = at.x / cell_.width;
    // A row may be shorter than unitsPerRow_, and the free place behind its last unit is no hit.
    return column < GetRowLength(row) ? RowStartIndex(row) + column : -1;
}

int64_t cGridChild::IndexNearestTo(sPoint at) const
{
    // Without a visible row the upper bound of the clamp below would be -1, under its lower bound,
    // which std::clamp does not allow.
    if (GetVisibleRows() == 0)
        return -1;
    return IndexNear(topRow_ + std::clamp(at.y / cell_.height, 0, GetVisibleRows() - 1), at.x / cell_.width,
                     true);
}

void cGridChild::OnMouseButton(sPoint at, eMouseButton button, bool isDown, sModifiers held)
{
    // The menu belongs to the release of the right button; its press gives -1 and does nothing. A
    // running drag is left alone by both.
    if (button == eMouseButton::Right) {
        const int64_t index = isDown ? -1 : IndexAt(at);
        const sPoint corner = GetScreenPos();
        // The menu handler may destroy the grid while it runs. The reference tells whether the
        // grid is still there before a member is touched again.
        const cElementRef self(this);
        if (index >= 0 && model_->OnContextMenu(*this, index, {corner.x + at.x, corner.y + at.y}) && self)
            InvalidateIndex(index);
        return;
    }
    // Press and release both end the old drag first, so a new one starts with no scroll job left
    // running and no capture held.
    drag_.reset();
    scrollJob_.Stop();
    ReleaseMouseCapture();
    if (!isDown)
        return;
    if (!held.shift)
        ClearSelection(true);
    if (const int64_t index = IndexNearestTo(at); index >= 0) {
        GoTo(index, held.shift);
        drag_ = at;
        // The capture keeps the moves coming once the mouse has left the grid, which scrolling
        // beyond its edges depends on.
        StartMouseCapture();
    }
}

void cGridChild::OnDoubleClick(sPoint at)
{
    // The handler may close the grid, hence the same check as for the context menu.
    const cElementRef self(this);
    if (const int64_t index = IndexAt(at); index >= 0 && model_->OnDoubleClick(*this, index) && self)
        InvalidateIndex(index);
}

// How far to scroll for a mouse at that height: the farther outside, the more, but less than a page.
int cGridChild::RowsBeyond(int y) const
{
    // With 10 visible rows of 16 pixels, y from 0 to 159 gives 0, y = 165 gives 1 although it is
    // less than a row below, y = 200 gives 2, and y = -500 gives -9, cut down from 31.
    const int below = y - visibleRows_ * cell_.height;
    if (y >= 0 && below < 0)
        return 0;
    const int rows = std::clamp((y < 0 ? -y : below) / cell_.height, 1, std::max(visibleRows_ - 1, 1));
    return y < 0 ? -rows : rows;
}

void cGridChild::OnMouseMove(sPoint at)
{
    if (!drag_ || !scrollsByMouse_)
        return;
    // The point is kept for the scroll job too: its steps read drag_, so speed and direction
    // follow the mouse without a restart of the job.
    drag_ = at;
    if (RowsBeyond(at.y) == 0) {
        scrollJob_.Stop();
        GoTo(IndexNearestTo(at), true);
    } else if (!scrollJob_.IsRunning()) {
        scrollJob_.Start();
    }
}

// The job selects nothing itself. It posts a step every 50 ms, and HandleAction does the
// scrolling. Nobody sets the signal, so waiting for it is just a pause. The first step is posted
// before a stop is looked for.
int cGridChild::cOffControlScrollJob::Run()
{
    constexpr std::chrono::milliseconds kPeriod{50};
    cSignal never;
    do {
        grid_.PostDirectAction(std::make_shared<cChildAction>(kScrollStep));
    } while (!never.WaitFor(kPeriod) && !IsStopRequested());
    return 0;
}

bool cGridChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || action.kind != kScrollStep)
        return cChildElement::HandleAction(origin, action);
    // A step that arrives after the button came up finds drag_ empty and changes nothing, but
    // still counts as handled.
    if (drag_) {
        // Scrolling comes first, so that the unit nearest to the mouse is looked for among the
        // rows that have just come into sight.
        ScrollBy(RowsBeyond(drag_->y));
        GoTo(IndexNearestTo(*drag_), true);
    }
    return true;
}

// A wheel that is spun leads farther than one that is turned notch by notch.
bool cGridChild::OnMouseWheel(sPoint /*at*/, bool isUp, int notches, sModifiers /*held*/)
{
    constexpr std::chrono::milliseconds kSpinning{100};
    constexpr int kSpunRows = 4;
    if (!model_ || !scrollsByMouse_)
        return false;
    const auto now = std::chrono::steady_clock::now();
    // Spinning means the same direction again within 100 ms. Turning back starts slowly.
    const bool isSpun = isUp == wasWheelUp_ && now - lastWheel_ < kSpinning;
    // A single notch moves 1 row, or 4 when spun. Three notches in one event move 1 + 2 * 4 = 9
    // rows, or 12 when spun.
    const int rows = (isSpun ? kSpunRows : 1) + (notches - 1) * kSpunRows;
    ScrollBy(isUp ? -rows : rows);
    lastWheel_ = now;
    wasWheelUp_ = isUp;
    return true;
}

} // namespace tessaro
