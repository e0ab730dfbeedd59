#include "base/codecs/block_codecs.h"

#include <algorithm>
#include <memory>

#include <zstd.h>

namespace tessaro {
namespace {

// What the Lempel-Ziv codecs are made of. A step that would leave the input or the output does what fits and
// answers false.
class cLzStream {
public:
    cLzStream(cByteView input, std::span<uint8_t> output) : input_(input), output_(output) {}

    bool HasInput() const { return read_ < input_.Size(); }
    bool IsFull() const { return written_ == output_.size(); }
    bool IsInputUsedExactly() const { return read_ == input_.Size(); }
    sDecoded End(bool isWhole) const { return {written_, isWhole}; }

    // Zeros come behind the input, and every later copy fails.
    size_t Byte() { return input_.U8(read_++); }
    size_t Word()
    {
        const size_t low = Byte();
        return low | Byte() << 8;
    }

    bool CopyLiterals(size_t length)
    {
        if (length <= kShort && input_.Has(read_, kShort) && Room() >= kShort) {
            std::memcpy(&output_[written_], input_.Data() + read_, kShort);
            read_ += length;
            written_ += length;
            return true;
        }
        const cByteView literals = input_.Sub(read_, std::min(length, Room()));
        std::ranges::copy(literals, output_.data() + written_);
        read_ += literals.Size();
        written_ += literals.Size();
        return literals.Size() == length && read_ <= input_.Size();
    }

    bool CopyMatch(size_t distance, size_t length)
    {
        if (distance == 0 || distance > written_ || read_ > input_.Size())
            return false;
        const uint8_t *const source = output_.data() + written_ - distance;
        if (length <= kShort && distance >= kShort && Room() >= kShort) {
            std::memcpy(&output_[written_], source, kShort);
            written_ += length;
            return true;
        }
        // A match may run into itself: then twice as much can be copied with each step.
        const size_t count = std::min(length, Room());
        for (size_t done = 0; done < count;) {
            const size_t piece = std::min(count - done, distance + done);
            std::memcpy(&output_[written_ + done], source, piece);
            done += piece;
        }
        written_ += count;
        return count == length;
    }

    void WriteZeros(size_t length)
    {
        const size_t count = std::min(length, Room());
        std::fill_n(output_.data() + written_, count, uint8_t{0});
        written_ += count;
    }

private:
    // Most copies are this short, and one of a fixed size is a single instruction.
    static constexpr size_t kShort = 16;

    size_t Room() const { return output_.size() - written_; }

