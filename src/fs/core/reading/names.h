// Names as disks keep them. 8-bit names are read by base/text/code_pages.h, little-endian ones by cByteView.

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"

namespace tessaro {

// Big-endian UTF-16, where control characters become full stops.
inline _guardchar<char16_t> DecodeUtf16BeName(cByteView bytes)
{
    _guardchar<char16_t> name(bytes.Size() / 2, u'.');
    for (size_t i = 0; i < name.size(); ++i) {
        const char16_t unit = bytes.U16Be(2 * i);
        if (unit >= u' ')
            name[i] = unit;
    }
    return name;
}

} // namespace tessaro
