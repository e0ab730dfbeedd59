/*
 * Folds a byte view into one of three CRC sums. One goes straight to zlib; the other two run a
 * byte at a time through tables built at compile time. Where the processor has SSE4.2, the
 * Castagnoli sum takes whole words first and the table continues from the same running state.
 */
#include "base/checksums.h"

#include <array>

#include <zlib.h>

#ifdef __x86_64__
#include <nmmintrin.h>
#endif

namespace tessaro {
namespace {

// Entry n is what byte n leaves after eight right shifts: 128 reaches 1 after seven, and the
// eighth gives 0x82F63B78.
constexpr std::array<uint32_t, 256> kCastagnoli = [] {
    std::array<uint32_t, 256> sums{};
    for (uint32_t byte = 0; byte < sums.size(); ++byte) {
        uint32_t sum = byte;
        for (int bit = 0; bit < 8; ++bit)
            sum = (sum >> 1) ^ (sum & 1 ? 0x82F63B78 : 0);
        sums[byte] = sum;
    }
    return sums;
}();

constexpr std::array<uint16_t, 256> kCcitt = [] {
    std::array<uint16_t, 256> sums{};
    for (uint32_t byte = 0; byte < sums.size(); ++byte) {
        // Bits pushed above the lower 16 stay until the cast: entry 1 ends as 0x11021 and is
        // stored as 0x1021.
        uint32_t sum = byte << 8;
        for (int bit = 0; bit < 8; ++bit)
            sum = (sum << 1) ^ (sum & 0x8000 ? 0x1021 : 0);
        sums[byte] = static_cast<uint16_t>(sum);
    }
    return sums;
}();

#ifdef __x86_64__
// The processor has an instruction for eight bytes at once.
[[gnu::target("sse4.2")]] uint32_t AddWords(uint32_t sum, cByteView words)
{
    uint64_t wide = sum;
    for (size_t at = 0; at < words.Size(); at += 8)
        wide = _mm_crc32_u64(wide, words.U64(at));
    return static_cast<uint32_t>(wide);
}
#endif

} // namespace

uint32_t ComputeCrc32(cByteView data) { return static_cast<uint32_t>(crc32_z(0, data.Data(), data.Size())); }

uint32_t ComputeCrc32C(cByteView data)
{
    uint32_t sum = 0xFFFFFFFF;
#ifdef __x86_64__
    if (__builtin_cpu_supports("sse4.2")) {
        // Of 21 bytes, 16 go to AddWords, which needs a multiple of eight, and 5 to the table.
        const size_t whole = data.Size() / 8 * 8;
        sum = AddWords(sum, data.Sub(0, whole));
        data = data.Sub(whole);
    }
#endif
    for (const uint8_t byte : data)
        sum = kCastagnoli[(sum ^ byte) & 0xFF] ^ (sum >> 8);
    return ~sum;
}

uint16_t ComputeCrc16Ccitt(cByteView data)
{
    uint16_t sum = 0;
    for (const uint8_t byte : data)
        sum = static_cast<uint16_t>(kCcitt[(sum >> 8) ^ byte] ^ (sum << 8));
    return sum;
}

} // namespace tessaro
