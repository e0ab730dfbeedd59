/*
 * Folds 64-byte blocks into the five words of the SHA-1 state, and builds the HMAC from two runs
 * of the finished hash.
 */
#include "crypto/sha1.h"

#include "crypto/words.h"

namespace tessaro {

void sSha1::Compress(cSha1::cState &state, const uint8_t *data, size_t blocks)
{
    constexpr uint32_t kRound[] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    for (; blocks > 0; --blocks, data += cSha1::kBlock) {
        // HmacSha1 sends key bytes through here, so the schedule is overwritten at the end of each
        // block.
        sSecret<std::array<uint32_t, 80>> w;
        auto [a, b, c, d, e] = state;
#pragma GCC unroll 80
        for (size_t i = 0; i < 80; ++i) {
            w[i] =
                i < 16 ? Load32Be(data + 4 * i) : std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
            const uint32_t mixed[] = {(b & c) | (~b & d), b ^ c ^ d, (b & c) | (b & d) | (c & d), b ^ c ^ d};
            const uint32_t sum = std::rotl(a, 5) + mixed[i / 20] + e + kRound[i / 20] + w[i];
            e = d, d = c, c = std::rotl(b, 30), b = a, a = sum;
        }
        state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d, state[4] + e};
    }
}

cSha1::cDigest HmacSha1(cByteView message, cByteView key)
{
    sSecret<std::array<uint8_t, cSha1::kBlock>> block;
    // A key of 65 bytes or more is replaced by its 20-byte digest. Up to 64 it is used directly,
    // and the zeros already in the block fill the rest.
    if (key.Size() > block.size()) {
        cSha1 hash;
        hash.Update(key);
        std::ranges::copy(hash.Final(), block.begin());
    } else {
        std::ranges::copy(key, block.begin());
    }

    const auto keyedHash = [&block](uint8_t pad, cByteView text) {
        auto padded = block;
        for (uint8_t &byte : padded)
            byte ^= pad;
        cSha1 hash;
        hash.Update({padded.data(), padded.size()});
        hash.Update(text);
        return hash.Final();
    };
    // The inner digest, over the message, is the text of the outer hash.
    return keyedHash(0x5C, keyedHash(0x36, message));
}

} // namespace tessaro
