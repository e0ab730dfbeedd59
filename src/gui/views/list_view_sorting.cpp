// The order of the items of a list. Equal ones keep the order that they had, so a sort by one column and then
// by another orders by both. Descending is ascending backwards.

#include "gui/views/list_view_child.h"

#include <numeric>

namespace tessaro {
namespace {

// UTF-16 has its surrogates below U+E000, though the characters that they stand for come after U+FFFF.
constexpr char16_t RankOf(char16_t unit)
{
    return char16_t(unit < 0xD800 ? unit : unit < 0xE000 ? unit + 0x2000 : unit - 0x800);
}

template <class Key> std::vector<size_t> OrderOf(const std::vector<Key> &keys)
{
    std::vector<size_t> order(keys.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&keys](size_t i) { return keys[i]; });
    return order;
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

// The texts of the cells lie all over the memory. Copies of them side by side compare much faster.
std::vector<size_t> cListViewChild::cListViewNameSortProvider::Sort()
{
    _guardchar<char16_t> all;
    for (const std::u16string_view text : texts_)
        all += text;
    std::ranges::transform(all, all.begin(), RankOf);
    std::vector<std::u16string_view> keys;
    const char16_t *next = all.data();
    for (const std::u16string_view text : texts_) {
        keys.emplace_back(next, text.size());
        next += text.size();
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

} // namespace tessaro
