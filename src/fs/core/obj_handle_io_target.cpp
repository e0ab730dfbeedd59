/*
 * Serves an object handle's bytes as a sequential stream, and supplies reads that put a marker in
 * place of unreadable sectors. Read advances the position by what arrived, and Seek clamps it to
 * the size. With marking_ set, Read goes through ReadMarked, otherwise straight to the handle.
 */
#include "fs/core/obj_handle_io_target.h"

#include "base/job.h"
#include "fs/core/reading/requests.h"

#include <algorithm>

namespace tessaro {

size_t ReadMarked(const cReadAt &readAt, uint64_t offset, std::span<uint8_t> buffer)
{
    size_t done = readAt(offset, buffer);
    // From the first bad sector on one at a time, so that none is asked for again with each of its
    // neighbours.
    while (done < buffer.size() && !cJob::IsCurrentStopRequested()) {
        const uint64_t at = offset + done;
        // The first piece stops at a sector boundary, so the next ones start aligned: with
        // 512-byte sectors, a stop at 700 gives 324 bytes, then whole sectors.
        const std::span<uint8_t> sector =
            buffer.subspan(done, std::min<size_t>(buffer.size() - done, kBlockSize - at % kBlockSize));
        std::ranges::fill(sector.subspan(readAt(at, sector)), kBadSectorMarker);
        done += sector.size();
    }
    return done;
}

size_t ReadMarked(cObjectHandle &handle, uint64_t offset, std::span<uint8_t> buffer)
{
    // Cut first, or the space behind the object's end would be filled with markers and counted.
    return ReadMarked(std::bind_front(&cObjectHandle::ReadAt, &handle), offset,
                      CutAtSize(buffer, offset, handle.GetSize()));
}

std::unique_ptr<cObjHandleIOTarget> cObjHandleIOTarget::Marking(std::unique_ptr<cObjectHandle> handle)
{
    auto stream = std::make_unique<cObjHandleIOTarget>(*handle);
    stream->marking_ = std::move(handle);
    return stream;
}

size_t cObjHandleIOTarget::Read(std::span<uint8_t> buffer)
{
    if (!handle_)
        return 0;
    const size_t count =
        marking_ ? ReadMarked(*handle_, position_, buffer) : handle_->ReadAt(position_, buffer);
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
