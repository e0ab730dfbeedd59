// What is selected and checked in a list, and how keys and the mouse change that.

#include "base/text/letter_case.h"
#include "gui/views/header_child.h"
#include "gui/views/list_view_child.h"

namespace tessaro {

using platform::eMouseButton;
using platform::sModifiers;

// --- Checks

bool cListViewChild::SetItemChecked(int id, bool isChecked, bool notify)
{
    sItem *item = FindItem(id);
    if (!item)
        return false;
    if (notify && item->isChecked != isChecked)
        PostAction(std::make_shared<cListViewItemChecked>(id));
    Change(item->isChecked, isChecked);
    return true;
}

bool cListViewChild::IsItemChecked(int id) const
{
    const sItem *item = FindItem(id);
    return item && item->isChecked;
}

// --- The selection

bool cListViewChild::IsItemSelected(int id) const
{
    const sItem *item = FindItem(id);
    return item && item->isSelected;
}

int cListViewChild::GetNextSelectedItemId(int after) const
{
    const auto found = std::find_if(items_.upper_bound(after), items_.end(),
                                    [](const auto &entry) { return entry.second.isSelected; });
    return found == items_.end() ? kNoItem : found->first;
}

void cListViewChild::SetMultipleSelection(bool isOn)
{
    if (std::exchange(isMultipleSelection_, isOn) != isOn)
        ClearSelection();
}

bool cListViewChild::ClearSelection(int keep)
{
    bool wasAny = false;
    for (sItem *item : order_) {
        if (item->isSelected && item->id != keep) {
            item->isSelected = false;
            wasAny = true;
        }
    }
    if (current_ != keep)
        current_ = kNoItem;
    Invalidate();
    return wasAny;
}

void cListViewChild::SelectItem(int id, int anchor, sModifiers held, bool select)
{
    sItem *item = FindItem(id);
    if (item && id != current_)
        PostSelectionChanged(id, current_, held);
    current_ = item ? id : kNoItem;
    if (!isMultipleSelection_ || (!held.shift && !held.control))
        ClearSelection(current_);
    Invalidate();
    if (!item)
        return;
    left_ = kNoItem;

    if (const sItem *from = FindItem(anchor); from && from != item && isMultipleSelection_ && held.shift) {
        const auto [first, last] = std::minmax(from->position, item->position);
        for (int position = first; position <= last; ++position)
            order_[size_t(position)]->isSelected = true;
    }
    item->isSelected = item->isSelected || select;
    if (item->position < rows_.GetCount())
        ScrollRectIntoView({0, rows_.GetTop(item->position), 1, rows_.GetTop(item->position + 1)},
                           {.horizontal = true});
}

bool cListViewChild::SelectItemById(int item)
{
    if (!FindItem(item))
        return false;
    SelectItem(item, kNoItem);
    return true;
}

bool cListViewChild::SelectItemByData(int column, uint64_t data)
{
    for (const auto &[id, item] : items_) {
        if (const sCell *cell = item.FindCell(column); cell && cell->data == data)
            return SelectItemById(id);
    }
    return false;
}

void cListViewChild::DropSelection(sModifiers held)
{
    if (current_ == kNoItem)
        return;
    PostSelectionChanged(kNoItem, current_, held);
    left_ = current_;
    ClearSelection();
}

void cListViewChild::PostSelectionChanged(int item, int previous, sModifiers held)
{
    PostAction(std::make_shared<cListViewItemChangeAction>(item, previous, held));
}

// --- Keys

bool cListViewChild::KeyDown(int key, sModifiers held)
{
    return header_->FocusNextBarFor(key, held) || cScrollableElement::KeyDown(key, held);
}

bool cListViewChild::OnKeyDown(int key, sModifiers held)
{
    constexpr int kSidewaysStep = 40;
    const bool moves = key > platform::kKeySpace && key < '0';
    const bool calculates = key >= platform::kKeyPadMultiply && key <= platform::kKeyPadDivide;
    if (moves || calculates) // neither is part of a name
        typed_.clear();
    if (key >= '1' && key <= '9' && held.control && !held.alt && header_->IsVisible()) {
        SortByKey(key - '1');
        return true;
    }
    switch (key) {
    case platform::kKeyBackspace:
        PostActionKind(kBackRequested);
        break;
    case platform::kKeyDelete:
        PostActionKind(kDeleteRequested);
        break;
    case platform::kKeyF1 + 4:
        PostActionKind(kRefreshRequested);
        break;
    case platform::kKeyEnter:
        TakeFramedItem();
        if (current_ != kNoItem)
            PostAction(std::make_shared<cListViewItemAction>(kItemActivated, current_));
        break;
    case platform::kKeyEscape:
        if (current_ == kNoItem)
            return false;
        DropSelection(held);
        break;
    case platform::kKeySpace:
        if (!hasCheckBoxes_ || IsNameBeingTyped())
            break;
        TakeFramedItem();
        SetItemChecked(current_, !IsItemChecked(current_), true);
        break;
    case platform::kKeyLeft:
    case platform::kKeyRight:
        ScrollTo({GetScrollX() + (key == platform::kKeyLeft ? -kSidewaysStep : kSidewaysStep), GetScrollY()});
        break;
    case 'A':
        if (!held.control || !isMultipleSelection_)
            return false;
        SelectItem(GetItemAt(0), GetItemAt(GetItemCount() - 1), {.shift = true});
        break;
    default:
        held.control = held.control && (key == platform::kKeyUp || key == platform::kKeyDown);
        const int target = FindItemForKey(key);
        if (target == kNoItem)
            return false;
        SelectItem(target, current_, held);
    }
    return true;
}

void cListViewChild::TakeFramedItem()
{
    if (current_ == kNoItem && GetOfferedRow() >= 0)
        SelectItem(GetItemAt(GetOfferedRow()), kNoItem);
}

// Which row has the frame while none is current; -1 when Enter is not for the list.
int cListViewChild::GetOfferedRow() const
{
    return offersFirstRow_ ? std::max(GetItemPosition(left_), 0) : -1;
}

int cListViewChild::FindItemForKey(int key) const
{
    const int position = GetItemPosition(current_ != kNoItem ? current_ : left_);
    const int last = GetItemCount() - 1;
    switch (key) {
    case platform::kKeyHome:
        return GetItemAt(0);
    case platform::kKeyEnd:
        return GetItemAt(last);
    case platform::kKeyUp:
        return GetItemAt(std::max(position - 1, 0));
    case platform::kKeyDown:
        return GetItemAt(std::min(position + 1, last));
    case platform::kKeyPageUp:
    case platform::kKeyPageDown:
        return FindItemOnePageAway(key == platform::kKeyPageDown);
    default:
        return kNoItem;
    }
}

int cListViewChild::FindItemOnePageAway(bool isDown) const
{
    const int end = isDown ? rows_.GetCount() - 1 : 0;
    int position = GetItemPosition(current_ != kNoItem ? current_ : left_);
    if (position < 0 || position >= rows_.GetCount())
        return GetItemAt(end);
    int room = GetShownContent().Height();
    while (position != end) {
        position += isDown ? 1 : -1;
        room -= rows_.GetHeight(position);
        if (rows_.GetHeight(position) >= room)
            break;
    }
    return GetItemAt(position);
}

bool cListViewChild::IsNameBeingTyped() const
{
    return !typed_.empty() && std::chrono::steady_clock::now() - lastTyped_ < typingPause_;
}

// Letters that are typed quickly lead to the next item that begins with them. A blank belongs to them only
// after the first one; else it sets the tick.
void cListViewChild::OnChar(char16_t character, sModifiers /*held*/)
{
    constexpr size_t kMostLetters = 10;
    if (character < u' ' || (character == u' ' && !IsNameBeingTyped()))
        return;
    if (!IsNameBeingTyped())
        typed_.clear();
    lastTyped_ = std::chrono::steady_clock::now();
    const int start = std::max(GetItemPosition(current_) + (typed_.empty() ? 1 : 0), 0);
    if (typed_.size() < kMostLetters)
        typed_ += FoldCharLower(character);

    const auto found = std::find_if(order_.begin() + start, order_.end(), [this](const sItem *item) {
        const std::u16string_view text = item->cells.front().text;
        return std::ranges::equal(text.substr(0, typed_.size()), typed_, {}, FoldCharLower);
    });
    if (found != order_.end())
        SelectItem((*found)->id, current_);
}

// --- The mouse

// Nothing outside the area of the rows; kNoItem below the last of them.
std::optional<cListViewChild::sHit> cListViewChild::HitTest(sPoint at) const
{
    if (!GetInsideRect().Contains(at))
        return std::nullopt;
    const int item = GetItemAt(rows_.RowAt(at.y + GetScrollY()).value_or(-1));
    const sCell *first = columns_.empty() ? nullptr : FindCell(item, columns_.begin()->first);
    const int inBox =
        at.x + GetScrollX() - GetBorderWidth() - checkBoxMargin_ / 2 - (first ? first->look.indent : 0);
    return sHit{item, first && hasCheckBoxes_ && inBox >= 0 && inBox < kCheckBoxWidth};
}

void cListViewChild::OnMouseButton(sPoint at, eMouseButton button, bool isDown, sModifiers held)
{
    const std::optional<sHit> hit = isDown ? HitTest(at) : std::nullopt;
    if (!hit)
        return;
    if (hit->isOnCheckBox && button == eMouseButton::Left)
        SetItemChecked(hit->item, !IsItemChecked(hit->item), true);
    else if (hit->item != kNoItem)
        OnItemClick(hit->item, held, button);
    else if (button == eMouseButton::Left)
        DropSelection(held);
}

void cListViewChild::OnItemClick(int id, sModifiers held, eMouseButton button)
{
    if (!IsItemSelected(id)) {
        SelectItem(id, current_, held);
        return;
    }
    if (button != eMouseButton::Left)
        return;
    if (held.control) {
        Change(FindItem(id)->isSelected, false);
        if (current_ == id)
            current_ = kNoItem;
        PostSelectionChanged(kNoItem, kNoItem, held);
    } else if (!held.shift) {
        current_ = id;
        if (ClearSelection(id))
            PostSelectionChanged(kNoItem, kNoItem, {});
    }
}

void cListViewChild::OnDoubleClick(sPoint at)
{
    if (const std::optional<sHit> hit = HitTest(at); hit && hit->item != kNoItem && !hit->isOnCheckBox)
        PostAction(std::make_shared<cListViewItemAction>(kItemActivated, hit->item));
}

} // namespace tessaro
