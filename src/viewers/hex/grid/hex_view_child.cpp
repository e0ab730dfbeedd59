/*
 * Joins a pane of digits and a pane of characters into one view of the same data, with addresses,
 * a header of switches and a shared row scroll bar. Each pane reports what happens in it through
 * HandleAction to FollowPane, which repeats it silently in the other pane and posts the view's own
 * action to the owner. Changes of source, row length or block size go through RefreshPanes, which
 * ends in Relayout. Header and address areas are not child elements but zones computed from the
 * panes' places, used alike for painting and for the mouse.
 */
#include "viewers/hex/grid/hex_view_child.h"

#include "base/text/format.h"
#include "gui/controls/fields/popup_edit_master.h"
#include "gui/controls/number_text.h"
#include "gui/core/window_holder.h"
#include "gui/draw/theme.h"

namespace tessaro {
namespace {

using platform::sModifiers;

constexpr uint32_t kAddressText = 0x8A3E1A;
constexpr uint32_t kSwitchText = 0x808080;
constexpr uint32_t kLine = 0xC0C0C0;

int GetBarWidth() { return GetUiTheme().GetMetric(kScrollBarThickness); }

// 7 units high, in the middle of its place.
void DrawArrow(cCanvas &canvas, const sRect &place, bool pointsLeft)
{
    // The columns are 1, 3, 5 and 7 units high as i grows. Pointing left, they run from left + 4
    // to the right; pointing right, x runs backwards, so the tip lands on the right.
    for (int i = 0; i < 4; ++i) {
        const int x = place.left + 4 + (pointsLeft ? i : 4 - i);
        canvas.Fill({x, 9 - i, x + 1, 10 + i}, kSwitchText);
    }
}

} // namespace

cHexViewChild::cHexViewChild()
    : hex_(AddChild(std::make_unique<cGridChild>())), characters_(AddChild(std::make_unique<cGridChild>())),
      rowBar_(AddChild(std::make_unique<cVScroll>(), ePin::Both))
{
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
    SetBackColour(hexCell_.GetBackColour());
    SetLineSteps(charCell_.Measure().width, 1);
    rowBar_.SetFocusOnClick(false);
    // The digit pane counts as active until a focus change makes ShowActivePane decide anew.
    hexCell_.SetActive(true);
    hex_.SetCellModel(&hexCell_, bytesPerLine_);
    characters_.SetCellModel(&charCell_, bytesPerLine_);
    RefreshPanes();
}

// --- What is shown

void cHexViewChild::SetDataProvider(std::unique_ptr<cRawGridDataProvider> source)
{
    // The selection is read before the source is exchanged and then put back in both panes without
    // notification, so the owner hears of no selection change.
    const cGridCell::sSelection selection = GetSelection();
    source_ = std::move(source);
    hexCell_.SetSource(source_.get());
    charCell_.SetSource(source_.get());
    for (cGridChild *pane : {&hex_, &characters_})
        pane->SelectRange(selection.start, selection.length, false);
    RefreshPanes();
}

void cHexViewChild::SetBytesPerLine(int64_t count)
{
    // Counts out of range are ignored, which lets the arrows in the header pass the current count
    // plus or minus one unchecked.
    if (count < 1 || count > kMostBytesPerLine)
        return;
    // The cursor is read before the rows are regrouped and restored at the end. Going there
    // through GoToPosition also clears the selection, takes the focus and centres the row.
    const int64_t cursor = GetCursor();
    bytesPerLine_ = int(count);
    hex_.SetUnitsPerRow(bytesPerLine_);
    characters_.SetUnitsPerRow(bytesPerLine_);
    RefreshPanes();
    GoToPosition(cursor);
}

void cHexViewChild::SetBlockSize(int64_t size, bool isRelative)
{
    // An unchanged setting returns early, since RefreshPanes would empty the ring of visited
    // positions.
    if (size == hex_.GetBlockSize() && isRelative == isRelative_)
        return;
    isRelative_ = isRelative;
    hex_.SetBlockSize(size);
    characters_.SetBlockSize(size);
    RefreshPanes();
}

void cHexViewChild::SetHexAddresses(bool isHex)
{
    isHex_ = isHex;
    Relayout();
}

bool cHexViewChild::SetCodePage(int codePage)
{
    characters_.Invalidate();
    return charCell_.SetCodePage(codePage);
}

// --- The layout

void cHexViewChild::RefreshPanes()
{
    hex_.DataChanged(true);
    characters_.DataChanged(false);
    ring_ = {};
    Relayout();
}

// The order matters: the digit pane's left edge depends on the address width, the character pane
// stands to the right of the digits, and the content width is taken from the places just set.
void cHexViewChild::Relayout()
{
    // The largest number to be shown sets the width of the address column. Eight digits are the
    // least, as FormatAddress pads; a size of 0x100000000 needs nine and moves both panes to the
    // right.
    const int64_t largest = isRelative_ && HasBlocks() ? hex_.GetBlockSize() : GetDataSize();
    const int left = GetHexFont().Measure(source_ ? FormatAddress(largest) : u"000000000000").width + 15;
    const int top = GetRowHeight() + 6;
    const int hexWidth = hexCell_.Measure().width * bytesPerLine_;
    hex_.SetPlace({left, top, hexWidth, -(top + 1)});
    characters_.SetPlace({left + hexWidth + 20, top, charCell_.Measure().width * bytesPerLine_, -(top + 1)});
    // With few bytes per line the header's right arrow reaches further than the character pane, so
    // the wider of the two counts.
    SetContentWidth(std::max(characters_.GetRect().right, GetZoneRect(eZone::More).right) + 5 +
                    GetBarWidth());
    OnResized();
    Invalidate();
}

// The strip of the row bar is taken off here, and OnResized uses the resulting right edge as the
// bar's left edge.
sRect cHexViewChild::GetClientRect() const
{
    sRect client = cScrollableElement::GetClientRect();
    client.right -= GetBarWidth();
    return client;
}

void cHexViewChild::OnResized()
{
    cScrollableElement::OnResized();
    const sRect client = GetClientRect();
    rowBar_.SetRect({client.right, GetRowHeight() + 3, GetWidth(), client.bottom});
    UpdateRowBar();
}

// The wheel scrolls beyond the scroll bar's range. So the bar is set without notification, or it would pull
// the rows back.
void cHexViewChild::UpdateRowBar()
{
    // The position goes to 0 first, so that it fits whatever range follows, and the true row is
    // set last. With 100 rows and a page of 30 the range is 70 and the page step 29, which keeps
    // one row in sight across a page.
    rowBar_.SetPosition(0, false);
    rowBar_.SetRange(uint64_t(std::max<int64_t>(hex_.GetRowCount() - GetPageRows(), 0)));
    rowBar_.SetPageStep(uint32_t(std::max(GetPageRows() - 1, 1)));
    rowBar_.SetPosition(uint64_t(hex_.GetTopRow()), false);
}

// In the content.
sRect cHexViewChild::GetZoneRect(eZone zone) const
{
    // All zones derive from the current places of the panes, so they are right only after Relayout
    // has set these. With the character pane at 300, the number begins at 317 and the left arrow
    // covers 297 to 310.
    const sRect &digits = hex_.GetRect();
    const sSize toggle = GetHexFont().Measure(u"[XXX]");
    const sRect number =
        sRect::At({characters_.GetRect().left + 17, 2}, GetHexFont().Measure(NumberText(bytesPerLine_)));
    switch (zone) {
    case eZone::Toggle:
        return sRect::At({(digits.left - toggle.width) / 2, 2}, toggle);
    case eZone::Number:
        return number;
    case eZone::Fewer:
        return {number.left - 20, number.top, number.left - 7, number.bottom};
    case eZone::More:
        return {number.right + 7, number.top, number.right + 20, number.bottom};
    case eZone::Addresses:
        return {0, digits.top, digits.left, digits.bottom};
    case eZone::ColumnNumbers:
        return {digits.left, 0, digits.right, digits.top};
    default:
        return {};
    }
}

cHexViewChild::eZone cHexViewChild::ZoneAt(sPoint at) const
{
    using enum eZone;
    for (const eZone zone : {Toggle, Number, Fewer, More, Addresses, ColumnNumbers}) {
        // Zones lie in content coordinates while the mouse comes in view coordinates, so the
        // horizontal scroll is added. The vertical needs nothing, as rows scroll inside the panes.
        if (GetZoneRect(zone).Contains({at.x + GetScrollX(), at.y}))
            return zone;
    }
    return None;
}

// --- Painting

_guardchar<char16_t> cHexViewChild::FormatAddress(int64_t address) const
{
    return FormatWideText(isHex_ ? u"%08llX" : u"%08lld", address);
}

_guardchar<char16_t> cHexViewChild::GetAddressText(int row) const
{
    const int64_t address = isRelative_ ? hex_.IndexOfTopPlus(row) : hex_.RowStartOfTopPlus(row);
    // A negative address stands for a row that has none, and its text stays empty.
    return address < 0 ? u"" : FormatAddress(address);
}

void cHexViewChild::DrawContent(cCanvas &canvas)
{
    canvas.SelectFont(&GetHexFont());
    DrawHeader(canvas);
    DrawAddresses(canvas);
    const int y = GetRowHeight() + 1;
    canvas.DrawLine({0, y}, {canvas.GetWidth(), y}, kLine);
    for (const int x : {hex_.GetRect().left - 5, hex_.GetRect().right + 10})
        canvas.DrawLine({x, y}, {x, canvas.GetHeight()}, kLine);
}

void cHexViewChild::DrawHeader(cCanvas &canvas) const
{
    canvas.SetTextColours(kSwitchText);
    canvas.DrawText(GetZoneRect(eZone::Toggle).Corner(), isHex_ ? u"[HEX]" : u"[DEC]");
    canvas.DrawText(GetZoneRect(eZone::Number).Corner(), NumberText(bytesPerLine_));
    DrawArrow(canvas, GetZoneRect(eZone::Fewer), true);
    DrawArrow(canvas, GetZoneRect(eZone::More), false);

    canvas.SetTextColours(kAddressText);
    const sSize cell = hexCell_.Measure();
    const size_t base = isHex_ ? 16 : 10;
    for (int column = 0; column < bytesPerLine_; ++column) {
        // The 3 units match the inset with which the digit cell draws its byte, so each column
        // number stands straight above its digits.
        const sPoint at{hex_.GetRect().left + 3 + column * cell.width, 2};
        // Column 26 is shown as 1A in hexadecimal and as 26 in decimal. Only two digits are kept,
        // so decimal column 100 would read 00.
        const char16_t digits[] = {kHexDigits[size_t(column) / base % base],
                                   kHexDigits[size_t(column) % base]};
        if (canvas.IsRectVisible(sRect::At(at, cell)))
            canvas.DrawText(at, {digits, 2});
    }
}

void cHexViewChild::DrawAddresses(cCanvas &canvas) const
{
    const sRect column = GetZoneRect(eZone::Addresses);
    if (!canvas.IsRectVisible(column))
        return;
    canvas.SetTextColours(kAddressText);
    for (int row = 0; row < hex_.GetVisibleRows(); ++row) {
        const _guardchar<char16_t> text = GetAddressText(row);
        // Addresses are aligned to the right, ending 10 units before the digits, so longer ones
        // grow to the left.
        canvas.DrawText(
            {column.right - 10 - canvas.MeasureText(text).width, column.top + row * GetRowHeight()}, text);
    }
}

// --- Moving

void cHexViewChild::SetTopRow(int64_t row)
{
    // Both panes are set without notification, or their reports would lead through FollowPane back
    // to here. The bar then takes the row that the digit pane really has, not the one asked for.
    hex_.SetTopRow(row, false);
    characters_.SetTopRow(row, false);
    rowBar_.SetPosition(uint64_t(hex_.GetTopRow()), false);
    Invalidate();
}

// Row 100 with a page of 30 puts row 85 at the top. Near the start of the data the result is
// negative and is passed on as it is.
void cHexViewChild::CentreOn(int64_t position) { SetTopRow(hex_.RowOfIndex(position) - GetPageRows() / 2); }

bool cHexViewChild::GoToPosition(int64_t position)
{
    RequestFocus();
    return MoveToPosition(position);
}

bool cHexViewChild::MoveToPosition(int64_t position)
{
    // Only the digit pane is moved here. Its report of the move lets FollowPane set the other
    // cursor, record the position in the ring and tell the owner.
    if (position >= GetDataSize() || !hex_.SetCursorIndex(position))
        return false;
    hex_.ClearSelection(false);
    characters_.ClearSelection(false);
    CentreOn(position);
    return true;
}

void cHexViewChild::GoToRingPosition(int step)
{
    // Peek looks without moving, so when there is no position in that direction the ring and the
    // cursors stay as they are.
    const std::optional<int64_t> position = ring_.Peek(step);
    if (!position)
        return;
    ring_.Step(step);
    // The cursors move silently, because a report would make FollowPane push this position into
    // the ring that is being walked. The owner gets no kCursorMoved from here either.
    hex_.SetCursor(*position, false);
    characters_.SetCursor(*position, false);
    CentreOn(*position);
}

void cHexViewChild::ScrollCursorIntoView(const cGridChild &pane)
{
    const int width = pane.GetWidth() / bytesPerLine_;
    const int column = pane.ColumnOfIndex(pane.GetCursor());
    const int left = pane.GetRect().left + column * width;
    // In the first column of digits the rect starts at 0 instead of at the cell, so that the
    // addresses scroll back into view along with it.
    const bool showsAddresses = &pane == &hex_ && column == 0;
    ScrollRectIntoView({showsAddresses ? 0 : left, 0, left + width, 1}, {.vertical = true});
}

// By its cursor. There is none while the keys go elsewhere.
void cHexViewChild::ShowActivePane()
{
    hexCell_.SetActive(hex_.HasFocus());
    charCell_.SetActive(characters_.HasFocus());
    // Both cursor cells are repainted, since one pane's cursor turns dark as the other's turns
    // pale.
    hex_.InvalidateIndex(GetCursor());
    characters_.InvalidateIndex(GetCursor());
}

// What one pane did, the other does too, silently.
bool cHexViewChild::FollowPane(cGridChild &pane, const cChildAction &action)
{
    const bool isDigits = &pane == &hex_;
    cGridChild &partner = isDigits ? characters_ : hex_;
    // This is null for actions of another type, so only the cases whose actions carry a position
    // may read it.
    const auto *notice = dynamic_cast<const cGridChild::cNotifyCursorAction *>(&action);
    switch (action.kind) {
    case kFocused:
        ShowActivePane();
        ScrollCursorIntoView(pane);
        return true;
    case cGridChild::kSelectionChanged: {
        // The partner gets the same range without notification, which keeps the two panes from
        // answering each other endlessly.
        const auto [start, length] = isDigits ? hexCell_.GetSelection() : charCell_.GetSelection();
        partner.SelectRange(start, length, false);
        return PostAction(std::make_shared<cHXVAction>(kSelectionChanged, start, length));
    }
    case cGridChild::kCursorMoved:
        partner.SetCursor(pane.GetCursor(), false);
        ring_.Push(notice->value);
        ScrollCursorIntoView(pane);
        return PostAction(std::make_shared<cHXVAction>(kCursorMoved, notice->value, 1));
    case cGridChild::kCharacterEntered:
        // Both panes read the same source, so the partner needs only a repaint of that byte.
        partner.InvalidateIndex(notice->value);
        return PostAction(std::make_shared<cHXVAction>(kByteTyped, notice->value, 1));
    case cGridChild::kTopRowChanged:
        SetTopRow(pane.GetTopRow());
        return true;
    case cGridChild::kVisibleRowsChanged:
        UpdateRowBar();
        return true;
    case cGridChild::kUndoRequested:
        return PostActionKind(kUndoRequested);
    default:
        // Enter counts as handled although nothing is done for it here. Other kinds return false
        // and go on to the base class.
        return action.kind == cGridChild::kEnterPressed;
    }
}

bool cHexViewChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &rowBar_ && action.kind == kScrolled) {
        SetTopRow(int64_t(rowBar_.GetPosition()));
        return true;
    }
    // The cast in the next line is valid only because the origin has been compared with both
    // panes.
    if ((&origin == &hex_ || &origin == &characters_) &&
        FollowPane(static_cast<cGridChild &>(origin), action))
        return true;
    return cScrollableElement::HandleAction(origin, action);
}

