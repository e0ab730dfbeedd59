// SHA-1 (FIPS 180-4), and the HMAC over it (RFC 2104).

#pragma once

#include "crypto/block_hash.h"

namespace tessaro {

// Gives cBlockHash the start, byte order and compression of SHA-1.
struct sSha1 {
    static constexpr std::array<uint32_t, 5> kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476,
                                                       0xC3D2E1F0};
    static constexpr std::endian kOrder = std::endian::big;
    static void Compress(std::array<uint32_t, 5> &state, const uint8_t *data, size_t blocks);
};
using cSha1 = cBlockHash<sSha1>;

// The message comes first: both arguments are byte views, so swapping them compiles and yields
// another digest.
cSha1::cDigest HmacSha1(cByteView message, cByteView key);

} // namespace tessaro
