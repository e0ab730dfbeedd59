// The current item of a tree, and how keys and the mouse move it and open branches.

#include "gui/core/window_holder.h"
#include "gui/views/tree/tree_view_child.h"

namespace tessaro {
namespace {

using cItem = cTreeViewChild::cTreeViewItem;

} // namespace

// --- The current item and the focus

bool cTreeViewChild::SelectItem(cItem *item, bool focus)
{
    if (!item)
        return false;
    const bool isNew = std::exchange(current_, item) != item;
    UpdateElements(*item);
    if (isStale_ || !HasRow(*item)) {
        for (cItem *above = item->GetParent(); above; above = above->GetParent())
            above->isCollapsed = false;
        const bool wasUpdating = std::exchange(isUpdating_, false);
        Relayout();
        isUpdating_ = wasUpdating;
    }
    ShowCurrent();
    if (focus)
        FocusCurrent();
    if (focus && isNew)
        PostAction(std::make_shared<cTreeItemAction>(kItemSelected, *item));
    return true;
}

// The rows that come into sight with it may turn out higher than they were taken to be, and push it away.
void cTreeViewChild::ShowCurrent()
{
    const auto scroll = [this] {
        const int row = current_->row_;
        const int left = GetLabelLeft(*current_);
        return ScrollRectIntoView({left - metrics_.expanderWidth, rows_.GetTop(row),
                                   left + current_->size_.width, rows_.GetTop(row + 1)});
    };
    if (!GetShownContent().IsEmpty() && scroll())
        scroll();
    PlaceRows();
}

bool cTreeViewChild::HoldsFocus() const
{
    const cChildElement *focused = GetWindow() ? GetWindow()->GetFocused() : nullptr;
    return focused && (focused == this || IsAncestorOf(*focused));
}

// At once: the next key may be waiting already.
void cTreeViewChild::FocusCurrent()
{
    if (cWindowHolder *window = GetWindow(); window && current_ && !current_->detachedLabel_)
        window->Focus(current_->label_, eFocusReason::Program);
}

// A click beside the labels may be one on a scroll bar or an expander: it neither selects nor scrolls.
void cTreeViewChild::OnFocusChanged(eFocusReason reason, platform::sModifiers /*held*/)
{
    if (reason == eFocusReason::Mouse)
        FocusCurrent();
    else
        SelectItem(current_ ? current_ : GetFirstItem(), true);
}

bool cTreeViewChild::FocusNextTabStop(bool isForward)
{
    return !HoldsFocus() && cScrollableElement::FocusNextTabStop(isForward);
}

// --- Keys

bool cTreeViewChild::KeyDown(int key, platform::sModifiers held)
{
    const bool moves = key >= platform::kKeyPageUp && key <= platform::kKeyDown;
    const bool isLeftOrRight = key == platform::kKeyLeft || key == platform::kKeyRight;
    if (held.shift || held.alt || !moves || (isLeftOrRight && held.control))
        return cScrollableElement::KeyDown(key, held);
    if (current_ && key == platform::kKeyRight && HasChildren(*current_))
        SetCollapsed(*current_, false, nullptr);
    SelectItem(current_ ? FindItemForKey(key, held.control) : GetFirstItem(), true);
    return true;
}

cItem *cTreeViewChild::FindItemForKey(int key, bool isAmongSiblings) const
{
    const auto rowsAway = [this](int rows) -> cItem * {
        const int last = int(rowItems_.size()) - 1;
        return last < 0 ? nullptr : rowItems_[size_t(std::clamp(current_->row_ + rows, 0, last))];
    };
    const int page = std::max(GetShownContent().Height() / rows_.GetShortest() - 1, 1);
    switch (key) {
    case platform::kKeyLeft:
        return current_->GetParent();
    case platform::kKeyRight:
        return GetFirstChild(current_);
    case platform::kKeyUp:
        return isAmongSiblings ? current_->previous_ : rowsAway(-1);
    case platform::kKeyDown:
        return isAmongSiblings ? current_->next_ : rowsAway(1);
    case platform::kKeyPageUp:
        return rowsAway(-page);
    case platform::kKeyPageDown:
        return rowsAway(page);
    case platform::kKeyHome:
        return GetFirstItem();
    default:
        return rowsAway(int(rowItems_.size()));
    }
}

// --- Branches

void cTreeViewChild::SetCollapsed(cItem &item, bool isCollapsed, cChildElement *source)
{
    if (std::exchange(item.isCollapsed, isCollapsed) == isCollapsed)
        return;
    if (!isCollapsed)
        OnExpanding(item, source);
    Relayout();
    PostAction(std::make_shared<cTreeItemAction>(kItemToggled, item));
}

void cTreeViewChild::ToggleByExpander(cItem &item)
{
    OnExpanding(item, item.expander_);
    if (item.GetChildren().empty())
        return;
    SelectItem(&item, true);
    item.isCollapsed = !item.isCollapsed;
    Relayout();
    PostAction(std::make_shared<cTreeItemAction>(kItemToggled, item));
}

// --- Actions

bool cTreeViewChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (const auto *own = dynamic_cast<const cTreeItemAction *>(&action); own && !own->label_)
        return true;
    if (cItem *item = FindItemOfLabel(origin))
        return HandleLabelAction(*item, action) || cChildElement::HandleAction(origin, action);
    const auto found = std::ranges::find(attached_, &origin, &cItem::expander_);
    if (found == attached_.end() || action.kind != kPressed)
        return cScrollableElement::HandleAction(origin, action);
    ToggleByExpander(**found);
    return true;
}

bool cTreeViewChild::HandleLabelAction(cItem &item, const cChildAction &action)
{
    if (const auto *request = dynamic_cast<const cCtxRequestAction *>(&action)) {
        const sRect &label = item.label_->GetRect();
        PostAction(
            std::make_shared<cTreeItemCtxAction>(item, sPoint{label.left - GetScrollX() + request->at.x,
                                                              label.top - GetScrollY() + request->at.y}));
        return true;
    }
    switch (action.kind) {
    case cTreeItemElement::kSelected:
        if (&item == current_)
            PostAction(std::make_shared<cTreeItemAction>(kItemSelected, item));
        return SelectItem(&item, true);
    case cTreeItemElement::kActivated:
        return PostAction(std::make_shared<cTreeItemAction>(kItemActivated, item));
    case cTreeItemElement::kExpandRequested:
    case cTreeItemElement::kCollapseRequested:
        SetCollapsed(item, action.kind == cTreeItemElement::kCollapseRequested, item.label_);
        return true;
    default:
        return false;
    }
}

} // namespace tessaro