// --- What people do

void cHexViewChild::OnFocusChanged(eFocusReason reason, sModifiers held)
{
    // The view does not keep the focus but hands it to the digit pane, so typing always reaches a
    // cell.
    GetWindow()->Focus(&hex_, reason, held);
}

// From one pane to the other, and then on to what stands beside the view.
bool cHexViewChild::FocusNextTabStop(bool isForward)
{
    // Going forward the stops are digits, then characters; going back, the reverse. When the last
    // one already has the focus, false lets it leave the view. If neither has it, the first one
    // gets it.
    cGridChild &first = isForward ? hex_ : characters_;
    cGridChild &last = isForward ? characters_ : hex_;
    if (!GetWindow() || !IsVisible() || !IsEnabled() || last.HasFocus())
        return false;
    GetWindow()->Focus(first.HasFocus() ? &last : &first, eFocusReason::Program);
    return true;
}

void cHexViewChild::FocusAtPoint(sPoint at, sModifiers held)
{
    // A press on a header switch or an address leaves the focus where it was.
    if (ZoneAt(at) == eZone::None)
        cScrollableElement::FocusAtPoint(at, held);
}

void cHexViewChild::ToggleNotation()
{
    SetHexAddresses(!isHex_);
    PostActionKind(kNotationToggled);
}

