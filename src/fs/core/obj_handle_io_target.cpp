#include "fs/core/obj_handle_io_target.h"

#include <algorithm>

namespace tessaro {

size_t cObjHandleIOTarget::Read(std::span<uint8_t> buffer)
{
    const size_t count = handle_ ? handle_->ReadAt(position_, buffer) : 0;
    position_ += count;
    return count;
}

bool cObjHandleIOTarget::Seek(uint64_t position)
{
    position_ = std::min(position, GetSize());
    return IsOpen() && position_ == position;
}

bool cObjHandleIOTarget::Close()
{
    handle_ = nullptr;
    return true;
}

} // namespace tessaro
