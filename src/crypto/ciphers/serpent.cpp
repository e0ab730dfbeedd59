// Bit i of the four words of a block is one input of an S-box, so 32 S-boxes are computed at once by ANDs and
// XORs of whole words. The compiler derives these from the boxes' tables (their algebraic normal form).

#include "crypto/ciphers/serpent.h"

#include <algorithm>

namespace tessaro {
namespace {

using cWords = std::array<uint32_t, 4>;
using cBox = std::array<uint8_t, 16>;

constexpr cBox kBoxes[8] = {{3, 8, 15, 1, 10, 6, 5, 11, 14, 13, 4, 2, 7, 0, 9, 12},
                            {15, 12, 2, 7, 9, 0, 5, 10, 1, 11, 14, 8, 6, 13, 3, 4},
                            {8, 6, 7, 9, 3, 12, 10, 15, 13, 1, 14, 4, 0, 11, 5, 2},
                            {0, 15, 11, 8, 12, 9, 6, 3, 13, 1, 2, 4, 10, 7, 5, 14},
                            {1, 15, 8, 3, 12, 0, 11, 6, 2, 5, 4, 10, 9, 14, 7, 13},
                            {15, 5, 2, 11, 4, 10, 9, 12, 0, 3, 14, 8, 13, 6, 7, 1},
                            {7, 2, 12, 5, 8, 4, 6, 11, 14, 9, 1, 15, 13, 3, 10, 0},
                            {1, 13, 15, 0, 14, 8, 2, 11, 7, 4, 12, 10, 9, 3, 5, 6}};

// Bit j of entry m is set when output j contains the product of the inputs that the bits of m name.
constexpr cBox NormalFormOf(const cBox &box, eDirection direction)
{
    cBox terms = box;
    if (direction == eDirection::Decrypt) {
        for (uint8_t i = 0; i < 16; ++i)
            terms[box[i]] = i;
    }
    for (size_t input = 1; input < 16; input *= 2) {
        for (size_t m = 0; m < 16; ++m) {
            if ((m & input) != 0)
                terms[m] ^= terms[m ^ input];
        }
    }
    return terms;
}

template <size_t box, eDirection direction> [[gnu::always_inline]] inline void SubstituteBy(cWords &x)
{
    static constexpr cBox kTerms = NormalFormOf(kBoxes[box], direction);
    uint32_t products[16] = {UINT32_MAX};
    cWords result = {};
#pragma GCC unroll 16
    for (unsigned m = 0; m < 16; ++m) {
        if (m > 0)
            products[m] = products[m & (m - 1)] & x[static_cast<size_t>(std::countr_zero(m))];
#pragma GCC unroll 4
        for (size_t j = 0; j < 4; ++j)
            result[j] ^= (kTerms[m] >> j & 1) != 0 ? products[m] : 0;
    }
    x = result;
}

// Inlined into an unrolled loop, the search for the round's box leaves nothing but that box.
template <eDirection direction, size_t box = 0>
[[gnu::always_inline]] inline void Substitute(size_t round, cWords &x)
{
    if (round % 8 == box)
        SubstituteBy<box, direction>(x);
    else if constexpr (box < 7)
        Substitute<direction, box + 1>(round, x);
}

void AddKey(cWords &x, const cWords &key)
{
    x = {x[0] ^ key[0], x[1] ^ key[1], x[2] ^ key[2], x[3] ^ key[3]};
}

inline void Mix(cWords &x)
{
    x[0] = std::rotl(x[0], 13);
    x[2] = std::rotl(x[2], 3);
    x[1] = std::rotl(x[1] ^ x[0] ^ x[2], 1);
    x[3] = std::rotl(x[3] ^ x[2] ^ x[0] << 3, 7);
    x[0] = std::rotl(x[0] ^ x[1] ^ x[3], 5);
    x[2] = std::rotl(x[2] ^ x[3] ^ x[1] << 7, 22);
}

inline void Unmix(cWords &x)
{
    x[2] = std::rotr(x[2], 22) ^ x[3] ^ x[1] << 7;
    x[0] = std::rotr(x[0], 5) ^ x[1] ^ x[3];
    x[3] = std::rotr(x[3], 7) ^ x[2] ^ x[0] << 3;
    x[1] = std::rotr(x[1], 1) ^ x[0] ^ x[2];
    x[2] = std::rotr(x[2], 3);
    x[0] = std::rotr(x[0], 13);
}

} // namespace

void cSerpentCipher::ExpandKey(cByteView key)
{
    sSecret<std::array<uint32_t, 8 + 132>> w; // the key, filled up with a one and zeros; then the prekeys
    std::memcpy(w.data(), key.Data(), key.Size());
    w[key.Size() / 4] = 1;
    for (uint32_t i = 0; i < 132; ++i)
        w[i + 8] = std::rotl(w[i] ^ w[i + 3] ^ w[i + 5] ^ w[i + 7] ^ 0x9E3779B9 ^ i, 11);

    for (size_t round = 0; round <= 32; ++round) {
        std::copy_n(&w[8 + 4 * round], 4, schedule_[round].begin());
        Substitute<eDirection::Encrypt>(35 - round, schedule_[round]);
    }
}

void cSerpentCipher::Encrypt(const uint8_t *in, uint8_t *out) const
{
    cWords x;
    std::memcpy(x.data(), in, sizeof(x));
#pragma GCC unroll 32
    for (size_t round = 0; round < 32; ++round) {
        AddKey(x, schedule_[round]);
        Substitute<eDirection::Encrypt>(round, x);
        if (round < 31)
            Mix(x);
    }
    AddKey(x, schedule_[32]);
    std::memcpy(out, x.data(), sizeof(x));
}

void cSerpentCipher::Decrypt(const uint8_t *in, uint8_t *out) const
{
    cWords x;
    std::memcpy(x.data(), in, sizeof(x));
    AddKey(x, schedule_[32]);
#pragma GCC unroll 32
    for (size_t done = 0; done < 32; ++done) {
        const size_t round = 31 - done;
        if (round < 31)
            Unmix(x);
        Substitute<eDirection::Decrypt>(round, x);
        AddKey(x, schedule_[round]);
    }
    std::memcpy(out, x.data(), sizeof(x));
}

} // namespace tessaro
