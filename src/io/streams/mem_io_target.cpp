/*
 * Spreads the bytes over chunks of kChunkSize, each made by the first write into it; Read fills in
 * zeros where a chunk is absent. position_ never exceeds size_, for Seek and SetSize clamp it and
 * Write raises size_, so size_ - position_ cannot wrap.
 */
#include "io/streams/mem_io_target.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {

size_t cMemIOTarget::LengthInChunk(uint64_t at, size_t length)
{
    // At 65530 a length of 100 gives 6, the bytes left in chunk 0.
    return std::min(length, kChunkSize - at % kChunkSize);
}

size_t cMemIOTarget::Read(std::span<uint8_t> buffer)
{
    const size_t length = std::min(buffer.size(), size_ - position_);
    for (size_t done = 0; done < length;) {
        const std::span<uint8_t> piece = buffer.subspan(done, LengthInChunk(position_, length - done));
        if (const std::vector<uint8_t> *chunk = chunks_.Find(position_ / kChunkSize))
            std::copy_n(chunk->begin() + position_ % kChunkSize, piece.size(), piece.begin());
        else
            std::ranges::fill(piece, uint8_t{0});
        done += piece.size();
        position_ += piece.size();
    }
    return length;
}

size_t cMemIOTarget::Write(cByteView data)
{
    for (size_t done = 0; done < data.Size();) {
        const cByteView piece = data.Sub(done, LengthInChunk(position_, data.Size() - done));
        // A new chunk starts as zeros, so the bytes around the piece still read as never written.
        std::vector<uint8_t> &chunk = chunks_.try_emplace(position_ / kChunkSize, kChunkSize).first->second;
        std::ranges::copy(piece, chunk.begin() + position_ % kChunkSize);
        done += piece.Size();
        position_ += piece.Size();
    }
    size_ = std::max(size_, position_);
    return data.Size();
}

bool cMemIOTarget::Seek(uint64_t position)
{
    position_ = std::min(position, size_);
    return position_ == position;
}

bool cMemIOTarget::SetSize(uint64_t size)
{
    // Growing again later must show zeros, so whole chunks behind the end go and the tail of the
    // last is cleared: for size 70000 the chunks from 2 on are erased, and chunk 1 is wiped from
    // byte 4464.
    chunks_.erase(chunks_.FindCeil(DivideUp(size, kChunkSize)), chunks_.end());
    if (std::vector<uint8_t> *last = chunks_.Find(size / kChunkSize))
        std::fill(last->begin() + size % kChunkSize, last->end(), uint8_t{0});
    size_ = size;
    position_ = std::min(position_, size);
    return true;
}

_typebuf<uint8_t> cMemIOTarget::CopyToBuffer() const
{
    _typebuf<uint8_t> all(size_);
    for (const auto &[index, chunk] : chunks_) {
        const uint64_t at = index * kChunkSize;
        std::copy_n(chunk.begin(), LengthInChunk(at, size_ - at), all.begin() + at);
    }
    return all;
}

} // namespace tessaro
