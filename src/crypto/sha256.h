// SHA-256 (FIPS 180-4).

#pragma once

#include "crypto/block_hash.h"

namespace tessaro {

struct sSha256 {
    static constexpr std::array<uint32_t, 8> kStart = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                                                       0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
    static constexpr std::endian kOrder = std::endian::big;
    static void Compress(std::array<uint32_t, 8> &state, const uint8_t *data, size_t blocks);
    // The same for processors without instructions of their own for it.
    static void CompressPlain(std::array<uint32_t, 8> &state, const uint8_t *data, size_t blocks);
};
using cSha256 = cBlockHash<sSha256>;

} // namespace tessaro
