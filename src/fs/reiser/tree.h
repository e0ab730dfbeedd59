// The way through the balanced tree of a ReiserFS volume, from its root to the items of some objects.

#pragma once

#include "base/containers/list_cache.h"
#include "fs/core/vfs.h"
#include "fs/reiser/format.h"

#include <functional>
#include <memory>
#include <unordered_set>

namespace tessaro::reiser {

class cTree {
public:
    // Gets an item and the number of its leaf; false ends the search. It may search the same tree.
    using cOnItem = std::function<bool(const sItem &, uint32_t block)>;

    cTree(std::shared_ptr<cBaseIO> volume, uint32_t blockSize, uint32_t rootBlock);

    // Delivers the items of the objects from `first` to `last` in the order of their keys, and tells of each
    // node that it could use. It goes on behind a node or an item that is damaged, and answers Damaged then.
    eListing Search(uint64_t first, uint64_t last, const cOnItem &onItem,
                    const std::function<void(uint32_t block)> &onNode = {});
    // As far as it was read.
    bool HasBadSectorsInRoot() const { return nodesWithBadSectors_.contains(rootBlock_); }

private:
    // Empty when it cannot be read. Good until the next call.
    cByteView ReadNode(uint32_t block);

    std::shared_ptr<cBaseIO> volume_;
    uint32_t blockSize_;
    uint32_t rootBlock_;
    cListCache nodes_;
    std::unordered_set<uint32_t> nodesWithBadSectors_;
};

} // namespace tessaro::reiser
