/*
 * Forwards each transfer to the parent after seeking it to start_ + position_, because others may
 * have moved the parent since the last call.
 */
#include "io/streams/file_io_sub_range.h"

#include <algorithm>

namespace tessaro {

// start_ is clamped first, so the subtraction after it cannot wrap: of a parent of 100 bytes,
// start 90 and length 20 give 10 bytes.
cFileIOSubRange::cFileIOSubRange(cFileIOTarget &parent, uint64_t start, uint64_t length)
    : parent_(parent), start_(std::min(start, parent.GetSize())),
      length_(std::min(length, parent.GetSize() - start_))
{
}

size_t cFileIOSubRange::Read(std::span<uint8_t> buffer)
{
    if (!parent_.Seek(start_ + position_))
        return 0;
    const size_t count = parent_.Read(buffer.first(std::min(buffer.size(), length_ - position_)));
    position_ += count;
    return count;
}

size_t cFileIOSubRange::Write(cByteView data)
{
    if (!parent_.Seek(start_ + position_))
        return 0;
    const size_t count = parent_.Write(data.Sub(0, length_ - position_));
    position_ += count;
    return count;
}

bool cFileIOSubRange::Seek(uint64_t position)
{
    position_ = std::min(position, length_);
    return position_ == position;
}

} // namespace tessaro
