// LZNT1, the compression of NTFS. A stream is a sequence of chunks, each of which gives 4096 bytes:
//
//   u16   the length of what follows, less 1, in bits 0 to 11; bit 15 is clear when it was not compressed;
//         0 ends the stream
//
// Compressed data comes in groups: a byte, then an item for each of its bits from the lowest up. A clear bit
// stands for a byte as it is, a set one for an u16 that repeats what came before: how far back, less 1, in
// the upper bits, and how many bytes, less 3, in the lower ones. As the chunk grows, the lower ones become
// fewer, from 12 down to 4.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <span>

namespace tessaro {

// How many bytes came before the end of the stream or the first damage. What lies behind them in the output
// is undefined.
size_t DecompressLznt1(cByteView stream, std::span<uint8_t> output);

} // namespace tessaro
