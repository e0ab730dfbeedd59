// The order of the items of a list. Equal ones keep the order that they had, so a sort by one column and then
// by another orders by both. Descending is ascending backwards.

#include "gui/views/list_view_child.h"

namespace tessaro {
namespace {

// UTF-16 has its surrogates below U+E000, though the characters that they stand for come after U+FFFF.
constexpr int RankOf(char16_t unit) { return unit >= 0xD800 && unit < 0xE000 ? unit + 0x10000 : unit; }

bool ComesBefore(std::u16string_view one, std::u16string_view other)
{
    const auto [a, b] = std::ranges::mismatch(one, other);
    return b != other.end() && (a == one.end() || RankOf(*a) < RankOf(*b));
}

template <class Key, class Less>
std::vector<int> SortedItems(std::vector<std::pair<Key, int>> &entries, Less less)
{
    std::ranges::stable_sort(entries, less, &std::pair<Key, int>::first);
    const auto items = entries | std::views::values;
    return {items.begin(), items.end()};
}

} // namespace

bool cListViewChild::cListViewNameSortProvider::Reset()
{
    entries_ = decltype(entries_)();
    return true;
}

bool cListViewChild::cListViewNameSortProvider::Add(const sCell &cell)
{
    if (cell.text.empty())
        return false;
    entries_.emplace_back(cell.text, cell.item);
    return true;
}

std::vector<int> cListViewChild::cListViewNameSortProvider::Sort()
{
    return SortedItems(entries_, ComesBefore);
}

bool cListViewChild::cListViewU64PramSortProvider::Reset()
{
    entries_ = decltype(entries_)();
    return bool(key_);
}

bool cListViewChild::cListViewU64PramSortProvider::Add(const sCell &cell)
{
    entries_.emplace_back(key_(cell), cell.item);
    return true;
}

std::vector<int> cListViewChild::cListViewU64PramSortProvider::Sort()
{
    return SortedItems(entries_, std::less());
}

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
    std::vector<sItem *> refused;
    for (sItem *item : order_) {
        const sCell *cell = item->FindCell(id);
        if (!cell || !column->sorter->Add(*cell))
            refused.push_back(item);
    }
    order_.clear();
    for (const int item : column->sorter->Sort())
        order_.push_back(&items_.at(item));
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
