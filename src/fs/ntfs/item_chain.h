// Things of different lengths that follow each other, each of which says where the next one begins:
// attributes, the entries of attribute lists and of folder indexes.
//
//   for (const cNtfsAttribute &attribute : cItemChain<cNtfsAttribute>(bytes))
//
// An item is made from the bytes that begin with it. It has IsThere, false at the end of the chain, and
// GetRest, the bytes behind it, which are fewer when it is there.

#pragma once

#include "base/byte_view.h"

#include <iterator>

namespace tessaro {

template <class Item> class cItemChain {
public:
    explicit cItemChain(cByteView bytes) : bytes_(bytes) {}

    class cIterator {
    public:
        explicit cIterator(cByteView bytes) : item_(bytes) {}

        const Item &operator*() const { return item_; }
        cIterator &operator++()
        {
            item_ = Item(item_.GetRest());
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return !item_.IsThere(); }

    private:
        Item item_;
    };

    cIterator begin() const { return cIterator(bytes_); }
    std::default_sentinel_t end() const { return {}; }

private:
    cByteView bytes_;
};

} // namespace tessaro
