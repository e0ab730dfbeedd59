// Rows of any heights, one below the other: where each stands, and which of them are in sight. That is all
// that a list or a tree needs to know to paint a screenful out of a million.

#pragma once

#include "gui/draw/pixels.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <vector>

namespace tessaro {

class cRowLayout {
public:
    // No rows; the first will begin there.
    void Clear(int top = 0) { edges_.assign(1, top); }
    void KeepFirst(int count) { edges_.resize(size_t(std::min(count, GetCount())) + 1); }
    void Append(int height)
    {
        shortest_ = GetCount() == 0 ? height : std::min(shortest_, height);
        edges_.push_back(GetBottom() + height);
    }

    int GetCount() const { return int(edges_.size()) - 1; }
    int GetTop(int row) const { return edges_[size_t(row)]; }
    int GetHeight(int row) const { return GetTop(row + 1) - GetTop(row); }
    int GetBottom() const { return edges_.back(); }
    // The step for scrolling by lines.
    int GetShortest() const { return shortest_; }

    std::optional<int> RowAt(int y) const
    {
        const auto rows = RowsIn({0, y, 1, y + 1});
        return rows.empty() ? std::nullopt : std::optional(rows.front());
    }
    // Those that reach into the area.
    std::ranges::iota_view<int, int> RowsIn(const sRect &area) const
    {
        const int first =
            int(std::upper_bound(edges_.begin() + 1, edges_.end(), area.top) - edges_.begin()) - 1;
        const int end = int(std::lower_bound(edges_.begin(), edges_.end() - 1, area.bottom) - edges_.begin());
        return {first, std::max(first, end)};
    }

private:
    std::vector<int> edges_{0}; // the top of each row, then the bottom of the last
    int shortest_ = 1;
};

} // namespace tessaro
