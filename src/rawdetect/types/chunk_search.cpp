/*
 * Answers are kept as places in the source, so one found for an earlier header still holds when a
 * later part of the same chunk is examined.
 */
#include "rawdetect/types/chunk_search.h"

#include <algorithm>

namespace tessaro {

size_t cChunkSearch::Find(cByteView data, size_t from, std::string_view text)
{
    const auto search = [&] {
        const size_t at = data.Text().find(text, from);
        return at == std::string_view::npos ? UINT64_MAX : offset_ + at;
    };
    auto known = std::ranges::find(known_, text, &sKnown::text);
    // With offset_ 1000 and a known next of 1500, a search from 400 reuses it and gives 500; one
    // from 600 has to search again.
    if (known == known_.end())
        known = known_.insert(known, {text, search()});
    else if (known->next < offset_ + from)
        known->next = search();
    return known->next == UINT64_MAX ? std::string_view::npos : known->next - offset_;
}

} // namespace tessaro
