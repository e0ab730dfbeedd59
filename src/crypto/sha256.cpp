/*
 * Folds 64-byte blocks into the SHA-256 state along one of two paths that must give the same
 * result. Compress looks once for the processor's SHA instructions and takes CompressFast where
 * they exist, CompressPlain otherwise. Both read the message as big-endian words, use the
 * constants in kRound and add each block's outcome to the state before it, so the state can pass
 * between them at any block boundary.
 */
#include "crypto/sha256.h"

#include <bit>

#ifdef __x86_64__
#include <cpuid.h>
#include <immintrin.h>
#endif

namespace tessaro {
namespace {

constexpr size_t kBlock = cSha256::kBlock;

alignas(16) constexpr uint32_t kRound[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2};

using cState = cSha256::cState;

#ifdef __x86_64__
// The processor's own instructions. They keep the state as the words ABEF and CDGH and do two rounds at a
// time.
__attribute__((target("sha,sse4.1"))) void CompressFast(cState &state, const uint8_t *data, size_t blocks)
{
    // Reverses the bytes within each 32-bit lane: the message bytes 00 01 02 03 become the word
    // 0x00010203.
    const __m128i bigEndian = _mm_set_epi64x(0x0C0D0E0F08090A0B, 0x0405060700010203);
    const auto load = [](const void *at) { return _mm_loadu_si128(static_cast<const __m128i *>(at)); };

    // These names list the lanes from the highest down, while memory puts a in the lowest. 0xB1
    // swaps neighbours and 0x1B reverses all four, after which the halves can be joined into the
    // two registers.
    const __m128i cdab = _mm_shuffle_epi32(load(&state[0]), 0xB1);
    const __m128i efgh = _mm_shuffle_epi32(load(&state[4]), 0x1B);
    __m128i abef = _mm_alignr_epi8(cdab, efgh, 8);
    __m128i cdgh = _mm_blend_epi16(efgh, cdab, 0xF0);

    for (; blocks > 0; --blocks, data += kBlock) {
        const __m128i abefBefore = abef;
        const __m128i cdghBefore = cdgh;
        __m128i w[4]; // the last sixteen words of the message schedule
        for (unsigned i = 0; i < 16; ++i) {
            __m128i &words = w[i % 4];
            if (i < 4) {
                words = _mm_shuffle_epi8(load(data + 16 * i), bigEndian);
            } else {
                const __m128i &last = w[(i + 3) % 4];
                // Until now `words` holds the four from sixteen back. For words 16 to 19, the
                // shifted pair supplies words 9 to 12, the ones seven back, and the last step adds
                // the part that depends on the words two back.
                words = _mm_sha256msg1_epu32(words, w[(i + 1) % 4]);
                words = _mm_add_epi32(words, _mm_alignr_epi8(last, w[(i + 2) % 4], 4));
                words = _mm_sha256msg2_epu32(words, last);
            }
            const __m128i keyed = _mm_add_epi32(words, load(&kRound[4 * i]));
            // Two rounds turn the old ABEF into the new CDGH, so only one register is computed and
            // the two swap roles. The second call swaps them back; 0x0E brings it the upper two of
            // the four keyed words.
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, keyed);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(keyed, 0x0E));
        }
        abef = _mm_add_epi32(abef, abefBefore);
        cdgh = _mm_add_epi32(cdgh, cdghBefore);
    }

    // Undoes the arrangement made at the start, so that a to h are stored in memory order.
    const __m128i feba = _mm_shuffle_epi32(abef, 0x1B);
    const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xB1);
    _mm_storeu_si128(reinterpret_cast<__m128i *>(&state[0]), _mm_blend_epi16(feba, dchg, 0xF0));
    _mm_storeu_si128(reinterpret_cast<__m128i *>(&state[4]), _mm_alignr_epi8(dchg, feba, 8));
}

bool HasShaInstructions()
{
    unsigned a = 0, b = 0, c = 0, d = 0;
    // CompressFast is compiled for both extensions, and a processor lacking either would stop at
    // an illegal instruction.
    return __get_cpuid_count(7, 0, &a, &b, &c, &d) != 0 && (b & bit_SHA) != 0 &&
           __builtin_cpu_supports("sse4.1");
}
#endif

} // namespace

void sSha256::CompressPlain(cState &state, const uint8_t *data, size_t blocks)
{
    for (; blocks > 0; --blocks, data += kBlock) {
        const cByteView block(data, kBlock);
        uint32_t w[64];
        for (unsigned i = 0; i < 16; ++i)
            w[i] = block.U32Be(4 * i);
        for (unsigned i = 16; i < 64; ++i) {
            const uint32_t s0 = std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ (w[i - 15] >> 3);
            const uint32_t s1 = std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ (w[i - 2] >> 10);
            w[i] = w[i - 16] + s0 + w[i - 7] + s1;
        }

        auto [a, b, c, d, e, f, g, h] = state;
        for (unsigned i = 0; i < 64; ++i) {
            const uint32_t s1 = std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25);
            const uint32_t t1 = h + s1 + ((e & f) ^ (~e & g)) + kRound[i] + w[i];
            const uint32_t s0 = std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22);
            const uint32_t t2 = s0 + ((a & b) ^ (a & c) ^ (b & c));
            // The assignments run from h down to a, so each takes a value not yet replaced; t1 and
            // t2 were computed from the old ones.
            h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
        }
        const cState added = {a, b, c, d, e, f, g, h};
        for (size_t i = 0; i < state.size(); ++i)
            state[i] += added[i];
    }
}

void sSha256::Compress(cState &state, const uint8_t *data, size_t blocks)
{
#ifdef __x86_64__
    // Set at the first call and kept; the language makes this initialisation happen once even when
    // threads race for it.
    static const bool isFast = HasShaInstructions();
    if (isFast)
        return CompressFast(state, data, blocks);
#endif
    CompressPlain(state, data, blocks);
}

} // namespace tessaro
