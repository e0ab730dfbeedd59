// Memory for many small pieces of bytes that never change. A page goes as soon as nobody needs anything in it
// any more, so pieces that are given back in about the order in which they came cost nothing at the end.

#pragma once

#include "base/byte_view.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

namespace tessaro::ntfs_scan {

class cSharedPages {
public:
    struct sPlace {
        uint32_t page = 0;
        uint32_t offset = 0;
    };

    sPlace Keep(cByteView bytes)
    {
        const auto length = static_cast<uint32_t>(bytes.Size());
        const uint32_t room = length + uint32_t{sizeof(length)};
        if (pages_.empty() || !pages_.back().bytes || room > pages_.back().size - used_) {
            const uint32_t size = std::max(room, kPageSize);
            pages_.push_back({std::make_unique_for_overwrite<uint8_t[]>(size), size, 0});
            used_ = 0;
        }
        sPage &page = pages_.back();
        std::memcpy(&page.bytes[used_], &length, sizeof(length));
        std::copy(bytes.begin(), bytes.end(), &page.bytes[used_ + sizeof(length)]);
        ++page.pieces;
        const sPlace place{static_cast<uint32_t>(pages_.size() - 1), used_};
        used_ += room;
        return place;
    }

    // Empty when it was given back and others with it.
    cByteView Get(sPlace place) const
    {
        const uint8_t *bytes = pages_[place.page].bytes.get();
        uint32_t length = 0;
        if (bytes)
            std::memcpy(&length, bytes + place.offset, sizeof(length));
        return bytes ? cByteView(bytes + place.offset + sizeof(length), length) : cByteView();
    }

    void GiveBack(sPlace place)
    {
        if (--pages_[place.page].pieces == 0)
            pages_[place.page].bytes.reset();
    }

private:
    static constexpr uint32_t kPageSize = 1 << 18;

    struct sPage {
        std::unique_ptr<uint8_t[]> bytes;
        uint32_t size;
        uint32_t pieces;
    };

    std::vector<sPage> pages_;
    uint32_t used_ = 0; // of the last one
};

} // namespace tessaro::ntfs_scan
