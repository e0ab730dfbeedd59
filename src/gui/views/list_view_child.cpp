// The columns and items of a list, and where its rows stand.

#include "gui/views/list_view_child.h"

#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/views/header_child.h"

namespace tessaro {

cListViewChild::cListViewChild()
{
    header_ = &AddChild(std::make_unique<cHeaderChild>(), ePin::Vertical);
    const cWYTheme &theme = GetUiTheme();
    textColour_ = theme.GetColour(kText);
    SetFocusedSelectionColours(theme.GetColour(kSelectedRowText), theme.GetColour(kSelectedFill),
                               theme.GetColour(kSelectedFrame));
    // Uses textColour_, which therefore has to be set above. In the same way the full row colours
    // below copy the backgrounds that these two calls have set.
    SetUnfocusedSelectionColours(textColour_, theme.GetColour(kUnfocusedSelectionFill),
                                 theme.GetColour(kUnfocusedSelectionFrame));
    SetFullRowColours(focusedSelection_.back, unfocusedSelection_.back);
    SetCheckBoxPictures(nullptr, nullptr);
    SetFrameColour(theme.GetColour(kFrame));
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
    SetConsumesEnterKey(true);
    header_->SetRect(sRect::At({GetBorderWidth(), GetBorderWidth()}, header_->GetSize()));
    RelayoutFrom(0);
}

// --- Columns

cListViewChild::sColumn *cListViewChild::FindColumn(int id)
{
    const auto found = columns_.find(id);
    return found == columns_.end() ? nullptr : &found->second;
}

bool cListViewChild::AddColumn(int id, std::optional<std::u16string_view> title, int width, eAlign align)
{
    // The header decides first. If it refuses the id, columns_ gets no entry that has no button.
    if (!header_->SetColumn(id, title, width, align))
        return false;
    sColumn &column = columns_[id];
    column.align = align;
    // A column that is added again keeps the font it was given.
    column.font = column.font ? column.font : CreateNormalFont();
    RelayoutFrom(0);
    return true;
}

bool cListViewChild::ShowColumn(int id, bool isShown)
{
    sColumn *column = FindColumn(id);
    if (!column)
        return false;
    column->isShown = isShown;
    header_->GetColumnButton(id)->Show(isShown);
    // The header comes first, because FitContent takes the content width from its panes. The rows
    // are measured anew too, since hidden columns do not count for their height.
    header_->Relayout();
    RelayoutFrom(0);
    return true;
}

bool cListViewChild::SetColumnFont(int id, const cFont *font)
{
    sColumn *column = FindColumn(id);
    font = font ? font : CreateNormalFont();
    // Null stands for the normal font. The rows are measured again if the font is really another
    // one; the answer tells whether the column exists, not whether it changed.
    if (column && std::exchange(column->font, font) != font)
        RelayoutFrom(0);
    return column != nullptr;
}

bool cListViewChild::SetColumnTextColour(int id, std::optional<uint32_t> colour)
{
    sColumn *column = FindColumn(id);
    if (column)
        Change(column->textColour, colour);
    return column != nullptr;
}

void cListViewChild::ShowHeader(bool isShown)
{
    header_->Show(isShown);
    RelayoutFrom(0);
}

// --- Items

const cListViewChild::sCell *cListViewChild::sItem::FindCell(int column) const
{
    const auto found = std::ranges::find(cells, column, &sCell::column);
    return found == cells.end() ? nullptr : &*found;
}

const cListViewChild::sItem *cListViewChild::FindItem(int item) const
{
    const auto found = items_.find(item);
    return found == items_.end() ? nullptr : &found->second;
}

const cListViewChild::sCell *cListViewChild::FindCell(int item, int column) const
{
    const sItem *found = FindItem(item);
    return found ? found->FindCell(column) : nullptr;
}

bool cListViewChild::SetItem(int id, int column, std::optional<std::u16string_view> text, int picture,
                             uint64_t data)
{
    if (id < 0)
        return false;
    // Lists are filled row by row, and the last one is found without a search.
    sItem &item =
        (id == GetLastItemId() ? std::prev(items_.end()) : items_.try_emplace(items_.end(), id))->second;
    // No cells means that the item was made just now. Its position is the count before it is added
    // to order_, so a new item stands last whatever its id.
    if (item.cells.empty()) {
        item.id = id;
        item.position = GetItemCount();
        item.cells.reserve(columns_.size());
        order_.push_back(&item);
    }
    // Finds the cell or the place where it belongs, which keeps the cells sorted by column even if
    // they are set out of order.
    auto cell = std::ranges::lower_bound(item.cells, column, {}, &sCell::column);
    if (cell == item.cells.end() || cell->column != column) {
        cell = item.cells.emplace(cell);
        cell->item = id;
        cell->column = column;
    }
    if (text)
        cell->text = *text;
    if (data != 0)
        cell->data = data;
    // Unlike text and data, the picture is replaced on each call: leaving it out takes the old one
    // away.
    cell->picture = picture;

    // The first test has to come first, since rows_ may not reach this item yet and then has no
    // height for it. A row that keeps its height moves no other, so painting is enough.
    if (item.position >= rows_.GetCount() || MeasureRow(item) != rows_.GetHeight(item.position))
        RelayoutFrom(item.position);
    else
        Invalidate();
    return true;
}

int cListViewChild::AddItem(int column, std::optional<std::u16string_view> text, int picture, uint64_t data)
{
    const int item = GetNextItemId();
    return SetItem(item, column, text, picture, data) ? item : kNoItem;
}

bool cListViewChild::RemoveItem(int item)
{
    const int position = GetItemPosition(item);
    if (position < 0)
        return false;
    if (current_ == item)
        current_ = kNoItem;
    // order_ points into items_, so the pointer goes before the item it points to.
    order_.erase(order_.begin() + position);
    items_.erase(item);
    Renumber(position);
    return true;
}

void cListViewChild::ClearAll()
{
    order_.clear();
    items_.clear();
    current_ = left_ = kNoItem;
    Renumber(0);
}

// From there on other items stand in the rows.
void cListViewChild::Renumber(int from)
{
    for (int position = from; position < GetItemCount(); ++position)
        order_[size_t(position)]->position = position;
    // Done here as well because RelayoutFrom just takes a note during an update. Until EndUpdate
    // rows_ would otherwise hold more rows than there are items.
    rows_.KeepFirst(GetItemCount());
    RelayoutFrom(from);
}

bool cListViewChild::SetCellTextColour(int item, int column, std::optional<uint32_t> colour)
{
    sCell *cell = FindCell(item, column);
    if (cell)
        Change(cell->textColour, colour);
    return cell != nullptr;
}

bool cListViewChild::SetCellLook(int item, int column, const sCellLook &look)
{
    sCell *cell = FindCell(item, column);
    if (!cell)
        return false;
    cell->look = look;
    Invalidate();
    return true;
}

std::u16string_view cListViewChild::GetCellText(int item, int column) const
{
    const sCell *cell = FindCell(item, column);
    return cell ? cell->text : std::u16string_view();
}

int cListViewChild::GetCellPictureIndex(int item, int column) const
{
    const sCell *cell = FindCell(item, column);
    return cell ? cell->picture : -1;
}

uint64_t cListViewChild::GetCellData(int item, int column) const
{
    const sCell *cell = FindCell(item, column);
    return cell ? cell->data : 0;
}

int cListViewChild::GetNextItemIdAfter(int item) const
{
    auto found = items_.find(item);
    // The iterator is advanced after the test for an unknown id; the last item has no successor
    // and gives kNoItem.
    return found == items_.end() || ++found == items_.end() ? kNoItem : found->first;
}

int cListViewChild::GetItemAt(int position) const
{
    return position >= 0 && position < GetItemCount() ? order_[size_t(position)]->id : kNoItem;
}

int cListViewChild::GetItemPosition(int item) const
{
    const sItem *found = FindItem(item);
    return found ? found->position : -1;
}

// --- Layout

void cListViewChild::SetRowSpacing(int spacing)
{
    if (std::exchange(rowSpacing_, spacing) != spacing)
        RelayoutFrom(0);
}

void cListViewChild::SetRowPictures(const cPictureMap *normal, const cPictureMap *marked,
                                    const cPictureMap *selected)
{
    normalPictures_ = normal;
    markedPictures_ = marked;
    selectedPictures_ = selected;
    RelayoutFrom(0);
}

bool cListViewChild::EndUpdate(bool force)
{
    // The flag has to be cleared before RelayoutFrom, which would otherwise return without laying
    // anything out. Without a BeginUpdate, or when nothing became stale, the answer is false, even
    // if forced.
    if (!std::exchange(isUpdating_, false) || !staleFrom_)
        return false;
    RelayoutFrom(force ? 0 : *staleFrom_);
    return true;
}

void cListViewChild::RelayoutFrom(int position)
{
    // Keeps the lowest position that was asked for. Changes at 40, 12 and 30 during one update
    // leave 12, and EndUpdate lays out from there once.
    staleFrom_ = std::min(position, staleFrom_.value_or(position));
    if (isUpdating_)
        return;
    // A layout from the top also starts it at a new height, as the header may have been shown,
    // hidden or resized. From further down, the rows above keep their place.
    if (*staleFrom_ == 0)
        rows_.Clear(GetBorderWidth() + GetHeaderHeight());
    rows_.KeepFirst(*staleFrom_);
    staleFrom_.reset();
    // Rows are appended in the order of the positions, each below the one before. Items from the
    // stale position on are measured, the ones above are not.
    while (rows_.GetCount() < GetItemCount())
        rows_.Append(MeasureRow(*order_[size_t(rows_.GetCount())]));
    FitContent();
}

// The height is that of the tallest text or picture in the shown columns. A font 16 high and a
// picture 20 high give 24 with the margins, and 26 with a row spacing of 2. A row with nothing in
// it gets 13 and the spacing.
int cListViewChild::MeasureRow(const sItem &item) const
{
    constexpr int kLowestRow = 13;
    constexpr int kMargins = 4;
    int content = 0;
    for (const auto &[id, column] : columns_) {
        const sCell *cell = column.isShown ? item.FindCell(id) : nullptr;
        if (!cell)
            continue;
        if (!cell->text.empty())
            content = std::max(content, column.font->Height());
        // The pictures of all three maps count, not just the one in use, so that marking or
        // selecting a row does not change its height and push the others down.
        for (const cPictureMap *pictures : {normalPictures_, markedPictures_, selectedPictures_}) {
            if (const cPictureRef picture =
                    pictures && cell->picture >= 0 ? pictures->Find(cell->picture) : nullptr)
                content = std::max(content, picture->GetHeight());
        }
    }
    return std::max(content + kMargins, kLowestRow) + rowSpacing_;
}

// The filler of the header is no part of the content: it gives way to a scroll bar.
void cListViewChild::FitContent()
{
    SetLineSteps(5, rows_.GetShortest());
    SetContentWidth(header_->GetPanesWidth() + 2 * GetBorderWidth());
    SetContentHeight(rows_.GetBottom() + GetBorderWidth());
    // Read after the content size is set, because that can bring or remove scroll bars and so
    // change what is shown. The header is then stretched to this width by its filler.
    const sSize shown = GetShownContent().Size();
    SetPageSteps(shown.width, shown.height);
    header_->SetMinTotalWidth(shown.width);
    Invalidate();
}

int cListViewChild::GetHeaderHeight() const
{
    return header_ && header_->IsVisible() ? header_->GetHeight() : 0;
}

sRect cListViewChild::GetClientRect() const
{
    sRect client = cScrollableElement::GetClientRect();
    // What scrolls begins below the header. Showing or hiding it therefore changes the client area
    // as well as the top of the rows.
    client.top += GetHeaderHeight();
    return client;
}

void cListViewChild::OnResized()
{
    cScrollableElement::OnResized();
    // The height of a row does not depend on the width of the list, so nothing is measured again.
    FitContent();
}

bool cListViewChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != header_)
        return cScrollableElement::HandleAction(origin, action);
    if (const auto *click = dynamic_cast<const cHeaderChild::cColumnClickAction *>(&action))
        SortByClick(click->column);
    else
        FitContent();
    return true;
}

} // namespace tessaro
