/*
 * Builds tables of products for two fields of 256 elements and uses them to add a multiple of one
 * run of bytes to another. Get makes both fields on its first call. AddMultiple takes the table
 * row of its factor, does what it can 32 bytes at a time where the processor has AVX2, and the
 * rest byte by byte.
 */
#include "io/raid/galois_field.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace tessaro {
namespace {

#if defined(__x86_64__)
// A product is the sum of those of a byte's two halves, and one shuffle looks up 32 halves. Answers how many
// bytes it did.
__attribute__((target("avx2"))) size_t AddMultipleFast(uint8_t *sum, const uint8_t *bytes, size_t size,
                                                       const uint8_t *products)
{
    uint8_t ofHighHalves[16];
    for (int i = 0; i < 16; ++i)
        ofHighHalves[i] = products[i << 4];
    // The shuffle looks up within each 16-byte lane, so both lanes need the same table.
    const __m256i low =
        _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i *>(products)));
    const __m256i high =
        _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i *>(ofHighHalves)));
    const __m256i half = _mm256_set1_epi8(0x0F);

    size_t at = 0;
    for (; at + sizeof(__m256i) <= size; at += sizeof(__m256i)) {
        auto *to = reinterpret_cast<__m256i *>(sum + at);
        const __m256i from = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(bytes + at));
        // The shift works on 16-bit words and drags in bits of the neighbouring byte, which the
        // mask removes. Byte 0xA7 becomes low[7] ^ high[10].
        const __m256i product = _mm256_shuffle_epi8(low, from & half) ^
                                _mm256_shuffle_epi8(high, _mm256_srli_epi16(from, 4) & half);
        _mm256_storeu_si256(to, _mm256_loadu_si256(to) ^ product);
    }
    return at;
}
#endif

} // namespace

const cGaloisField &cGaloisField::Get(ePolynomial polynomial)
{
    static const cGaloisField usual(ePolynomial::X11D);
    static const cGaloisField other(ePolynomial::X14D);
    return polynomial == ePolynomial::X14D ? other : usual;
}

// With both polynomials the powers of 2 are all elements but 0.
cGaloisField::cGaloisField(ePolynomial polynomial)
{
    int power = 1;
    for (uint8_t &entry : powers_) {
        entry = static_cast<uint8_t>(power);
        // When the top bit is shifted out, the polynomial brings the value back below 256: with
        // X11D, 0x80 is followed by 0x100 ^ 0x11D = 0x1D.
        power = power << 1 ^ (power & 0x80 ? static_cast<int>(polynomial) : 0);
    }
    for (uint32_t i = 0; i < 255; ++i) {
        // The two exponents add up to 255, and 2 to the 255th is 1 again. Row and column 0 of the
        // products are not touched here and stay 0.
        inverses_[powers_[i]] = PowerOfTwo(255 - i);
        for (uint32_t j = 0; j < 255; ++j)
            products_[powers_[i]][powers_[j]] = PowerOfTwo(i + j);
    }
}

void cGaloisField::AddMultiple(uint8_t *sum, const uint8_t *bytes, size_t size, uint8_t factor) const
{
    const cTable &products = products_[factor];
    size_t at = 0;
#if defined(__x86_64__)
    // Asked at run time, as only AddMultipleFast is compiled for AVX2.
    if (__builtin_cpu_supports("avx2"))
        at = AddMultipleFast(sum, bytes, size, products.data());
#endif
    // Takes up to 31 bytes left by the fast way, or all of them without it.
    for (; at < size; ++at)
        sum[at] ^= products[bytes[at]];
}

} // namespace tessaro
