// One colour over another, as far as `alpha` (0 to 255) covers it. The alpha byte of the result means
// nothing.

#pragma once

#include <cstdint>

namespace tessaro::platform {

constexpr uint32_t Blended(uint32_t under, uint32_t over, uint32_t alpha)
{
    // Two channels at a time, each in 16 bits; (x + x / 256 + 128) / 256 is x / 255, rounded.
    const auto mix = [alpha](uint32_t a, uint32_t b) {
        const uint32_t sum = (a & 0xFF00FF) * (255 - alpha) + (b & 0xFF00FF) * alpha + 0x800080;
        return ((sum + ((sum >> 8) & 0xFF00FF)) >> 8) & 0xFF00FF;
    };
    return mix(under, over) | (mix(under >> 8, over >> 8) << 8);
}

// From red in the lowest byte, as colours are given, to blue in the lowest byte, as pixels are kept; and
// back.
constexpr uint32_t WithRedAndBlueSwapped(uint32_t colour)
{
    return ((colour & 0xFF) << 16) | (colour & 0xFF00) | ((colour >> 16) & 0xFF);
}

} // namespace tessaro::platform
