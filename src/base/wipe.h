// Overwrites what nobody may find in freed memory: keys and decrypted data. A plain fill before memory is
// freed is optimised away.

#pragma once

#include <cstdint>
#include <cstring>
#include <span>

namespace tessaro {

inline void Wipe(std::span<uint8_t> bytes)
{
    if (bytes.empty())
        return;
    std::memset(bytes.data(), 0, bytes.size());
    // For all that the compiler knows this reads the bytes, so the zeros have to be there.
    asm volatile("" : : "r"(bytes.data()) : "memory");
}

} // namespace tessaro
