// Folders that keep their entries in the order of a hash name their inodes all over the volume. This gathers
// the entries and hands them on by inode number, so that each block of inodes is read once and not for each
// of them.

#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace tessaro {

class cEntriesByNumber {
public:
    // False ends the listing, and is the answer of Add or Flush.
    using cDeliver = std::function<bool(uint64_t number, std::string_view name)>;

    explicit cEntriesByNumber(cDeliver deliver) : deliver_(std::move(deliver)) {}

    bool Add(uint64_t number, std::string_view name)
    {
        entries_.emplace_back(number, name);
        return entries_.size() < kMostEntries || Flush();
    }
    // After the last entry.
    bool Flush()
    {
        std::ranges::sort(entries_);
        return std::ranges::all_of(std::exchange(entries_, {}),
                                   [this](const auto &entry) { return deliver_(entry.first, entry.second); });
    }

private:
    static constexpr size_t kMostEntries = size_t{1} << 20;

    cDeliver deliver_;
    std::vector<std::pair<uint64_t, std::string>> entries_;
};

} // namespace tessaro
