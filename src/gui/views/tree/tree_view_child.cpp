// The items of a tree, and the elements of those that are in sight.

#include "gui/views/tree/tree_view_child.h"

#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

namespace tessaro {
namespace {

using cItem = cTreeViewChild::cTreeViewItem;

bool IsBelow(const cItem &item, const cItem *ancestor)
{
    const cItem *at = item.GetParent();
    while (at && at != ancestor)
        at = at->GetParent();
    return at == ancestor;
}

} // namespace

cTreeViewChild::cTreeViewChild()
    : highlightText_(GetUiTheme().GetColour(kText)),
      highlightBack_(GetUiTheme().GetColour(kUnfocusedSelectionFill))
{
    SetFrameColour(GetUiTheme().GetColour(kFrame));
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
}

// --- Items

cItem &cTreeViewChild::InsertItem(cItem *parent, cItemPtr<cItem> item, const cItem *after)
{
    const auto &siblings = parent ? parent->GetChildren() : items_.GetItems();
    cItem *previous = siblings.empty() ? nullptr : siblings.back().get();
    if (after && after->GetParent() == parent)
        previous = const_cast<cItem *>(after);

    cItem &added = items_.InsertItem(parent, std::move(item), previous);
    added.level_ = parent ? parent->level_ + 1 : 0;
    added.previous_ = previous;
    added.next_ = previous ? std::exchange(previous->next_, &added) : nullptr;
    if (added.next_)
        added.next_->previous_ = &added;
    Relayout();
    return added;
}

void cTreeViewChild::DeleteChildItems(cItem *item)
{
    RemoveHighlight();
    if (current_ && IsBelow(*current_, item))
        current_ = nullptr;
    rowItems_.clear();
    rows_.Clear();
    DetachIf([item](const cItem &attached) { return IsBelow(attached, item); });
    if (item)
        item->DeleteChildren();
    else
        items_.Clear();
    Relayout();
}

bool cTreeViewChild::ClearItems()
{
    const bool hadItems = GetFirstItem() != nullptr;
    DeleteChildItems(nullptr);
    return hadItems;
}

cItem *cTreeViewChild::GetFirstItem() const
{
    return items_.GetItems().empty() ? nullptr : items_.GetItems().front().get();
}

cItem *cTreeViewChild::GetFirstChild(const cItem *item)
{
    return item && !item->GetChildren().empty() ? item->GetChildren().front().get() : nullptr;
}

cItem *cTreeViewChild::FindItemOfLabel(const cChildElement &element) const
{
    const auto found = std::ranges::find(attached_, &element, &cItem::label_);
    return found == attached_.end() ? nullptr : *found;
}

// --- Settings

void cTreeViewChild::SetPictureList(const cPictureMap *pictures)
{
    if (std::exchange(pictures_, pictures) != pictures)
        Relayout();
}

void cTreeViewChild::SetMetrics(const sMetrics &metrics)
{
    metrics_ = metrics;
    Relayout();
}

void cTreeViewChild::SetHighlightColours(std::optional<uint32_t> text, std::optional<uint32_t> back)
{
    highlightText_ = text;
    highlightBack_ = back;
    UpdateHighlight();
}

// --- Rows

void cTreeViewChild::EndUpdate()
{
    if (std::exchange(isUpdating_, false) && isStale_)
        Relayout();
}

void cTreeViewChild::Relayout()
{
    isStale_ = isUpdating_;
    if (isStale_)
        return;
    ListRows();
    const cItem *before = current_;
    while (current_ && !HasRow(*current_))
        current_ = current_->GetParent();
    LayOutRows();
    PlaceRows();
    if (current_ != before)
        PostAction(std::make_shared<cTreeItemAction>(kItemSelected, *current_));
}

void cTreeViewChild::ListRows()
{
    rowItems_.clear();
    for (cItem *item = GetFirstItem(); item;) {
        item->row_ = int(rowItems_.size());
        rowItems_.push_back(item);
        if (cItem *child = item->isCollapsed ? nullptr : GetFirstChild(item)) {
            item = child;
            continue;
        }
        while (item && !item->next_)
            item = item->GetParent();
        item = GetNextSibling(item);
    }
}

bool cTreeViewChild::HasRow(const cItem &item) const
{
    return size_t(item.row_) < rowItems_.size() && rowItems_[size_t(item.row_)] == &item;
}

int cTreeViewChild::GetLabelLeft(const cItem &item) const
{
    return GetBorderWidth() + metrics_.expanderWidth + item.level_ * metrics_.indent;
}

// Only its label knows how high a row is. One that has none yet is taken to be as high as the first row that
// is like it in having a picture or not; that first one is given its label.
void cTreeViewChild::LayOutRows()
{
    std::optional<int> usualHeights[2];
    int right = 0;
    rows_.Clear(GetBorderWidth());
    for (cItem *item : rowItems_) {
        std::optional<int> &usual = usualHeights[item->pictureIndex >= 0];
        if (!usual) {
            UpdateElements(*item);
            usual = item->size_.height;
        }
        rows_.Append((item->label_ ? item->size_.height : *usual) + metrics_.itemSpacing);
        right = std::max(right, GetLabelLeft(*item) + item->size_.width);
    }
    SetLineSteps(5, rows_.GetShortest());
    if (hasAutoWidth_)
        SetContentWidth(right + GetBorderWidth());
    SetContentHeight(rows_.GetBottom() + GetBorderWidth());
}

void cTreeViewChild::OnResized()
{
    cScrollableElement::OnResized();
    PlaceRows();
}

// What is done here may bring scroll bars and move the content, which leads here again.
void cTreeViewChild::PlaceRows()
{
    if (isStale_ || std::exchange(isPlacing_, true))
        return;
    while (!UpdateRowsInSight())
        LayOutRows();
    const auto inSight = rows_.RowsIn(GetShownContent());
    for (const int row : inSight)
        Attach(*rowItems_[size_t(row)]);
    if (current_) {
        UpdateElements(*current_);
        Attach(*current_);
    }
    if (HoldsFocus())
        FocusCurrent();
    DetachIf([&](const cItem &item) {
        return &item != current_ && !(HasRow(item) && std::ranges::binary_search(inSight, item.row_));
    });
    UpdateHighlight();
    isPlacing_ = false;
}

bool cTreeViewChild::UpdateRowsInSight()
{
    bool isAsTaken = true;
    int width = GetContentWidth();
    for (const int row : rows_.RowsIn({0, GetScrollY(), 1, GetScrollY() + GetHeight()})) {
        cItem &item = *rowItems_[size_t(row)];
        UpdateElements(item);
        isAsTaken = isAsTaken && item.size_.height + metrics_.itemSpacing == rows_.GetHeight(row);
        width = std::max(width, GetLabelLeft(item) + item.size_.width + GetBorderWidth());
    }
    if (hasAutoWidth_)
        SetContentWidth(width);
    return isAsTaken;
}

// --- Elements

std::unique_ptr<cTreeItemElement> cTreeViewChild::CreateLabelElement(cItem & /*item*/)
{
    return std::make_unique<cTreeItemElement>();
}

std::unique_ptr<cTreeViewControlElement> cTreeViewChild::CreateExpanderElement(cItem & /*item*/)
{
    return std::make_unique<cTreeViewControlElement>();
}

void cTreeViewChild::MakeElements(cItem &item)
{
    std::unique_ptr<cTreeItemElement> label = CreateLabelElement(item);
    std::unique_ptr<cTreeViewControlElement> expander = CreateExpanderElement(item);
    item.label_ = label.get();
    item.expander_ = expander.get();
    item.detachedLabel_ = std::move(label);
    item.detachedExpander_ = std::move(expander);
    OnLabelCreated(item, *item.label_);
}

void cTreeViewChild::UpdateElements(cItem &item)
{
    if (!item.label_)
        MakeElements(item);
    if (&item == highlighted_)
        RemoveHighlight();
    const uint32_t back = GetBackColour();
    cTreeItemElement &label = *item.label_;
    label.SetText(item.text);
    if (item.pictureIndex >= 0)
        label.SetPicture(pictures_ ? pictures_->Find(item.pictureIndex) : nullptr);
    label.SetNormalColours({label.GetNormalColours().text, back, back});
    if (item.textColour)
        label.SetAllTextColours(*item.textColour);
    const sSize size = label.GetPreferredSize();
    const int lowest = CreateNormalFont()->Height(); // of a label without a text
    item.size_ = {size.width + metrics_.itemPadding, std::max(size.height, lowest) + metrics_.itemPadding};

    using enum cTreeViewControlElement::eState;
    item.expander_->SetState(HasChildren(item) ? (item.isCollapsed ? Collapsed : Expanded)
                                               : (item.next_ ? Leaf : LastLeaf));
    item.expander_->SetColours(back, back, back);
    item.expander_->SetPadding(metrics_.itemPadding / 2);
}

void cTreeViewChild::Attach(cItem &item)
{
    if (item.detachedLabel_) {
        attached_.push_back(&item);
        AddChild(std::move(item.detachedExpander_));
        AddChild(std::move(item.detachedLabel_));
    }
    const sRect label = sRect::At({GetLabelLeft(item), rows_.GetTop(item.row_)}, item.size_);
    item.label_->SetRect(label);
    item.expander_->SetRect({label.left - metrics_.expanderWidth, label.top, label.left, label.bottom});
}

void cTreeViewChild::DetachIf(const std::function<bool(const cItem &)> &isLeaving)
{
    std::vector<cItem *> leaving;
    std::ranges::copy_if(attached_, std::back_inserter(leaving),
                         [&](const cItem *item) { return isLeaving(*item); });
    for (cItem *item : leaving) {
        std::erase(attached_, item);
        item->detachedLabel_ = RemoveChild(*item->label_);
        item->detachedExpander_ = RemoveChild(*item->expander_);
    }
}

void cTreeViewChild::RemoveHighlight()
{
    if (const cItem *item = std::exchange(highlighted_, nullptr))
        item->label_->SetNormalColours(lookBeforeHighlight_);
}

// A label with the focus shows its selected look instead.
void cTreeViewChild::UpdateHighlight()
{
    RemoveHighlight();
    if (!current_)
        return;
    highlighted_ = current_;
    lookBeforeHighlight_ = current_->label_->GetNormalColours();
    const uint32_t back = highlightBack_.value_or(lookBeforeHighlight_.back);
    current_->label_->SetNormalColours({highlightText_.value_or(lookBeforeHighlight_.text), back, back});
}

} // namespace tessaro
