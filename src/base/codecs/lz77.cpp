/*
 * Decodes a stream of flagged items into a buffer of fixed size. The main loop takes 32 flags at a
 * time and hands each item to the literal or the match copier, which share one input and one
 * output position. Numbers are read through one helper that remembers when the input was too
 * short, and a spare half byte is carried from one match to a later one.
 */
#include "base/codecs/lz77.h"

#include <optional>
#include <utility>

namespace tessaro {
namespace {

class cLz77Decoder {
public:
    cLz77Decoder(cByteView stream, std::span<uint8_t> output) : stream_(stream), output_(output) {}

    bool Run()
    {
        // An empty stream fails on its first flags, even when the output is empty too.
        do {
            const uint32_t flags = Take(4);
            for (uint32_t bit = 0x80000000; bit != 0 && !isCut_; bit >>= 1) {
                // The flags that are left over at the end are set.
                if ((flags & bit) == 0 ? !CopyLiteral() : at_ < stream_.Size() && !CopyMatch())
                    return false;
            }
        } while (!isCut_ && at_ < stream_.Size());
        return !isCut_ && done_ == output_.size();
    }

private:
    uint32_t Take(size_t bytes)
    {
        isCut_ = isCut_ || !stream_.Has(at_, bytes);
        const size_t at = std::exchange(at_, at_ + bytes);
        return bytes == 1 ? stream_.U8(at) : bytes == 2 ? stream_.U16(at) : stream_.U32(at);
    }

    bool CopyLiteral()
    {
        // Equality suffices: Take can move at_ past the end, but it sets isCut_ then, and Run
        // takes no further item.
        if (at_ == stream_.Size() || done_ == output_.size())
            return false;
        output_[done_++] = stream_.U8(at_++);
        return true;
    }

    uint64_t TakeLongLength()
    {
        // Each step starts where the last one ended: 3 + 7 = 10, then 10 + 15 = 25. The word
        // instead holds the whole length less 3; 64 bits keep the sum from wrapping.
        if (const uint32_t nibble = TakeNibble(); nibble < 15)
            return 10 + nibble;
        if (const uint32_t byte = Take(1); byte < 255)
            return 25 + byte;
        const uint32_t word = Take(2);
        return uint64_t{word != 0 ? word : Take(4)} + 3;
    }

    uint32_t TakeNibble()
    {
        if (upperHalf_)
            return *std::exchange(upperHalf_, std::nullopt);
        const uint32_t byte = Take(1);
        upperHalf_ = byte >> 4;
        return byte & 15;
    }

    bool CopyMatch()
    {
        // A word of 10 means distance 2 and length 5: after "AB" it appends "ABABA".
        const uint32_t word = Take(2);
        const size_t distance = (word >> 3) + 1;
        const uint64_t length = (word & 7) < 7 ? (word & 7) + 3 : TakeLongLength();
        if (isCut_ || distance > done_ || length > output_.size() - done_)
            return false;
        uint8_t *const to = output_.data() + done_;
        const uint8_t *const from = to - distance;
        // Byte by byte, because a match longer than its distance reads what this loop has just
        // written.
        for (size_t i = 0; i < length; ++i)
            to[i] = from[i];
        done_ += length;
        return true;
    }

    const cByteView stream_;
    const std::span<uint8_t> output_;
    size_t at_ = 0;
    size_t done_ = 0;
    bool isCut_ = false; // the stream ended inside a number
    std::optional<uint32_t> upperHalf_;
};

} // namespace

bool DecompressLz77Plain(cByteView stream, std::span<uint8_t> output)
{
    return cLz77Decoder(stream, output).Run();
}

} // namespace tessaro
