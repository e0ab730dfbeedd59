// Bytes in somebody else's memory, which must live longer, as a stream. It never grows.

#pragma once

#include "io/streams/file_io_target.h"

#include <algorithm>

namespace tessaro {

class cBufWrapperIO : public cFileIOTarget {
public:
    explicit cBufWrapperIO(cByteView bytes) : bytes_(bytes) {}
    static cBufWrapperIO Writable(std::span<uint8_t> bytes)
    {
        cBufWrapperIO stream(bytes);
        stream.writable_ = bytes.data();
        return stream;
    }

    bool IsOpen() const override { return bytes_.Data() != nullptr; }
    uint64_t GetSize() const override { return bytes_.Size(); }

    size_t Read(std::span<uint8_t> buffer) override
    {
        const cByteView part = bytes_.Sub(position_, buffer.size());
        std::ranges::copy(part, buffer.begin());
        position_ += part.Size();
        return part.Size();
    }

    size_t Write(cByteView data) override
    {
        if (!writable_)
            return 0;
        const cByteView part = data.Sub(0, bytes_.Size() - position_);
        std::ranges::copy(part, writable_ + position_);
        position_ += part.Size();
        return part.Size();
    }
    bool SetSize(uint64_t size) override { return size == bytes_.Size(); }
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
    uint8_t *writable_ = nullptr; // the same bytes, when they may be written
    uint64_t position_ = 0;
};

} // namespace tessaro
