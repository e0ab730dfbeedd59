// Where the bytes of a file lie: runs in the order of the file.
//
// The runs may leave gaps, between two of them and behind the last one; the map says what those mean. Before
// its first run a file never reads, so that a lost beginning is not taken for zeros.

#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace tessaro {

// The volume offset of a sparse run, which reads as zeros.
constexpr int64_t kSparse = -1;

struct sExtent {
    uint64_t fileOffset = 0;
    int64_t volumeOffset = kSparse; // bytes from the volume's first byte
    uint64_t length = 0;

    uint64_t End() const { return fileOffset + length; }
    bool IsSparse() const { return volumeOffset == kSparse; }
    friend bool operator==(const sExtent &, const sExtent &) = default;
};

enum class eGaps : uint8_t {
    Holes, // they read as zeros, for formats that write nothing down for a hole
    Lost,  // a read ends short there; only sparse runs are holes
};

class cExtentMap {
public:
    // No file and no volume is longer, and no sum of two such numbers overflows.
    static constexpr uint64_t kLongest = uint64_t{1} << 62;

    cExtentMap() = default;
    explicit cExtentMap(eGaps gaps) : gaps_(gaps) {}

    eGaps GetGaps() const { return gaps_; }
    void SetGaps(eGaps gaps) { gaps_ = gaps; }

    // Each of these answers false, and changes nothing, when the run lies on another one or ends behind
    // kLongest, in the file or on the volume. A run that continues the one before it becomes part of it.

    // Adds a run at the end.
    bool AppendRun(int64_t volumeOffset, uint64_t length)
    {
        return AppendRunAt(GetEnd(), volumeOffset, length);
    }
    // Adds a run behind the end; what lies between is sparse.
    bool AppendRunAt(uint64_t fileOffset, int64_t volumeOffset, uint64_t length);
    // Adds a run wherever there is room; what lies around it stays a gap.
    bool InsertRun(uint64_t fileOffset, int64_t volumeOffset, uint64_t length);

    // So much data of the file is missing that lost pointers seem to be holes. Those that can be such become
    // gaps that end a read: the ones that are not longer than that, or all where every hole is longer.
    void LoseHoles(uint64_t missing);

    void TruncateAt(uint64_t fileOffset);
    void Clear() { extents_.clear(); }

    // The last run that begins at the offset or before it, or null. It may end before the offset.
    const sExtent *FindFloor(uint64_t fileOffset) const;
    // Where the byte lies on the volume, or kSparse. The end of a run lies behind its last byte.
    int64_t MapOffset(uint64_t fileOffset) const;

    uint64_t GetEnd() const { return extents_.empty() ? 0 : extents_.back().End(); }
    // How many bytes of the file have a run, and how many of those lie on the volume.
    uint64_t CountMapped() const;
    uint64_t CountStored() const;
    std::span<const sExtent> GetExtents() const { return extents_; }

    friend bool operator==(const cExtentMap &, const cExtentMap &) = default;

private:
    std::vector<sExtent> extents_; // in ascending order, none on another
    eGaps gaps_ = eGaps::Holes;
};

} // namespace tessaro
