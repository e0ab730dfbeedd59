#include "gui/views/simple_list_view_element.h"

#include "gui/controls/focus_outline.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/views/empty_note.h"

namespace tessaro {

cSimpleListViewElement::cSimpleListViewElement()
    : font_(CreateNormalFont()), textColour_(GetUiTheme().GetColour(kText))
{
    SetFrameColour(GetUiTheme().GetColour(kFrame));
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
}

// --- Lines

// Where it stands, or would.
int cSimpleListViewElement::FindRow(int key) const
{
    return int(std::ranges::lower_bound(lines_, key, {}, &sLine::key) - lines_.begin());
}

const cSimpleListViewElement::sLine *cSimpleListViewElement::GetItem(int key) const
{
    const auto row = size_t(FindRow(key));
    return row < lines_.size() && lines_[row].key == key ? &lines_[row] : nullptr;
}

const cSimpleListViewElement::sLine *cSimpleListViewElement::GetItemAt(sPoint at) const
{
    const std::optional<int> row = rows_.RowAt(at.y + GetScrollY());
    return row ? &lines_[size_t(*row)] : nullptr;
}

void *cSimpleListViewElement::GetItemData(int key) const
{
    const sLine *line = GetItem(key);
    return line ? line->data : nullptr;
}

int cSimpleListViewElement::AddItem(std::optional<std::u16string_view> text, int key, void *data, int picture)
{
    if (!text) {
        RemoveItem(key);
        return -1;
    }
    if (key < 0)
        key = lines_.empty() ? 0 : lines_.back().key + 1;
    const int row = FindRow(key);
    const bool isNew = GetItem(key) == nullptr;
    sLine &line = isNew ? *lines_.emplace(lines_.begin() + row) : lines_[size_t(row)];
    line = {key, _guardchar<char16_t>(*text), data ? data : line.data,
            picture != -1 ? picture : line.picture};

    if (const sSize size = Measure(line); !isNew && size.height == rows_.GetHeight(row)) {
        SetContentWidth(std::max(GetContentWidth(), size.width));
        Invalidate();
    } else {
        RelayoutFrom(row);
    }
    return key;
}

bool cSimpleListViewElement::RemoveItem(int key)
{
    if (!GetItem(key))
        return false;
    const int row = FindRow(key);
    lines_.erase(lines_.begin() + row);
    RelayoutFrom(row);
    return true;
}

void cSimpleListViewElement::Clear()
{
    lines_.clear();
    RelayoutFrom(0);
}

bool cSimpleListViewElement::EnsureItemVisible(int key)
{
    if (!GetItem(key))
        return false;
    const int row = FindRow(key);
    ScrollRectIntoView({0, rows_.GetTop(row), 1, rows_.GetTop(row + 1)});
    return true;
}

// --- Settings

void cSimpleListViewElement::SetColours(uint32_t text, uint32_t back, uint32_t frame)
{
    Change(textColour_, text);
    SetBackColour(back);
    SetFrameColour(frame);
}

void cSimpleListViewElement::SetPictureList(const cPictureMap *pictures)
{
    pictures_ = pictures;
    RelayoutFrom(0);
}

void cSimpleListViewElement::SetLineSpacing(int spacing)
{
    lineSpacing_ = spacing;
    RelayoutFrom(0);
}

void cSimpleListViewElement::SetPictureGap(int gap)
{
    pictureGap_ = gap;
    RelayoutFrom(0);
}

void cSimpleListViewElement::SetFont(const cFont *font)
{
    font_ = font ? font : CreateNormalFont();
    RelayoutFrom(0);
}

// --- Layout and looks

cPictureRef cSimpleListViewElement::FindPicture(const sLine &line) const
{
    return pictures_ && line.picture >= 0 ? pictures_->Find(line.picture) : nullptr;
}

int cSimpleListViewElement::GetTextLeft(const sLine &line) const
{
    const cPictureRef picture = FindPicture(line);
    return GetBorderWidth() + (picture ? picture->GetWidth() + pictureGap_ + 9 : 1);
}

// With the frame on both sides, and the spacing below.
sSize cSimpleListViewElement::Measure(const sLine &line) const
{
    const cPictureRef picture = FindPicture(line);
    return {GetTextLeft(line) + font_->Measure(line.text).width + 1 + GetBorderWidth(),
            std::max(font_->Height(), picture ? picture->GetHeight() : 0) + 2 + lineSpacing_};
}

void cSimpleListViewElement::RelayoutFrom(int row)
{
    if (row == 0)
        rows_.Clear(GetBorderWidth());
    rows_.KeepFirst(row);
    int width = row == 0 ? 0 : GetContentWidth();
    for (const sLine &line : std::span(lines_).subspan(size_t(row))) {
        const sSize size = Measure(line);
        rows_.Append(size.height);
        width = std::max(width, size.width);
    }
    SetLineSteps(5, rows_.GetShortest());
    SetContentWidth(width);
    SetContentHeight(lines_.empty() ? 0 : rows_.GetBottom() + GetBorderWidth());
    Invalidate();
}

void cSimpleListViewElement::DrawContent(cCanvas &canvas)
{
    DrawLines(canvas);
    if (HasFocus())
        DrawFocusOutline(canvas, GetShownContent());
}

void cSimpleListViewElement::DrawLines(cCanvas &canvas)
{
    const sRect shown = GetShownContent();
    if (lines_.empty())
        DrawEmptyNote(canvas, shown, GetText());
    canvas.SelectFont(font_);
    canvas.SetTextColours(textColour_);
    for (const int row : rows_.RowsIn(shown)) {
        const sLine &line = lines_[size_t(row)];
        const int top = rows_.GetTop(row);
        const int height = rows_.GetHeight(row) - lineSpacing_;
        if (const cPictureRef picture = FindPicture(line))
            canvas.DrawPictureBlended({GetBorderWidth() + 4, top + (height - picture->GetHeight()) / 2},
                                      *picture);
        canvas.DrawTextInBox({GetTextLeft(line), top, GetContentWidth(), top + height}, line.text);
    }
}

} // namespace tessaro
