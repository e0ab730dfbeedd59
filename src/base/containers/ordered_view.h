// Bytes of a format that is written in either byte order. Reads never leave them, as those of cByteView.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

struct cOrderedView {
    cByteView bytes;
    bool isBigEndian = false;

    cOrderedView Sub(uint64_t at, uint64_t length = UINT64_MAX) const
    {
        return {bytes.Sub(at, length), isBigEndian};
    }
    uint8_t U8(uint64_t at) const { return bytes.U8(at); }
    uint16_t U16(uint64_t at) const { return isBigEndian ? bytes.U16Be(at) : bytes.U16(at); }
    uint32_t U32(uint64_t at) const { return isBigEndian ? bytes.U32Be(at) : bytes.U32(at); }
    uint64_t U64(uint64_t at) const { return isBigEndian ? bytes.U64Be(at) : bytes.U64(at); }
    // Of 4 or 8 bytes.
    uint64_t Number(uint64_t at, uint32_t width) const { return width == 8 ? U64(at) : U32(at); }
};

} // namespace tessaro
