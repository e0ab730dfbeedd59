// How much of a read can be met: a reader cuts the buffer that it is to fill before it begins.

#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace tessaro {

inline std::span<uint8_t> AtMost(std::span<uint8_t> buffer, uint64_t length)
{
    return buffer.first(std::min<uint64_t>(buffer.size(), length));
}

// What data of this size has from the offset on.
inline std::span<uint8_t> CutAtSize(std::span<uint8_t> buffer, uint64_t offset, uint64_t size)
{
    return AtMost(buffer, size - std::min(size, offset));
}

} // namespace tessaro
