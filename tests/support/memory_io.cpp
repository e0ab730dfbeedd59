#include "support/memory_io.h"

#include <cstring>

namespace tessaro {

bool cMemoryIO::IsSameSource(const cBaseIO &other) const
{
    const auto *memory = dynamic_cast<const cMemoryIO *>(&other);
    return memory && memory->bytes_ == bytes_;
}

bool cMemoryIO::SetReadOnly(bool readOnly)
{
    isReadOnly_ = readOnly;
    return true;
}

uint32_t cMemoryIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    std::memcpy(buffer, bytes_->data() + first * kBlockSize, size_t{count} * kBlockSize);
    return count;
}

uint32_t cMemoryIO::WriteRange(int64_t first, const uint8_t *data, uint32_t count)
{
    std::memcpy(bytes_->data() + first * kBlockSize, data, size_t{count} * kBlockSize);
    return count;
}

} // namespace tessaro
