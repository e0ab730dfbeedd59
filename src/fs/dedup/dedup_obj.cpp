#include "fs/dedup/dedup_obj.h"

#include "base/codecs/lz77.h"
#include "fs/core/reading/requests.h"

#include <algorithm>

namespace tessaro {

bool cMSDeduplicationObj::AppendMarker(cExtentMap &runs, uint64_t chunkSize, uint64_t storedSize)
{
    return chunkSize <= kLargestChunk && storedSize > 0 && storedSize < chunkSize &&
           runs.AppendRun(static_cast<int64_t>(cExtentMap::kLongest - chunkSize), chunkSize - storedSize);
}

cMSDeduplicationObj::cMSDeduplicationObj(std::shared_ptr<cBaseIO> volume, cExtentMap extents, uint64_t size)
    : cDirectlyMappedObjectHandle(std::move(volume), std::move(extents), size)
{
    extents_.SetGaps(eGaps::Lost);
    for (const sExtent &run : extents_.GetExtents()) {
        const uint64_t chunkSize = cExtentMap::kLongest - static_cast<uint64_t>(run.volumeOffset);
        if (chunkSize > kLargestChunk)
            storedRuns_.push_back(run);
        else if (chunks_.empty() || chunks_.back().end <= run.fileOffset)
            chunks_.push_back({run.fileOffset, run.End(), run.fileOffset + chunkSize});
    }
}

const cMSDeduplicationObj::sChunk *cMSDeduplicationObj::FindChunk(uint64_t offset) const
{
    const auto chunk = std::ranges::upper_bound(chunks_, offset, {}, &sChunk::end);
    return chunk == chunks_.end() ? nullptr : &*chunk;
}

size_t cMSDeduplicationObj::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    buffer = CutAtSize(buffer, offset, size_);
    size_t done = 0;
    while (done < buffer.size()) {
        const uint64_t at = offset + done;
        const sChunk *chunk = FindChunk(at);
        const bool isPlain = !chunk || at < chunk->start;
        const uint64_t end = !chunk ? size_ : isPlain ? chunk->start : chunk->end;
        const auto piece = buffer.subspan(done, std::min<uint64_t>(buffer.size() - done, end - at));
        if (isPlain) {
            const size_t came = cDirectlyMappedObjectHandle::ReadAt(at, piece);
            if (came < piece.size())
                return done + came;
        } else {
            if (cacheStart_ != chunk->start)
                Unpack(*chunk);
            if (cache_.empty())
                return done;
            std::copy_n(cache_.data() + (at - chunk->start), piece.size(), piece.begin());
        }
        done += piece.size();
    }
    return done;
}

// A failure is cached too: the copy asks again for each sector of what it could not read.
void cMSDeduplicationObj::Unpack(const sChunk &chunk)
{
    // The marker of a bad sector would decode to something that looks like data.
    const cEndAtBadSectors strict;
    stored_.resize(chunk.end - chunk.storedStart);
    const bool isRead = cDirectlyMappedObjectHandle::ReadAt(chunk.storedStart, stored_) == stored_.size();
    cache_.resize(chunk.end - chunk.start);
    if (!isRead || !DecompressLz77Plain(stored_, cache_))
        cache_.clear();
    cacheStart_ = chunk.start;
}

int64_t cMSDeduplicationObj::MapToDevice(uint64_t offset) const
{
    const sChunk *chunk = FindChunk(offset);
    return chunk && offset >= chunk->start ? kSparse : extents_.MapOffset(offset);
}

std::unique_ptr<cMSDeduplicationObj> RestoreDedupObjHandle(std::shared_ptr<cBaseIO> volume,
                                                           cExtentMap extents, uint64_t size)
{
    if (extents.GetExtents().empty())
        return nullptr;
    return std::make_unique<cMSDeduplicationObj>(std::move(volume), std::move(extents), size);
}

} // namespace tessaro
