// Like cOrderedView, but it owns its bytes.

#pragma once

#include "base/containers/ordered_view.h"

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
    uint16_t U16(uint64_t at) const { return cOrderedView{bytes, isBigEndian}.U16(at); }
    uint32_t U32(uint64_t at) const { return cOrderedView{bytes, isBigEndian}.U32(at); }
    uint64_t U64(uint64_t at) const { return cOrderedView{bytes, isBigEndian}.U64(at); }
};

} // namespace tessaro
