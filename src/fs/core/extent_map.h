// Where the bytes of a file lie: runs in the order of the file.

#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tessaro {

// A run that lies nowhere and reads as zeros.
constexpr int64_t kSparse = -1;

struct sExtent {
    uint64_t fileOffset = 0;
    int64_t volumeOffset = kSparse; // bytes from the volume's first byte
    uint64_t length = 0;

    uint64_t End() const { return fileOffset + length; }
    bool IsSparse() const { return volumeOffset == kSparse; }
    friend bool operator==(const sExtent &, const sExtent &) = default;
};

class cExtentMap {
public:
    // Adds a run at the end, as part of the last one where it continues it. False when the sum of the lengths
    // would pass 2^63.
    bool AppendRun(int64_t volumeOffset, uint64_t length);
    // Adds a run that begins at `fileOffset`; what lies between is sparse. False when the place is taken.
    bool AppendRunAt(uint64_t fileOffset, int64_t volumeOffset, uint64_t length);
    void TruncateAt(uint64_t fileOffset);
    void Clear() { extents_.clear(); }

    // The run that holds the offset, or null.
    const sExtent *Find(uint64_t fileOffset) const;
    // Where the byte lies on the volume; kSparse when it lies nowhere.
    int64_t MapOffset(uint64_t fileOffset) const;

    uint64_t GetEnd() const { return extents_.empty() ? 0 : extents_.back().End(); }
    std::span<const sExtent> GetExtents() const { return extents_; }

    friend bool operator==(const cExtentMap &, const cExtentMap &) = default;

private:
    std::vector<sExtent> extents_; // without holes, in ascending order
};

} // namespace tessaro
