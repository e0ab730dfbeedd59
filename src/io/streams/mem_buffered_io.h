// A window of memory in front of another stream, so that reading it byte by byte is cheap. Several threads
// may share one.

#pragma once

#include "base/job.h"
#include "io/streams/file_io_target.h"

#include <memory>
#include <vector>

namespace tessaro {

class cMemBufferedIO : public cFileIOTarget {
public:
    static constexpr size_t kWindowSize = 4096;

    cMemBufferedIO() = default;
    // The source must live longer.
    explicit cMemBufferedIO(cFileIOTarget &source, size_t windowSize = kWindowSize)
    {
        AttachTarget(source, windowSize);
    }

    void AttachTarget(cFileIOTarget &source, size_t windowSize = kWindowSize);
    // The same with a source that is thrown away with this object, or by Close.
    void AttachTarget(std::unique_ptr<cFileIOTarget> source, size_t windowSize = kWindowSize);

    bool IsOpen() const override;
    uint64_t GetSize() const override;
    size_t Read(std::span<uint8_t> buffer) override;
    size_t Write(cByteView data) override;
    bool Seek(uint64_t position) override;
    bool SetSize(uint64_t size) override;
    // Lets go of the source without closing it.
    bool Close() override;

protected:
    mutable cCriticalSection lock_;

private:
    size_t ReadFromWindow(std::span<uint8_t> buffer);

    std::unique_ptr<cFileIOTarget> owned_;
    cFileIOTarget *source_ = nullptr;
    uint64_t position_ = 0;
    size_t windowSize_ = 0;
    std::vector<uint8_t> window_; // the source's bytes from windowStart_ on
    uint64_t windowStart_ = 0;
};

// One that a thread can keep to itself while it makes calls that belong together, as a seek and its read do:
// std::lock_guard keep(stream);
class cLockableBufferedIO : public cMemBufferedIO {
public:
    using cMemBufferedIO::cMemBufferedIO;

    void lock() { lock_.lock(); }
    void unlock() { lock_.unlock(); }
};

} // namespace tessaro
