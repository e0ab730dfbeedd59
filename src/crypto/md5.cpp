/*
 * Folds 64-byte blocks into the four words of the MD5 state with one loop for all four rounds,
 * which differ only in the mixing function, the word order and the rotations that i / 16 selects.
 */
#include "crypto/md5.h"

#include "crypto/words.h"

namespace tessaro {
namespace {

// 2^32 |sin(i + 1)|
constexpr uint32_t kSines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391};

// Step i of a round takes the message's word (first + stride * i) mod 16.
constexpr struct {
    size_t first, stride;
    int rotations[4];
} kRounds[4] = {
    {0, 1, {7, 12, 17, 22}}, {1, 5, {5, 9, 14, 20}}, {5, 3, {4, 11, 16, 23}}, {0, 7, {6, 10, 15, 21}}};

} // namespace

void sMd5::Compress(cMd5::cState &state, const uint8_t *data, size_t blocks)
{
    for (; blocks > 0; --blocks, data += cMd5::kBlock) {
        auto [a, b, c, d] = state;
#pragma GCC unroll 64
        for (size_t i = 0; i < 64; ++i) {
            const auto &round = kRounds[i / 16];
            const uint32_t mixed[] = {(b & c) | (~b & d), (b & d) | (c & ~d), b ^ c ^ d, c ^ (b | ~d)};
            // Here i counts all 64 steps, which gives the same words as counting within a round,
            // since 16 * stride is 0 mod 16. Step 16 reads word (1 + 80) % 16 = 1, step 17 word 6.
            const auto word = LoadWord<uint32_t>(data + 4 * ((round.first + round.stride * i) % 16));
            const uint32_t sum = a + mixed[i / 16] + kSines[i] + word;
            // The commas run left to right, so each variable takes its neighbour's old value. The
            // sum was taken before from the old four, and b is changed last, after c has its copy.
            a = d, d = c, c = b, b += std::rotl(sum, round.rotations[i % 4]);
        }
        state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
    }
}

} // namespace tessaro
