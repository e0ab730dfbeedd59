// SHA-256 (FIPS 180-4).

#pragma once

#include "base/byte_view.h"

#include <array>
#include <cstdint>

namespace tessaro {

class cSha256 {
public:
    using cDigest = std::array<uint8_t, 32>;

    void Update(cByteView data);
    // Ends the message; the object is good for no other.
    cDigest Final();

private:
    std::array<uint32_t, 8> state_ = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                                      0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
    std::array<uint8_t, 64> pending_ = {}; // the bytes behind the last whole block
    uint64_t byteCount_ = 0;
};

} // namespace tessaro
