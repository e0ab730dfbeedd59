#include "io/async_io.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace tessaro {
namespace {

constexpr size_t kBufferBlocks = cAsyncIO::kChunkBlocks + cAsyncIO::kLookAheadBlocks;
constexpr size_t kPageSize = 4096; // a disk reads straight into a buffer that begins with one

// What is asked for at once, for a slow disk has to notice a stop.
constexpr uint32_t kRequestBlocks = 2048;

} // namespace

bool cAsyncIO::Open(const cBaseIO &source)
{
    GiveUpRun();
    source_ = source.Clone();
    for (sBuffer &buffer : buffers_) {
        if (!buffer.bytes)
            buffer.bytes = static_cast<uint8_t *>(memory_.allocate(kBufferBlocks * kBlockSize, kPageSize));
        buffer.chunk.data = buffer.bytes;
        if (!buffer.chunk.readMap.Create(kBufferBlocks, false))
            source_.reset();
    }
    return source_ != nullptr;
}

int64_t cAsyncIO::Start(int64_t first, int64_t count)
{
    GiveUpRun();
    const int64_t size = source_ ? source_->GetBlockCount() : 0;
    if (first < 0 || first >= size || count <= 0)
        return -1;

    first_ = first;
    end_ = first + std::min(count, size - first);
    requestBlocks_ = kRequestBlocks;
    wait_ = cDiskWait::Current();
    hasEnded_ = false;
    if (cJob::Start())
        return first;
    hasEnded_ = true;
    return -1;
}

const cAsyncIO::sChunk *cAsyncIO::WaitChunk()
{
    if (hasChunk_) {
        buffers_[next_].isFull = false;
        emptied_.Signal();
        next_ ^= 1;
        hasChunk_ = false;
    }
    const sBuffer &buffer = buffers_[next_];
    for (;;) {
        const bool hasEnded = hasEnded_; // asked first: the last chunk is there before the end is told
        if (buffer.isFull)
            break;
        if (hasEnded || !filled_.Wait())
            return nullptr;
    }
    hasChunk_ = true;
    return &buffer.chunk;
}

void cAsyncIO::GiveUpRun()
{
    Stop();
    for (sBuffer &buffer : buffers_)
        buffer.isFull = false;
    hasEnded_ = true;
    isGone_ = false;
    next_ = 0;
    hasChunk_ = false;
}

int cAsyncIO::Run()
{
    const cDiskWait::cScope waits(wait_);
    int64_t readTo = first_; // the end of what was read
    const sChunk *previous = nullptr;
    for (int i = 0; first_ < end_; i ^= 1) {
        sBuffer &buffer = buffers_[i];
        while (buffer.isFull) {
            if (!emptied_.Wait())
                return 0;
        }

        sChunk &chunk = buffer.chunk;
        chunk.unreadable = 0;
        const auto held = static_cast<uint32_t>(readTo - first_); // the look-ahead of the previous chunk
        if (held > 0)
            std::memcpy(buffer.bytes, previous->data + size_t{previous->count} * kBlockSize,
                        size_t{held} * kBlockSize);
        for (uint32_t block = 0; block < held; ++block)
            chunk.readMap.SetBit(block, previous->readMap.TestBit(previous->count + block));

        const auto wanted = static_cast<uint32_t>(std::min<int64_t>(kBufferBlocks - held, end_ - readTo));
        const uint32_t got = ReadSectors(buffer, held, readTo, wanted);
        if (IsStopRequested())
            return 0;
        readTo += got;
        if (got != wanted)
            end_ = readTo;

        chunk.first = first_;
        chunk.count = static_cast<uint32_t>(std::min<int64_t>(kChunkBlocks, readTo - first_));
        chunk.lookAhead = static_cast<uint32_t>(readTo - first_) - chunk.count;
        first_ += chunk.count;
        previous = &chunk;
        if (chunk.count > 0) {
            buffer.isFull = true;
            filled_.Signal();
        }
    }
    return 0;
}

// Also after an exception, so that nobody waits for a chunk that will not come.
void cAsyncIO::OnFinished(int /*result*/)
{
    hasEnded_ = true;
    filled_.Signal();
}

// Reads blocks of the source into the buffer, from its block `at` on. Less than all of them ends the run.
uint32_t cAsyncIO::ReadSectors(sBuffer &buffer, uint32_t at, int64_t block, uint32_t count)
{
    uint32_t done = 0;
    while (done < count && !IsStopRequested()) {
        uint8_t *target = buffer.bytes + size_t{at + done} * kBlockSize;
        cSubBitMap map(buffer.chunk.readMap, at + done);
        const uint32_t wanted = std::min(count - done, requestBlocks_);
        const uint32_t got = source_->ReadBlocksAt(block + done, target, wanted, &map);
        done += got;
        requestBlocks_ = got == wanted ? std::min(2 * requestBlocks_, kRequestBlocks) : 1;
        if (got == wanted)
            continue;
        isGone_ = source_->IsGone();
        if (isGone_ || !isTolerant_)
            break;
        std::memset(target + size_t{got} * kBlockSize, 0, kBlockSize);
        ++buffer.chunk.unreadable;
        ++done;
    }
    return done;
}

} // namespace tessaro
