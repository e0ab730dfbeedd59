// The file that is being decoded, or a piece of it in memory.

#pragma once

#include "base/byte_view.h"

#include <functional>
#include <vector>

namespace tessaro {

class cPictureInput {
public:
    // Answers how many bytes came.
    using cFetch = std::function<size_t(uint64_t offset, std::span<uint8_t> buffer)>;
    static constexpr int kEnd = -1;

    explicit cPictureInput(cByteView bytes) : size_(bytes.Size()), window_(bytes) {}
    cPictureInput(uint64_t size, cFetch fetch) : size_(size), fetch_(std::move(fetch)) {}
    cPictureInput(const cPictureInput &) = delete;
    cPictureInput &operator=(const cPictureInput &) = delete;

    uint64_t GetSize() const { return size_; }
    // As much of it as there is, up to 1 GiB. A view lasts until anything else is read.
    cByteView Get(uint64_t at, uint64_t length);
    std::vector<uint8_t> Copy(uint64_t at, uint64_t length);

    // The position may lie behind the end.
    uint64_t Tell() const { return position_; }
    void Seek(uint64_t position) { position_ = position; }
    // With the SEEK_ numbers of the C library, for libraries. Answers the new position.
    uint64_t Seek(int64_t distance, int origin);
    void Skip(uint64_t count) { position_ += count; }

    // These read at the position, and advance it by what they give.
    cByteView Take(uint64_t length);
    size_t Read(void *buffer, size_t length);
    int NextByte();

private:
    const uint64_t size_;
    const cFetch fetch_;
    std::vector<uint8_t> fetched_;
    cByteView window_;
    uint64_t windowAt_ = 0;
    uint64_t position_ = 0;
};

} // namespace tessaro
