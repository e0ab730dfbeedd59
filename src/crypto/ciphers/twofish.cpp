// The names q, h, g, S, MDS and RS are those of the cipher's description.

#include "crypto/ciphers/twofish.h"

#include "crypto/words.h"

namespace tessaro {
namespace {

using cPermutation = std::array<uint8_t, 256>;

// Each of the four tables is sixteen hexadecimal digits, the first one highest.
constexpr cPermutation MakeQ(std::array<uint64_t, 4> tables)
{
    cPermutation q = {};
    for (uint64_t x = 0; x < 256; ++x) {
        // The two halves of the byte pass through two rounds, the first with tables 0 and 1, the
        // second with 2 and 3.
        uint64_t a = x >> 4, b = x & 15;
        for (const size_t t : {0u, 2u}) {
            const uint64_t sum = a ^ b;
            // b >> 1 ^ b << 3 is b rotated right by one within four bits, once the mask has cut
            // off the excess.
            const uint64_t mixed = (a ^ b >> 1 ^ b << 3 ^ a << 3) & 15;
            a = tables[t] >> (60 - 4 * sum) & 15;
            b = tables[t + 1] >> (60 - 4 * mixed) & 15;
        }
        // The halves change places. For x = 0 in the first permutation, a and b become 8 and 14,
        // then 9 and 10, which gives 0xA9.
        q[x] = static_cast<uint8_t>(b << 4 | a);
    }
    return q;
}

constexpr cPermutation kQ[2] = {
    MakeQ({0x817D6F320B59ECA4, 0xECB81235F4A6709D, 0xBA5E6D90C8F32471, 0xD7F4126E9B3085CA}),
    MakeQ({0x28BDF76E31940AC5, 0x1E2B4C376DA5F908, 0x4C75169A0ED82B3F, 0xB951C3DE647F208A})};

// Which q each byte passes in h before the key's word 0 to 3 is added, and which at the end.
constexpr uint8_t kQBefore[4][4] = {{0, 0, 1, 1}, {0, 1, 0, 1}, {1, 1, 0, 0}, {1, 0, 0, 1}};
constexpr uint8_t kLastQ[4] = {1, 0, 1, 0};

// The two matrices belong to different fields: this one is multiplied modulo 0x169, kRs modulo
// 0x14D.
constexpr uint8_t kMds[4][4] = {
    {0x01, 0xEF, 0x5B, 0x5B}, {0x5B, 0xEF, 0xEF, 0x01}, {0xEF, 0x5B, 0x01, 0xEF}, {0xEF, 0x01, 0xEF, 0x5B}};
constexpr uint8_t kRs[4][8] = {{0x01, 0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E},
                               {0xA4, 0x56, 0x82, 0xF3, 0x1E, 0xC6, 0x68, 0xE5},
                               {0x02, 0xA1, 0xFC, 0xC1, 0x47, 0xAE, 0x3D, 0x19},
                               {0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E, 0x03}};

// A byte times its whole matrix column, with row 0 in the lowest byte. The matrix product is then
// the XOR of four lookups.
constexpr auto kMdsColumns = [] {
    std::array<std::array<uint32_t, 256>, 4> columns = {};
    for (size_t column = 0; column < 4; ++column)
        for (unsigned byte = 0; byte < 256; ++byte)
            for (size_t row = 0; row < 4; ++row)
                columns[column][byte] |= uint32_t{MultiplyInField(byte, kMds[row][column], 0x169)} << 8 * row;
    return columns;
}();

// What the byte at one place of its argument adds to h.
uint32_t ShareOfH(unsigned place, uint8_t byte, std::span<const uint32_t> key)
{
    // From the last key word down to word 0. A shorter key just skips the first steps: with two
    // words, i is 1 and then 0.
    for (size_t i = key.size(); i-- > 0;)
        byte = kQ[kQBefore[i][place]][byte] ^ ByteOf(key[i], place);
    return kMdsColumns[place][kQ[kLastQ[place]][byte]];
}

// Of a word with four equal bytes.
uint32_t H(uint8_t byte, std::span<const uint32_t> key)
{
    return ShareOfH(0, byte, key) ^ ShareOfH(1, byte, key) ^ ShareOfH(2, byte, key) ^ ShareOfH(3, byte, key);
}

// Condenses eight key bytes into one word of S, with row 0 in the lowest byte.
uint32_t TimesRs(cByteView bytes)
{
    uint32_t word = 0;
    for (size_t row = 0; row < 4; ++row)
        for (size_t column = 0; column < 8; ++column)
            word ^= uint32_t{MultiplyInField(bytes.U8(column), kRs[row][column], 0x14D)} << 8 * row;
    return word;
}

std::array<uint32_t, 4> LoadWhitened(const uint8_t *in, const uint32_t *subkeys)
{
    std::array<uint32_t, 4> words;
    for (size_t i = 0; i < 4; ++i)
        words[i] = LoadWord<uint32_t>(in + 4 * i) ^ subkeys[i];
    return words;
}

void StoreWhitened(uint8_t *out, std::array<uint32_t, 4> words, const uint32_t *subkeys)
{
    for (size_t i = 0; i < 4; ++i)
        StoreWord(out + 4 * i, words[i] ^ subkeys[i]);
}

} // namespace

void cTwoFishCipher::ExpandKey(cByteView key)
{
    // 2, 3 or 4 pairs of words, for keys of 16, 24 or 32 bytes.
    const size_t k = key.Size() / 8;
    sSecret<std::array<uint32_t, 4>> even, odd, s;
    for (size_t i = 0; i < k; ++i) {
        even[i] = key.U32(8 * i);
        odd[i] = key.U32(8 * i + 4);
        // S is kept in reverse: with a 16-byte key, bytes 0 to 7 give s[1] and bytes 8 to 15 give
        // s[0].
        s[k - 1 - i] = TimesRs(key.Sub(8 * i, 8));
    }
    // Subkeys 0 to 3 whiten the input of encryption, 4 to 7 its output, and 8 to 39 serve 16
    // rounds in pairs. The sums wrap modulo 2^32.
    for (uint8_t i = 0; i < 40; i += 2) {
        const uint32_t a = H(i, {even.data(), k});
        const uint32_t b = std::rotl(H(i + 1, {odd.data(), k}), 8);
        schedule_.subkeys[i] = a + b;
        schedule_.subkeys[i + 1] = std::rotl(a + 2 * b, 9);
    }
    // S is fixed for a key, so h is worked out here for all bytes at each place, matrix included.
    // G then needs four lookups and no S.
    for (unsigned place = 0; place < 4; ++place)
        for (unsigned byte = 0; byte < 256; ++byte)
            schedule_.boxes[place][byte] = ShareOfH(place, static_cast<uint8_t>(byte), {s.data(), k});
}

inline uint32_t cTwoFishCipher::G(uint32_t word) const
{
    const auto &boxes = schedule_.boxes;
    return boxes[0][ByteOf(word, 0)] ^ boxes[1][ByteOf(word, 1)] ^ boxes[2][ByteOf(word, 2)] ^
           boxes[3][ByteOf(word, 3)];
}

void cTwoFishCipher::Encrypt(const uint8_t *in, uint8_t *out) const
{
    const uint32_t *keys = schedule_.subkeys;
    auto [a, b, c, d] = LoadWhitened(in, keys);
    for (size_t at = 8; at < 40; at += 2) {
        const uint32_t t0 = G(a), t1 = G(std::rotl(b, 8));
        // c is rotated after the XOR but d before it; Decrypt has to mirror exactly this.
        c = std::rotr(c ^ (t0 + t1 + keys[at]), 1);
        d = std::rotl(d, 1) ^ (t0 + 2 * t1 + keys[at + 1]);
        std::swap(a, c);
        std::swap(b, d);
    }
    // Storing c and d first undoes the swap of the last round.
    StoreWhitened(out, {c, d, a, b}, keys + 4);
}

void cTwoFishCipher::Decrypt(const uint8_t *in, uint8_t *out) const
{
    const uint32_t *keys = schedule_.subkeys;
    auto [a, b, c, d] = LoadWhitened(in, keys + 4);
    // The round subkeys from the last pair to the first. The loop stops when `at` reaches 6, so
    // the unsigned index never wraps.
    for (size_t at = 38; at >= 8; at -= 2) {
        const uint32_t t0 = G(a), t1 = G(std::rotl(b, 8));
        // Encryption rotated c right after the XOR, so here it is rotated left first; for d it is
        // the other way round. a and b are what the round's G saw in encryption, so t0 and t1 come
        // out the same.
        c = std::rotl(c, 1) ^ (t0 + t1 + keys[at]);
        d = std::rotr(d ^ (t0 + 2 * t1 + keys[at + 1]), 1);
        std::swap(a, c);
        std::swap(b, d);
    }
    StoreWhitened(out, {c, d, a, b}, keys);
}

} // namespace tessaro
