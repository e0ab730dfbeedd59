#include "pictures/picture_source.h"

#include "base/job.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kMostKept = 256 << 20;

uint32_t PieceSizeFor(uint64_t fileSize)
{
    return fileSize < 0x10000 ? 0x1000 : fileSize < 0x40000 ? 0x8000 : 0x20000;
}

} // namespace

cPictureSource::cPictureSource(std::shared_ptr<cFileIOTarget> stream)
    : size_(stream->GetSize()), pieceSize_(PieceSizeFor(size_)), stream_(std::move(stream)),
      pieces_(pieceSize_, uint32_t(std::min(size_, kMostKept - 1) / pieceSize_ + 1))
{
}

size_t cPictureSource::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    size_t done = 0;
    while (done < buffer.size() && offset < size_ && !cJob::IsCurrentStopRequested()) {
        const uint64_t start = offset - offset % pieceSize_;
        const size_t length = std::min<uint64_t>(pieceSize_, size_ - start);
        const std::lock_guard lock(mutex_);
        // What a read gives while its job stops says nothing about the disk, and is not kept.
        const cByteView piece = pieces_.Acquire(start / pieceSize_, [&](std::span<uint8_t> room) {
            return stream_->Seek(start) && stream_->ReadExact(room.first(length)) &&
                   !cJob::IsCurrentStopRequested();
        });
        const cByteView wanted = piece.Sub(0, length).Sub(offset - start, buffer.size() - done);
        if (wanted.IsEmpty())
            break;
        std::ranges::copy(wanted, &buffer[done]);
        done += wanted.Size();
        offset += wanted.Size();
    }
    return done;
}

} // namespace tessaro
