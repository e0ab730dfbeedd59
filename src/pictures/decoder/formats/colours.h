// From the numbers in files to pixels.

#pragma once

#include "base/byte_view.h"
#include "pictures/common/page.h"

#include <algorithm>

namespace tessaro {

constexpr uint32_t kBlackPixel = 0xFF000000;

constexpr uint32_t PixelOf(uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha = 255)
{
    return alpha << 24 | red << 16 | green << 8 | blue;
}
constexpr uint32_t GreyPixel(uint32_t grey, uint32_t alpha = 255) { return PixelOf(grey, grey, grey, alpha); }
inline uint32_t RgbAt(cByteView bytes, uint64_t at)
{
    return PixelOf(bytes.U8(at), bytes.U8(at + 1), bytes.U8(at + 2));
}
inline uint32_t BgrAt(cByteView bytes, uint64_t at)
{
    return PixelOf(bytes.U8(at + 2), bytes.U8(at + 1), bytes.U8(at));
}

// A value from 0 to `most` as one from 0 to 255.
constexpr uint32_t ToByte(int64_t value, int64_t most)
{
    return most > 0 ? uint32_t((std::clamp<int64_t>(value, 0, most) * 255 + most / 2) / most) : 0;
}

inline uint32_t PixelOfYcc(uint32_t luma, uint32_t blueness, uint32_t redness, uint32_t alpha = 255)
{
    const auto channel = [luma](double offset) {
        return uint32_t(std::clamp(luma + offset + 0.5, 0.0, 255.0));
    };
    const double cb = blueness - 128.0;
    const double cr = redness - 128.0;
    return PixelOf(channel(1.402 * cr), channel(-0.344136 * cb - 0.714136 * cr), channel(1.772 * cb), alpha);
}

// 255 is all of an ink.
constexpr uint32_t PixelOfCmyk(uint32_t cyan, uint32_t magenta, uint32_t yellow, uint32_t black)
{
    const auto channel = [black](uint32_t ink) { return (255 - ink) * (255 - black) / 255; };
    return PixelOf(channel(cyan), channel(magenta), channel(yellow));
}

// Number x of a row of numbers of 1, 2, 4 or 8 bits, the first in the highest bits of its byte.
inline uint32_t PackedAt(cByteView row, size_t x, unsigned bits)
{
    return uint32_t(row.U8(x * bits / 8)) >> (8 - bits - x * bits % 8) & ((1u << bits) - 1);
}

inline uint32_t LookUp(std::span<const uint32_t> palette, size_t index)
{
    return index < palette.size() ? palette[index] : kBlackPixel;
}

// Numbers that are too large for a side give one that is not valid.
inline sPageSize PageSizeOf(uint64_t width, uint64_t height)
{
    const auto side = [](uint64_t length) { return length <= kMostPictureSide ? int(length) : 0; };
    return {side(width), side(height)};
}

} // namespace tessaro
