// The bytes of a header that is to be written: zeros, but for what is put into them.

#pragma once

#include "base/buffers.h"
#include "base/byte_view.h"

namespace tessaro {

// Throws cException for what does not fit.
class cRecordBuilder {
public:
    explicit cRecordBuilder(size_t size) : bytes_(size) {}

    cRecordBuilder &Put(size_t at, cByteView bytes)
    {
        for (const uint8_t byte : bytes)
            bytes_[at++] = byte;
        return *this;
    }
    cRecordBuilder &Text(size_t at, std::string_view text) { return Put(at, text); }

    // The lower bytes of the value.
    cRecordBuilder &U8(size_t at, uint64_t value) { return Number(at, 1, value); }
    cRecordBuilder &U16(size_t at, uint64_t value) { return Number(at, 2, value); }
    cRecordBuilder &U32(size_t at, uint64_t value) { return Number(at, 4, value); }
    cRecordBuilder &U64(size_t at, uint64_t value) { return Number(at, 8, value); }
    cRecordBuilder &U16Be(size_t at, uint64_t value) { return U16(at, __builtin_bswap64(value) >> 48); }
    cRecordBuilder &U32Be(size_t at, uint64_t value) { return U32(at, __builtin_bswap64(value) >> 32); }
    cRecordBuilder &U64Be(size_t at, uint64_t value) { return U64(at, __builtin_bswap64(value)); }

    cByteView View() const { return {bytes_.data(), bytes_.size()}; }

private:
    cRecordBuilder &Number(size_t at, size_t width, uint64_t value)
    {
        for (size_t i = 0; i < width; ++i)
            bytes_[at + i] = static_cast<uint8_t>(value >> (8 * i));
        return *this;
    }

    _typebuf<uint8_t> bytes_;
};

} // namespace tessaro
