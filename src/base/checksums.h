// The CRC sums of the formats that we read.

#pragma once

#include "base/byte_view.h"

#include <cstdint>

namespace tessaro {

// For formats whose every block is under a checksum. Who forges one computes it; the fuzzers, which only
// change bytes, get no further without this.
#ifdef FUZZING_BUILD_MODE_UNSAFE_FOR_PRODUCTION
constexpr bool kAcceptsAnyChecksum = true;
#else
constexpr bool kAcceptsAnyChecksum = false;
#endif

// The sum of zip, PNG and Ethernet; 0 for no data.
uint32_t ComputeCrc32(cByteView data);

// The Castagnoli sum of iSCSI and VHDX.
uint32_t ComputeCrc32C(cByteView data);

// The sum of UDF: polynomial 0x1021, the highest bit first, from 0 and not inverted.
uint16_t ComputeCrc16Ccitt(cByteView data);

} // namespace tessaro
