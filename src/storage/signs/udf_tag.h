// The 16 bytes with which every descriptor of UDF begins.
//
//   0  u16  what the descriptor is      2  u16  version        4  u8  sum of the other 15 bytes
//   8  u16  CRC of what follows        10  u16  bytes that the CRC covers

#pragma once

#include "base/checksums.h"

#include <numeric>

namespace tessaro {

// The bytes must hold all that the CRC covers.
inline bool CheckUdfDescriptorTag(cByteView descriptor)
{
    const cByteView tag = descriptor.Sub(0, 16);
    const int sum = std::accumulate(tag.begin(), tag.end(), 0) - tag.U8(4);
    return (tag.U16(2) == 2 || tag.U16(2) == 3) && sum % 256 == tag.U8(4) &&
           descriptor.Has(16, tag.U16(10)) &&
           ComputeCrc16Ccitt(descriptor.Sub(16, tag.U16(10))) == tag.U16(8);
}

} // namespace tessaro
