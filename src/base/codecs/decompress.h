// Compressed data in memory, made whole again. Damage costs what comes after it: the bytes decoded before it
// are always delivered.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <span>
#include <vector>

namespace tessaro {

// What a decoder made of a stream.
struct sDecoded {
    size_t size = 0;      // the bytes that came; what lies behind them in the output is undefined
    bool isWhole = false; // the stream ended as it should, and all of it fitted

    friend bool operator==(const sDecoded &, const sDecoded &) = default;
};

// For callers that cannot know how much will come out, like the decoder of a picture.
class cDecompress {
public:
    static constexpr size_t kMostOutput = size_t{1} << 30;

    virtual ~cDecompress() = default;

    // Replaces the output. A few bytes can stand for a thousand times as many, so the caller names the most
    // that it has use for; when there would be more, the answer is false and the output holds the beginning.
    virtual bool Decompress(cByteView input, std::vector<uint8_t> &output, size_t limit = kMostOutput) = 0;

protected:
    // Makes room for more output, up to the limit.
    static void Grow(std::vector<uint8_t> &output, size_t limit);
};

// zlib data. A damaged or cut stream answers true with what came before the damage.
class cZDecompress : public cDecompress {
public:
    bool Decompress(cByteView input, std::vector<uint8_t> &output, size_t limit = kMostOutput) override;
};

// Deflated data as it stands in zlib's wrapping, or bare, as in ZIP archives.
enum class eDeflate { Zlib, Raw };

// Inflates a stream into a buffer of known size. Answers how many bytes came, up to the end of the stream or
// of the buffer, or to the first damage.
size_t InflateAll(cByteView input, std::span<uint8_t> output, eDeflate format = eDeflate::Zlib);
// The same for a zlib stream, which is whole when its checksum is right. Anything may follow it.
sDecoded DecodeZlib(cByteView input, std::span<uint8_t> output);
// For who takes no bytes rather than wrong ones: 0 unless all of the zlib stream fits and its checksum is
// right.
size_t InflateVerified(cByteView input, std::span<uint8_t> output);

} // namespace tessaro
