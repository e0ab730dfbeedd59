#include "viewers/templates/struct_data.h"

namespace tessaro {
namespace {

constexpr size_t kWindowStep = 4096;

} // namespace

cStructData::cStructData(cByteView all)
    : size_(static_cast<int64_t>(all.Size())), window_(all.begin(), all.end())
{
}

void cStructData::Offer(int64_t position, cByteView bytes)
{
    windowStart_ = position;
    window_.assign(bytes.begin(), bytes.end());
}

cByteView cStructData::At(int64_t position, size_t length)
{
    const auto offset = [&] { return static_cast<uint64_t>(position - windowStart_); };
    if (fetch_ && !cByteView(window_).Has(offset(), length)) {
        windowStart_ = position - position % int64_t{kWindowStep};
        window_.resize((offset() + length + kWindowStep - 1) / kWindowStep * kWindowStep);
        window_.resize(fetch_(windowStart_, window_));
    }
    return cByteView(window_).Sub(offset(), length);
}

} // namespace tessaro
