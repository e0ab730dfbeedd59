// An allocation map in the order of HFS+: bit 0 is the highest bit of the first byte. What lies outside the
// map reads as set, that is as in use.

#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace tessaro {

class cInvBitMap {
public:
    bool TestBit(uint64_t index) const
    {
        return index / 8 >= bytes_.size() || (bytes_[index / 8] & MaskOf(index)) != 0;
    }
    void SetBit(uint64_t index, bool value)
    {
        if (index / 8 < bytes_.size() && TestBit(index) != value)
            bytes_[index / 8] ^= MaskOf(index);
    }
    void Fill(bool value) { std::ranges::fill(bytes_, value ? uint8_t{0xFF} : uint8_t{0}); }

    // The bytes themselves, by which the map gets its size.
    std::vector<uint8_t> &Bytes() { return bytes_; }

private:
    static uint8_t MaskOf(uint64_t index) { return static_cast<uint8_t>(0x80 >> index % 8); }

    std::vector<uint8_t> bytes_;
};

} // namespace tessaro
