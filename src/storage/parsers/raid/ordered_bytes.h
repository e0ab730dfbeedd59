// Bytes of a format that exists in both byte orders.

#pragma once

#include "base/byte_view.h"

#include <vector>

namespace tessaro {

struct sOrderedBytes {
    std::vector<uint8_t> bytes;
    bool isBigEndian = false;

    cByteView Sub(uint64_t at, uint64_t length = UINT64_MAX) const
    {
        return cByteView(bytes).Sub(at, length);
    }
    uint8_t U8(uint64_t at) const { return Sub(at).U8(0); }
    uint16_t U16(uint64_t at) const { return isBigEndian ? Sub(at).U16Be(0) : Sub(at).U16(0); }
    uint32_t U32(uint64_t at) const { return isBigEndian ? Sub(at).U32Be(0) : Sub(at).U32(0); }
    uint64_t U64(uint64_t at) const { return isBigEndian ? Sub(at).U64Be(0) : Sub(at).U64(0); }
};

} // namespace tessaro
