// The decoder keeps no dictionary. Each code but the first adds an entry: the string before it and the first
// byte of its own. In the output these bytes stand side by side, so an entry is known by where its string
// began:
//
//   output     A  B  A B  A B A ...       starts  0 1 2 4 ...
//   codes      A  B  258  260             entry n is the output from starts[n] up to and with starts[n + 1]
//
// The last entry may be used by the very code that completes it; then its last byte is the first that is
// copied.

#include "base/codecs/lzw.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace tessaro {
namespace {

constexpr uint32_t kWidest = 12;
constexpr uint32_t kCodes = 1 << kWidest;
constexpr uint32_t kNoCode = UINT32_MAX;

// Strings are copied in steps, which write past their end.
constexpr size_t kStep = 16;
constexpr size_t kLongest = kCodes + kStep;

void CopyString(const uint8_t *from, uint8_t *to, size_t length)
{
    for (size_t done = 0; done < length; done += kStep)
        std::memmove(to + done, from + done, kStep);
    to[length - 1] = from[length - 1];
}

// Codes of changing width out of a row of bytes.
class cCodeReader {
public:
    cCodeReader(cByteView input, eLZW format) : next_(input.begin()), end_(input.end()), format_(format) {}

    // kNoCode when the input has ended.
    uint32_t Read(uint32_t width)
    {
        const bool isHighFirst = format_ == eLZW::Tiff;
        while (bitCount_ < width) {
            if (next_ == end_)
                return kNoCode;
            const uint32_t byte = *next_++;
            bits_ = isHighFirst ? bits_ << 8 | byte : bits_ | byte << bitCount_;
            bitCount_ += 8;
        }
        bitCount_ -= width;
        const uint32_t mask = (1u << width) - 1;
        if (isHighFirst)
            return bits_ >> bitCount_ & mask;
        const uint32_t code = bits_ & mask;
        bits_ >>= width;
        return code;
    }

private:
    const uint8_t *next_;
    const uint8_t *end_;
    eLZW format_;
    uint32_t bits_ = 0;
    uint32_t bitCount_ = 0;
};

} // namespace

cLZWDecompress::cLZWDecompress(eLZW format, int firstWidth)
    : format_(format), firstWidth_(firstWidth >= 1 && firstWidth <= 9 ? static_cast<uint32_t>(firstWidth) : 9)
{
}

bool cLZWDecompress::Decompress(cByteView input, std::vector<uint8_t> &output, size_t limit)
{
    const uint32_t clearCode = 1u << (firstWidth_ - 1);
    const uint32_t endCode = clearCode + 1;
    const uint32_t firstEntry = clearCode + 2;
    const uint32_t early = format_ == eLZW::Tiff ? 1 : 0;

    cCodeReader codes(input, format_);
    uint32_t width = firstWidth_;
    // The strings since the last clear code, as long as there are codes for them.
    std::array<size_t, kCodes + 1> starts;
    uint32_t strings = 0;
    size_t size = 0;
    output.clear();

    bool isWhole = !input.IsEmpty();
    while (isWhole) {
        const uint32_t code = codes.Read(width);
        if (code == endCode || code == kNoCode)
            break;
        if (code == clearCode) {
            width = firstWidth_;
            strings = 0;
            continue;
        }
        if (output.size() - size < kLongest)
            Grow(output, limit + std::min(kLongest, SIZE_MAX - limit));
        const bool hasCodesLeft = firstEntry + strings <= kCodes;
        if (hasCodesLeft)
            starts[strings] = size;

        if (code < clearCode) {
            output[size++] = static_cast<uint8_t>(code);
        } else if (const uint32_t entry = code - firstEntry; entry < strings) {
            const size_t length = starts[entry + 1] + 1 - starts[entry];
            CopyString(output.data() + starts[entry], output.data() + size, length);
            size += length;
        } else {
            isWhole = false;
        }
        isWhole = isWhole && size <= limit;
        if (hasCodesLeft && ++strings > 1 && std::has_single_bit(firstEntry + strings - 1 + early))
            width = std::min(width + 1, kWidest);
    }
    output.resize(std::min(size, limit));
    return isWhole;
}

} // namespace tessaro