    cByteView input_;
    std::span<uint8_t> output_;
    size_t read_ = 0;
    size_t written_ = 0;
};

// A nibble of 15 is continued by bytes, up to the first that is not 255.
size_t ReadLz4Length(cLzStream &stream, size_t nibble)
{
    size_t length = nibble;
    for (size_t more = nibble == 15 ? 255 : 0; more == 255; length += more)
        more = stream.Byte();
    return length;
}

// Bits that are all clear are continued by bytes: 255 for each zero, then one that is not.
size_t ReadLzoLength(cLzStream &stream, size_t code, size_t mask)
{
    if (code & mask)
        return code & mask;
    size_t length = mask;
    for (; stream.HasInput(); length += 255) {
        if (const size_t last = stream.Byte())
            return length + last;
    }
    return length;
}

struct sLzoMatch {
    size_t distance; // 0 ends the stream
    size_t length;
    size_t literals; // 0 to 3 follow it
};

//   LLLDDDSS DDDDDDDD        up to 2 KiB back
//   001LLLLL u16 D..DSS      up to 16 KiB
//   0001DLLL u16 D..DSS      16 to 48 KiB
//   0000DDSS DDDDDDDD        2 bytes after 1 to 3 literals; after more of them, 3 bytes from 2 KiB further
//   back
sLzoMatch ReadLzoMatch(cLzStream &stream, size_t code, size_t literalsBefore)
{
    if (code >= 64)
        return {(stream.Byte() << 3) + (code >> 2 & 7) + 1, (code >> 5) + 1, code & 3};
    if (code < 16) {
        const size_t distance = (stream.Byte() << 2) + (code >> 2) + 1;
        return literalsBefore < 4 ? sLzoMatch{distance, 2, code & 3}
                                  : sLzoMatch{distance + 2048, 3, code & 3};
    }
    const size_t length = ReadLzoLength(stream, code, code >= 32 ? 31 : 7) + 2;
    const size_t word = stream.Word();
    if (code >= 32)
        return {(word >> 2) + 1, length, word & 3};
    const size_t far = ((code & 8) << 11) + (word >> 2);
    return {far == 0 ? 0 : far + 16384, length, word & 3};
}

} // namespace

// Sequences of: a token with two lengths, literals, and the u16 distance of a match. The last has no match.
sDecoded DecodeLz4(cByteView input, std::span<uint8_t> output)
{
    cLzStream stream(input, output);
    while (stream.HasInput()) {
        const size_t token = stream.Byte();
        if (!stream.CopyLiterals(ReadLz4Length(stream, token >> 4)))
            break;
        if (!stream.HasInput())
            return stream.End(true);
        const size_t distance = stream.Word();
        if (!stream.CopyMatch(distance, ReadLz4Length(stream, token & 15) + 4))
            break;
    }
    return stream.End(false);
}

sDecoded DecodeLzo1x(cByteView input, std::span<uint8_t> output)
{
    cLzStream stream(input, output);
    size_t literals = input.U8(0) > 17 ? stream.Byte() - 17 : 0;
    while (stream.CopyLiterals(literals) && stream.HasInput()) {
        const size_t code = stream.Byte();
        if (code < 16 && literals == 0) {
            literals = ReadLzoLength(stream, code, 15) + 3;
            continue;
        }
        const sLzoMatch match = ReadLzoMatch(stream, code, literals);
        if (match.distance == 0)
            return stream.End(stream.IsInputUsedExactly());
        if (!stream.CopyMatch(match.distance, match.length))
            break;
        literals = match.literals;
    }
    return stream.End(false);
}

sDecoded DecodeZstdFrame(cByteView input, std::span<uint8_t> output)
{
    // Making a context takes longer than decoding a small block.
    thread_local const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(),
                                                                                    ZSTD_freeDCtx);
    const size_t frameSize = ZSTD_findFrameCompressedSize(input.Data(), input.Size());
    if (!context || ZSTD_isError(frameSize) || !input.StartsWith("\x28\xB5\x2F\xFD"))
        return {};
    const size_t size =
        ZSTD_decompressDCtx(context.get(), output.data(), output.size(), input.Data(), frameSize);
    return ZSTD_isError(size) ? sDecoded() : sDecoded{size, true};
}

// A byte tells by its bits, from the lowest up, which of the next eight items are matches: LLLLLLDD DDDDDDDD.
sDecoded LzjbDecompress(cByteView input, std::span<uint8_t> output)
{
    cLzStream stream(input, output);
    size_t matches = 0;
    for (size_t item = 0; !stream.IsFull(); ++item) {
        matches = item % 8 == 0 ? stream.Byte() : matches >> 1;
        if (matches & 1) {
            const size_t high = stream.Byte();
            if (!stream.CopyMatch((high & 3) << 8 | stream.Byte(), (high >> 2) + 3))
                break;
        } else if (!stream.CopyLiterals(1)) {
            break;
        }
    }
    return stream.End(stream.IsFull());
}

// A byte below 64 announces literals, any other stands for zeros.
sDecoded ZleDecompress(cByteView input, std::span<uint8_t> output)
{
    cLzStream stream(input, output);
    while (stream.HasInput() && !stream.IsFull()) {
        const size_t code = stream.Byte();
        if (code < 64)
            stream.CopyLiterals(code + 1);
        else
            stream.WriteZeros(code - 63);
    }
    return stream.End(stream.IsFull());
}

} // namespace tessaro
