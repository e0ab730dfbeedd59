// MD5 (RFC 1321).

#pragma once

#include "crypto/block_hash.h"

namespace tessaro {

// Supplies what is particular to MD5: the starting words, the byte order and the compression with
// which cBlockHash is instantiated.
struct sMd5 {
    static constexpr std::array<uint32_t, 4> kStart = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    static constexpr std::endian kOrder = std::endian::little;
    static void Compress(std::array<uint32_t, 4> &state, const uint8_t *data, size_t blocks);
};
using cMd5 = cBlockHash<sMd5>;

} // namespace tessaro