void cHexViewChild::AskBytesPerLine(sPoint at)
{
    const sPoint corner = GetScreenPos();
    // The view may be gone by the time the popup closes, so self is tested before the member call.
    // The popup edits a copy, and SetBytesPerLine alone changes the real count.
    const cElementRef self(this);
    int64_t count = bytesPerLine_;
    if (cPopupEditMaster::EditNumber(*this, {corner.x + at.x, corner.y + at.y}, count, 1, kMostBytesPerLine,
                                     GetBackColour()) &&
        self)
        SetBytesPerLine(count);
}

void cHexViewChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown, sModifiers /*held*/)
{
    if (button != platform::eMouseButton::Left || !isDown)
        return;
    const eZone zone = ZoneAt(at);
    if (zone == eZone::Toggle)
        ToggleNotation();
    else if (zone == eZone::Number)
        AskBytesPerLine({GetZoneRect(zone).left - GetScrollX(), GetZoneRect(zone).bottom});
    else if (zone == eZone::Fewer || zone == eZone::More)
        SetBytesPerLine(bytesPerLine_ + (zone == eZone::More ? 1 : -1));
}

void cHexViewChild::OnDoubleClick(sPoint at)
{
    if (ZoneAt(at) == eZone::Addresses)
        ToggleNotation();
    else if (ZoneAt(at) == eZone::ColumnNumbers)
        AskBytesPerLine(at);
}

void cHexViewChild::OnMouseMove(sPoint at)
{
    const eZone zone = ZoneAt(at);
    // The range test relies on the enum keeping the four switches in a row from Toggle to More.
    const bool isSwitch = zone >= eZone::Toggle && zone <= eZone::More;
    SetCursorShape(isSwitch ? platform::eCursor::Hand : platform::eCursor::Arrow);
}

bool cHexViewChild::OnMouseWheel(sPoint at, bool isUp, int notches, sModifiers held)
{
    // The wheel works over the whole view by way of the digit pane, whose report of a new top row
    // brings the characters and the bar along through SetTopRow.
    return hex_.OnMouseWheel(at, isUp, notches, held);
}

} // namespace tessaro
