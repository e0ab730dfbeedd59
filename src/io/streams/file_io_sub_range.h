// A part of another stream as a stream of its own. The parent must live longer; closing the part leaves it
// open.

#pragma once

#include "io/streams/file_io_target.h"

namespace tessaro {

class cFileIOSubRange : public cFileIOTarget {
public:
    static constexpr uint64_t kToTheEnd = UINT64_MAX;

    // What lies beyond the parent's end is cut off.
    cFileIOSubRange(cFileIOTarget &parent, uint64_t start, uint64_t length = kToTheEnd);

    bool IsOpen() const override { return length_ != 0; }
    uint64_t GetSize() const override { return length_; }
    size_t Read(std::span<uint8_t> buffer) override;
    size_t Write(cByteView data) override;
    // Beyond the end it stays at the end, and answers false.
    bool Seek(uint64_t position) override;
    bool Close() override { return true; }

private:
    cFileIOTarget &parent_;
    const uint64_t start_;
    const uint64_t length_;
    uint64_t position_ = 0;
};

} // namespace tessaro
