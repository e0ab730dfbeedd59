// The bytes of a picture file, for all jobs that decode it. Page, tiles and thumbnails want the same bytes
// again and again, and the disk may be dying: so what was read is kept, up to 256 MiB.

#pragma once

#include "base/containers/list_cache.h"
#include "io/streams/file_io_target.h"

#include <mutex>

namespace tessaro {

class cPictureSource {
public:
    explicit cPictureSource(std::shared_ptr<cFileIOTarget> stream);

    uint64_t GetSize() const { return size_; }
    // Any thread. Short at the end, where the stream fails, and when the job is asked to stop.
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer);

private:
    const uint64_t size_;
    const uint32_t pieceSize_;
    std::mutex mutex_; // guards what follows
    std::shared_ptr<cFileIOTarget> stream_;
    cListCache pieces_;
};

} // namespace tessaro
