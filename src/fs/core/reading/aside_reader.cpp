#include "fs/core/reading/aside_reader.h"

#include "base/guards/aside.h"

#include <algorithm>

namespace tessaro {

size_t cAsideReader::ReadAt(uint64_t offset, std::span<uint8_t> buffer) const
{
    const auto read = [shared = shared_, offset, length = buffer.size()] {
        const std::lock_guard lock(shared->mutex);
        const cEndAtBadSectors shortly;
        shared->bytes.resize(std::max(shared->bytes.size(), length));
        return shared->readAt(offset, std::span(shared->bytes).first(length));
    };
    const size_t count = CallAside(read).value_or(0);
    std::copy_n(shared_->bytes.begin(), count, buffer.begin());
    return count;
}

} // namespace tessaro
