// The bytes that templates are laid over. Only those that an expression names are ever fetched, a few
// thousand at a time, so a structure may be long and may begin anywhere.

#pragma once

#include "base/byte_view.h"

#include <functional>
#include <vector>

namespace tessaro {

class cStructData {
public:
    // Answers how many bytes came.
    using cFetch = std::function<size_t(int64_t position, std::span<uint8_t> buffer)>;

    cStructData(int64_t size, cFetch fetch) : size_(size), fetch_(std::move(fetch)) {}
    explicit cStructData(cByteView all);

    int64_t GetSize() const { return size_; }
    // Bytes that the caller has at hand.
    void Offer(int64_t position, cByteView bytes);
    // Good until the next call. Short at the end of the data.
    cByteView At(int64_t position, size_t length);

    // One for each member, operand and derivation that is worked out over the data, and some for each
    // pattern that is looked for. A template may ask for more of them than anyone can wait for.
    void AddSteps(size_t steps) { steps_ += steps; }
    bool IsSpent() const { return steps_ >= kMostSteps; }

private:
    static constexpr size_t kMostSteps = 500'000;

    int64_t size_;
    cFetch fetch_;
    int64_t windowStart_ = 0;
    std::vector<uint8_t> window_;
    size_t steps_ = 0;
};

} // namespace tessaro
