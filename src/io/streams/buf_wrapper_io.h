// Bytes in somebody else's memory, which must live longer, as a stream for reading.

#pragma once

#include "io/streams/file_io_target.h"

#include <algorithm>

namespace tessaro {

class cBufWrapperIO : public cFileIOTarget {
public:
    explicit cBufWrapperIO(cByteView bytes) : bytes_(bytes) {}

    bool IsOpen() const override { return bytes_.Data() != nullptr; }
    uint64_t GetSize() const override { return bytes_.Size(); }

    size_t Read(std::span<uint8_t> buffer) override
    {
        const cByteView part = bytes_.Sub(position_, buffer.size());
        std::ranges::copy(part, buffer.begin());
        position_ += part.Size();
        return part.Size();
    }

    // Beyond the end it stays at the end, and answers false.
    bool Seek(uint64_t position) override
    {
        position_ = std::min<uint64_t>(position, bytes_.Size());
        return position_ == position;
    }

    bool Close() override
    {
        *this = cBufWrapperIO({});
        return true;
    }

private:
    cByteView bytes_;
    uint64_t position_ = 0;
};

} // namespace tessaro
