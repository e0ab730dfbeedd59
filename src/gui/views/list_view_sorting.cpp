// The order of the items of a list. Equal ones keep the order that they had, so a sort by one column and then
// by another orders by both. Descending is ascending backwards.

#include "gui/views/list_view_child.h"

namespace tessaro {
namespace {

// UTF-16 has its surrogates below U+E000, though the characters that they stand for come after U+FFFF.
constexpr char16_t RankOf(char16_t unit)
{
    return char16_t(unit < 0xD800 ? unit : unit < 0xE000 ? unit + 0x2000 : unit - 0x800);
}

template <class Key> std::vector<size_t> OrderOf(const std::vector<Key> &keys)
{
    std::vector<std::pair<Key, size_t>> numbered;
    numbered.reserve(keys.size());
    for (const Key &key : keys)
        numbered.emplace_back(key, numbered.size());
    std::ranges::sort(numbered);
    const auto numbers = numbered | std::views::values;
    return {numbers.begin(), numbers.end()};
}

} // namespace

bool cListViewChild::cListViewNameSortProvider::Reset()
{
    texts_ = decltype(texts_)();
    return true;
}

bool cListViewChild::cListViewNameSortProvider::Add(const sCell &cell)
{
    if (cell.text.empty())
        return false;
    texts_.emplace_back(cell.text);
    return true;
}

// The texts of the cells lie all over the memory. Copies of them side by side, the high byte of each
// character first, compare much faster.
std::vector<size_t> cListViewChild::cListViewNameSortProvider::Sort()
{
    size_t characters = 0;
    for (const std::u16string_view text : texts_)
        characters += text.size();
    std::vector<char> bytes(2 * characters);
    std::vector<std::string_view> keys;
    char *next = bytes.data();
    for (const std::u16string_view text : texts_) {
        keys.emplace_back(next, 2 * text.size());
        for (const char16_t rank : text | std::views::transform(RankOf)) {
            *next++ = char(rank >> 8);
            *next++ = char(rank);
        }
    }
    return OrderOf(keys);
}

bool cListViewChild::cListViewU64PramSortProvider::Reset()
{
    keys_ = decltype(keys_)();
    return bool(key_);
}

bool cListViewChild::cListViewU64PramSortProvider::Add(const sCell &cell)
{
    keys_.push_back(key_(cell));
    return true;
}

std::vector<size_t> cListViewChild::cListViewU64PramSortProvider::Sort() { return OrderOf(keys_); }

bool cListViewChild::SetColumnSortProvider(int id, std::unique_ptr<cListViewSortProvider> provider)
{
    sColumn *column = FindColumn(id);
    if (column)
        column->sorter = std::move(provider);
    return column != nullptr;
}

std::optional<bool> cListViewChild::GetColumnSortAscending(int id) const
{
    const auto found = columns_.find(id);
    return found == columns_.end() ? std::nullopt : std::optional(found->second.isAscending);
}

bool cListViewChild::SortByColumn(int id)
{
    const sColumn *column = FindColumn(id);
    if (!column || !column->sorter || !column->sorter->Reset())
        return false;
    std::vector<sItem *> taken;
    std::vector<sItem *> refused;
    for (sItem *item : order_) {
        const sCell *cell = item->FindCell(id);
        (cell && column->sorter->Add(*cell) ? taken : refused).push_back(item);
    }
    order_.clear();
    for (const size_t number : column->sorter->Sort())
        order_.push_back(taken.at(number));
    column->sorter->Reset();

    if (!column->isAscending)
        std::ranges::reverse(order_);
    order_.insert(column->isAscending ? order_.begin() : order_.end(), refused.begin(), refused.end());
    sortColumn_ = id;
    Renumber(0);
    return true;
}

void cListViewChild::SortByClick(int id)
{
    sColumn *column = FindColumn(id);
    if (!column || !column->sorter)
        return;
    column->isAscending = id != sortColumn_ || !column->isAscending;
    if (SortByColumn(id))
        PostAction(std::make_shared<cListViewItemAction>(kSorted, id));
}

// The columns that show are counted from 0.
void cListViewChild::SortByKey(int place)
{
    for (const auto &[id, column] : columns_) {
        if (column.isShown && place-- == 0)
            SortByClick(id);
    }
}

} // namespace tessaro
