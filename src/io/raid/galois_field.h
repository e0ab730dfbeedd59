// The arithmetic of RAID6: bytes as the elements of GF(2^8), in which adding is XOR.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tessaro {

enum class ePolynomial { X11D = 0x11D, X14D = 0x14D };

class cGaloisField {
public:
    // Built when it is first asked for; any thread may.
    static const cGaloisField &Get(ePolynomial polynomial);

    uint8_t Multiply(uint8_t a, uint8_t b) const { return products_[a][b]; }
    // The divisor is not 0.
    uint8_t Divide(uint8_t a, uint8_t b) const { return products_[a][inverses_[b]]; }
    uint8_t PowerOfTwo(uint32_t exponent) const { return powers_[exponent % 255]; }

    // sum += factor * bytes, byte by byte.
    void AddMultiple(uint8_t *sum, const uint8_t *bytes, size_t size, uint8_t factor) const;

private:
    using cTable = std::array<uint8_t, 256>;

    explicit cGaloisField(ePolynomial polynomial);

    std::array<cTable, 256> products_{};
    cTable powers_{};
    cTable inverses_{};
};

} // namespace tessaro
