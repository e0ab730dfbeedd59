// How the rows of a list look. A cell has, from the left, and each only if there is one:
//
//   indent | check box | picture | text, on the bar of its level

#include "gui/controls/focus_outline.h"
#include "gui/draw/theme.h"
#include "gui/views/empty_note.h"
#include "gui/views/header_child.h"
#include "gui/views/list_view_child.h"

namespace tessaro {
namespace {

constexpr int kMargin = 2; // on both sides of a picture, and of a text

void DrawLevel(cCanvas &canvas, const sRect &area, int level, int height, eAlign align)
{
    const int width = area.Width() * level / 255;
    const int spare = area.Width() - width;
    const int x = align == eAlign::Right ? spare : align == eAlign::Centre ? spare / 2 : 0;
    canvas.DrawRect(sRect::At({area.left + x, (area.Height() - height) / 2}, {width, height}), 0xF0F0F0,
                    0xC0C0C0);
}

} // namespace

void cListViewChild::SetFocusedSelectionColours(uint32_t text, uint32_t back, uint32_t frame)
{
    Change(focusedSelection_, {text, back, frame});
}

void cListViewChild::SetUnfocusedSelectionColours(uint32_t text, uint32_t back, uint32_t frame)
{
    Change(unfocusedSelection_, {text, back, frame});
}

void cListViewChild::SetFullRowColours(uint32_t focused, uint32_t unfocused)
{
    Change(focusedRow_, focused);
    Change(unfocusedRow_, unfocused);
}

void cListViewChild::SetCheckBoxPictures(cPictureRef checked, cPictureRef unchecked)
{
    Change(checkedPicture_, checked ? std::move(checked) : GetUiTheme().GetPicture(kCheckedBox));
    Change(uncheckedPicture_, unchecked ? std::move(unchecked) : GetUiTheme().GetPicture(kUncheckedBox));
}

std::vector<int> cListViewChild::GetItemsInSight() const
{
    std::vector<int> items;
    for (const int position : rows_.RowsIn(GetShownContent()))
        items.push_back(GetItemAt(position));
    return items;
}

void cListViewChild::DrawRows(cCanvas &canvas)
{
    const sRect shown = GetShownContent();
    if (order_.empty())
        DrawEmptyNote(canvas, shown, GetText());
    for (const int position : rows_.RowsIn(shown)) {
        const sRect row{GetBorderWidth(), rows_.GetTop(position), shown.right, rows_.GetTop(position + 1)};
        if (separatorColour_)
            canvas.DrawLine({row.left, row.bottom - 1}, {row.right, row.bottom - 1}, *separatorColour_);
        if (canvas.IsRectVisible(row))
            DrawRow(canvas, *order_[size_t(position)], row);
    }
    if (HasFocus())
        DrawFocus(canvas);
}

// Around the row that the keys work on, or that Enter takes; else around all the room for rows.
void cListViewChild::DrawFocus(cCanvas &canvas) const
{
    sRect marked = GetShownContent();
    const int position = current_ != kNoItem ? GetItemPosition(current_) : GetOfferedRow();
    if (position >= 0 && position < rows_.GetCount()) {
        marked.top = rows_.GetTop(position);
        marked.bottom = rows_.GetTop(position + 1);
    }
    DrawFocusOutline(canvas, marked);
}

void cListViewChild::DrawRow(cCanvas &canvas, const sItem &item, const sRect &row) const
{
    if (item.isSelected && isFullRowSelect_)
        canvas.Fill(row, HasFocus() ? focusedRow_ : unfocusedRow_);
    for (const auto &[id, column] : columns_) {
        const sCell *cell = column.isShown ? item.FindCell(id) : nullptr;
        if (!cell)
            continue;
        const sRect &button = header_->GetColumnButton(id)->GetRect();
        const sRect area{row.left + button.left + cell->look.indent, row.top, row.left + button.right,
                         row.bottom};
        if (std::optional<cCanvas> part = canvas.CreateSubCanvas(area))
            DrawCell(*part, item, *cell, column);
    }
}

void cListViewChild::DrawCell(cCanvas &canvas, const sItem &item, const sCell &cell,
                              const sColumn &column) const
{
    sRect area = sRect::At({}, canvas.GetSize());
    const sColours &selection = HasFocus() ? focusedSelection_ : unfocusedSelection_;
    const bool isHighlighted = item.isSelected && (isFullRowSelect_ || &cell == &item.cells.front());
    if (isHighlighted && !isFullRowSelect_) { // neighbours share the line between them
        const bool followsSelected = item.position > 0 && order_[size_t(item.position - 1)]->isSelected;
        canvas.DrawRect({0, followsSelected ? -1 : 0, area.right, area.bottom}, selection.back,
                        selection.frame);
    }

    const auto place = [&](const cPicture &picture, int width) {
        canvas.DrawPictureBlended(
            {area.left + (width - picture.GetWidth()) / 2, (area.Height() - picture.GetHeight()) / 2},
            picture);
        area.left += width;
    };
    if (hasCheckBoxes_ && cell.column == columns_.begin()->first)
        place(item.isChecked ? *checkedPicture_ : *uncheckedPicture_, checkBoxMargin_ + kCheckBoxWidth);
    if (const cPictureRef picture = FindPicture(item, cell))
        place(*picture, picture->GetWidth() + 2 * kMargin);
    if (area.IsEmpty())
        return;

    if (cell.look.level > 0)
        DrawLevel(canvas, area, cell.look.level, column.font->Height() + 2, column.align);
    canvas.SelectFont(column.font);
    canvas.SetTextColours(
        cell.textColour.value_or(column.textColour.value_or(isHighlighted ? selection.text : textColour_)));
    canvas.DrawTextInBox({area.left + textPadding_ + kMargin, 0, area.right - kMargin, area.bottom},
                         cell.text, column.align);
}

cPictureRef cListViewChild::FindPicture(const sItem &item, const sCell &cell) const
{
    if (cell.picture < 0)
        return nullptr;
    for (const cPictureMap *pictures : {item.isSelected ? selectedPictures_ : nullptr,
                                        cell.look.isMarked ? markedPictures_ : nullptr, normalPictures_}) {
        if (cPictureRef picture = pictures ? pictures->Find(cell.picture) : nullptr)
            return picture;
    }
    return nullptr;
}

} // namespace tessaro
