// Plain LZ77 of the Xpress family, in which Windows keeps deduplicated data. An u32 of flags announces 32
// items, from its highest bit down. A clear bit stands for a byte as it is, a set one for a match:
//
//   u16     the distance, less 1, in bits 3 to 15; the length, less 3, in bits 0 to 2. When that is 7:
//   4 bits  more length; two matches share a byte, the first has its lower half. When that is 15:
//   u8      more length. When that is 255:
//   u16     the whole length, less 3. When that is 0, an u32 follows in its place.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <span>

namespace tessaro {

// True when the stream is sound and fills the output exactly. What was decoded before a fault is delivered,
// and the rest of the output stays as it was.
bool DecompressLz77Plain(cByteView stream, std::span<uint8_t> output);

} // namespace tessaro
