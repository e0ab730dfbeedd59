// The data of a deduplicated file: its chunks, wherever they lie in the containers of the chunk store.
//
// A chunk that is stored as it reads is a run like any other. A compressed one is shorter than its place in
// the file: its stored bytes are mapped to the end of that place, and a marker run fills the room before
// them. The marker lies behind every volume, by the length of the chunk before cExtentMap::kLongest. So the
// runs alone say all, and a scan result needs to keep nothing else.

#pragma once

#include "fs/core/object_handle.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace tessaro {

class cMSDeduplicationObj : public cDirectlyMappedObjectHandle {
public:
    // Windows makes none above 128 KiB.
    static constexpr uint64_t kLargestChunk = uint64_t{1} << 24;

    // Begins a compressed chunk at the end of the runs; its stored bytes have to follow.
    static bool AppendMarker(cExtentMap &runs, uint64_t chunkSize, uint64_t storedSize);

    cMSDeduplicationObj(std::shared_ptr<cBaseIO> volume, cExtentMap extents, uint64_t size);

    // Ends short at a compressed chunk that does not decode; the damage may lie anywhere in it.
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override;
    int64_t MapToDevice(uint64_t offset) const override;
    std::span<const sExtent> GetExtents() const override { return storedRuns_; }
    std::unique_ptr<cObjectHandle> Clone() const override { return CloneOf(*this); }

    // For RestoreDedupObjHandle.
    const cExtentMap &GetRunsWithMarkers() const { return extents_; }

private:
    struct sChunk {
        uint64_t start;
        uint64_t storedStart;
        uint64_t end;
    };

    // The first compressed chunk that ends behind the offset, or null.
    const sChunk *FindChunk(uint64_t offset) const;
    void Unpack(const sChunk &chunk);

    std::vector<sChunk> chunks_;
    std::vector<sExtent> storedRuns_;
    std::vector<uint8_t> stored_;
    std::vector<uint8_t> cache_; // the chunk that was unpacked last; empty when that failed
    uint64_t cacheStart_ = UINT64_MAX;
};

// The data of such a file that a scan took over; null without runs.
std::unique_ptr<cMSDeduplicationObj> RestoreDedupObjHandle(std::shared_ptr<cBaseIO> volume,
                                                           cExtentMap extents, uint64_t size);

} // namespace tessaro
