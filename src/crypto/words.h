// What ciphers and hashes do with words and bytes.

#pragma once

#include <cstdint>
#include <cstring>

namespace tessaro {

// Little-endian, at any address.
template <class Word> Word LoadWord(const uint8_t *from)
{
    Word word;
    std::memcpy(&word, from, sizeof(word));
    return word;
}
template <class Word> void StoreWord(uint8_t *to, Word word) { std::memcpy(to, &word, sizeof(word)); }

inline uint32_t Load32Be(const uint8_t *from) { return __builtin_bswap32(LoadWord<uint32_t>(from)); }
inline uint64_t Load64Be(const uint8_t *from) { return __builtin_bswap64(LoadWord<uint64_t>(from)); }
inline void Store32Be(uint8_t *to, uint32_t word) { StoreWord(to, __builtin_bswap32(word)); }
inline void Store64Be(uint8_t *to, uint64_t word) { StoreWord(to, __builtin_bswap64(word)); }

// Byte 0 is the least significant.
constexpr uint8_t ByteOf(uint64_t word, unsigned index) { return static_cast<uint8_t>(word >> 8 * index); }

// The result may take the place of either operand.
void XorBytes(uint8_t *result, const uint8_t *a, const uint8_t *b, size_t size);

// The product in the field of 256 elements that the polynomial defines.
constexpr uint8_t MultiplyInField(unsigned a, unsigned b, unsigned polynomial)
{
    unsigned product = 0;
    for (; b != 0; b >>= 1) {
        if ((b & 1) != 0)
            product ^= a;
        a = a << 1 ^ ((a & 0x80) != 0 ? polynomial : 0);
    }
    return static_cast<uint8_t>(product);
}

} // namespace tessaro
