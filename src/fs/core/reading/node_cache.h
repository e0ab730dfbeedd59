// The nodes of a tree that were used last, decoded and checked. Unlike the buffers of a cListCache they may
// differ in size, and stay good for as long as somebody holds them, so a walk can call out and be entered
// again.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace tessaro {

using cNodeBytes = std::shared_ptr<const std::vector<uint8_t>>;

template <class Key> class cNodeCache {
public:
    // `load()` answers the node's bytes. When there are none, that is remembered too, and the node is null.
    template <class Load> cNodeBytes Get(const Key &key, Load &&load)
    {
        if (const auto found = recent_.find(key); found != recent_.end())
            return found->second;

        cNodeBytes node;
        if (const auto found = older_.find(key); found != older_.end())
            node = found->second;
        else if (std::vector<uint8_t> bytes = load(); !bytes.empty())
            node = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));

        if (recentBytes_ > kBytesOfGeneration) {
            older_ = std::exchange(recent_, {});
            recentBytes_ = 0;
        }
        recentBytes_ += kBytesOfEntry + (node ? node->size() : 0);
        return recent_[key] = node;
    }

private:
    static constexpr size_t kBytesOfGeneration = size_t{4} << 20;
    static constexpr size_t kBytesOfEntry = 128;

    std::map<Key, cNodeBytes> recent_;
    std::map<Key, cNodeBytes> older_;
    size_t recentBytes_ = 0;
};

} // namespace tessaro
