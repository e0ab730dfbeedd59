#include "crypto/words.h"

namespace tessaro {

void XorBytes(uint8_t *result, const uint8_t *a, const uint8_t *b, size_t size)
{
    size_t at = 0;
    for (; at + 8 <= size; at += 8)
        StoreWord(result + at, LoadWord<uint64_t>(a + at) ^ LoadWord<uint64_t>(b + at));
    for (; at < size; ++at)
        result[at] = a[at] ^ b[at];
}

} // namespace tessaro
