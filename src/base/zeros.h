// Telling bytes that were never written, or were wiped, from those that hold something.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

// True for no bytes, too.
inline bool IsZeroFilled(cByteView bytes)
{
    // The first byte is zero, and each is like the one before it: memcmp looks at many at once.
    return bytes.IsEmpty() || (bytes.U8(0) == 0 && bytes.Sub(0, bytes.Size() - 1) == bytes.Sub(1));
}

} // namespace tessaro
