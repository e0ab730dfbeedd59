// A stream of bytes: a file of this machine, memory, a part of another stream, a file on a disk that is being
// read. Whatever reads a file format takes one and does not know what is behind it.
//
// Every failure is an answer: false, or fewer bytes than were asked for. A stream serves one thread at a
// time.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <span>

namespace tessaro {

class cFileIOTarget {
public:
    virtual ~cFileIOTarget() = default;

    virtual bool IsOpen() const = 0;
    virtual uint64_t GetSize() const = 0;

    // These work at the current position, advance it, and answer how many bytes they moved.
    virtual size_t Read(std::span<uint8_t> buffer) = 0;
    virtual size_t Write(cByteView /*data*/) { return 0; }

    // True when every byte was moved.
    bool ReadExact(std::span<uint8_t> buffer) { return Read(buffer) == buffer.size(); }
    bool WriteExact(cByteView data) { return Write(data) == data.Size(); }

    virtual bool Seek(uint64_t position) = 0;
    // To size - distance; to the start, and false, when that lies before it.
    virtual bool SeekFromEnd(uint64_t distance)
    {
        const uint64_t size = GetSize();
        if (distance <= size)
            return Seek(size - distance);
        Seek(0);
        return false;
    }

    virtual bool SetSize(uint64_t /*size*/) { return false; }

    // False when something that was written may be lost.
    virtual bool Close() = 0;
};

} // namespace tessaro
