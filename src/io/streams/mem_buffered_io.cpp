/*
 * Serves reads from window_ and asks the source only for what the window lacks. position_ belongs
 * to this object, and the source is sought to it before each transfer, so Seek only notes the
 * number, and a position that the source refuses shows up later as a short read or write. Writing
 * and resizing go straight to the source and drop the window first, since they may outdate its
 * bytes.
 */
#include "io/streams/mem_buffered_io.h"

#include <algorithm>

namespace tessaro {

void cMemBufferedIO::AttachTarget(cFileIOTarget &source, size_t windowSize)
{
    const cSafeCriticalSectionAccess access(lock_);
    Close();
    source_ = &source;
    windowSize_ = windowSize;
}

void cMemBufferedIO::AttachTarget(std::unique_ptr<cFileIOTarget> source, size_t windowSize)
{
    // The inner call takes the lock again, and so does Close within it, so it has to be one that a
    // thread may enter repeatedly.
    const cSafeCriticalSectionAccess access(lock_);
    AttachTarget(*source, windowSize);
    // Only now, because the inner call runs Close, which resets owned_ and would destroy the new
    // source.
    owned_ = std::move(source);
}

bool cMemBufferedIO::IsOpen() const
{
    const cSafeCriticalSectionAccess access(lock_);
    return source_ != nullptr && source_->IsOpen();
}

uint64_t cMemBufferedIO::GetSize() const
{
    const cSafeCriticalSectionAccess access(lock_);
    return source_ != nullptr ? source_->GetSize() : 0;
}

size_t cMemBufferedIO::ReadFromWindow(std::span<uint8_t> buffer)
{
    // For a position before the window the difference wraps to a huge number, and Sub is relied on
    // to give nothing there.
    const cByteView unread = cByteView(window_).Sub(position_ - windowStart_, buffer.size());
    std::ranges::copy(unread, buffer.begin());
    position_ += unread.Size();
    return unread.Size();
}

size_t cMemBufferedIO::Read(std::span<uint8_t> buffer)
{
    const cSafeCriticalSectionAccess access(lock_);
    const size_t found = ReadFromWindow(buffer);
    const std::span<uint8_t> rest = buffer.subspan(found);
    if (rest.empty() || source_ == nullptr)
        return found;

    window_.clear();
    if (!source_->Seek(position_))
        return found;
    if (rest.size() > windowSize_) {
        const size_t read = source_->Read(rest);
        position_ += read;
        return found + read;
    }
    // An aborted job leaves the read by an exception, and other threads go on with the stream.
    std::vector<uint8_t> window = std::move(window_);
    window.resize(windowSize_);
    // Cut to what came: at position 4096 of a source of 5000 bytes, a window of 4096 keeps 904.
    window.resize(source_->Read(window));
    window_ = std::move(window);
    windowStart_ = position_;
    return found + ReadFromWindow(rest);
}

size_t cMemBufferedIO::Write(cByteView data)
{
    const cSafeCriticalSectionAccess access(lock_);
    window_.clear();
    if (source_ == nullptr || !source_->Seek(position_))
        return 0;
    const size_t written = source_->Write(data);
    position_ += written;
    return written;
}

bool cMemBufferedIO::Seek(uint64_t position)
{
    const cSafeCriticalSectionAccess access(lock_);
    if (source_ == nullptr)
        return false;
    position_ = position;
    return true;
}

bool cMemBufferedIO::SetSize(uint64_t size)
{
    const cSafeCriticalSectionAccess access(lock_);
    window_.clear();
    return source_ != nullptr && source_->SetSize(size);
}

bool cMemBufferedIO::Close()
{
    const cSafeCriticalSectionAccess access(lock_);
    window_.clear();
    source_ = nullptr;
    owned_.reset();
    position_ = 0;
    return true;
}

} // namespace tessaro
