// The codecs with which file systems compress blocks of a known size. Each stream is taken bare: the lengths
// and headers that a file system puts around it are the business of its reader.

#pragma once

#include "base/codecs/decompress.h"

namespace tessaro {

// An LZ4 block, which ends with the input.
sDecoded DecodeLz4(cByteView input, std::span<uint8_t> output);
// An LZO1X stream, whose end marker is the end of the input.
sDecoded DecodeLzo1x(cByteView input, std::span<uint8_t> output);
// The first zstd frame of the input. Nothing comes of a damaged one.
sDecoded DecodeZstdFrame(cByteView input, std::span<uint8_t> output);

// These two have no end of their own: they are whole when they fill the output.
sDecoded LzjbDecompress(cByteView input, std::span<uint8_t> output);
sDecoded ZleDecompress(cByteView input, std::span<uint8_t> output);

} // namespace tessaro
