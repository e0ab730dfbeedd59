// Where a file that was known by its header lies. At first it is taken to run from there to the next header,
// around what belongs to other files, and no further than its header or its text says. What its content tells
// then makes it shorter or longer.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "io/base_io.h"
#include "io/streams/file_io_target.h"
#include "rawdetect/raw_detect.h"
#include "scan/workers/raw/claimed_ranges.h"

#include <functional>
#include <memory>

namespace tessaro::raw_scan {

// How much the readers of contents may still read, so that they end in some times the time that reading the
// disk takes. Made-up headers may lead each of them through all that follows, and there may be one in each
// sector. Where the allowance is used up, reads fail as they do before a bad sector. Real disks need about a
// tenth of it.
class cReadAllowance {
public:
    explicit cReadAllowance(uint64_t diskSize) : shared_(diskSize + kLeast) {}

    // Each file has some of its own, by its room up to the next header. So it can be read even when others
    // have used up the rest.
    void BeginFile(uint64_t place, uint64_t room);
    // A jump costs as much as the disk could read meanwhile.
    bool Take(uint64_t place, uint64_t length);

private:
    static constexpr uint64_t kLeast = 64 << 20;

    uint64_t shared_;
    uint64_t own_ = 0;
    uint64_t place_ = 0; // where the last read ended
};

// What the files of one scan share.
struct sScannedRange {
    const cIRawDetect &detector;
    uint64_t sectorCount;
    std::shared_ptr<cBaseIO> view; // begins with the range
    std::function<bool()> goesOn;  // reads fail once it says no
    cReadAllowance &allowance;
};

class cFoundFile {
public:
    cFoundFile(const sScannedRange &range, const cClaimedRanges &claimed, uint64_t headerSector);
    ~cFoundFile();

    const cExtentMap &GetExtents() const { return extents_; }
    uint64_t GetSize() const { return extents_.GetEnd(); }
    uint64_t GetSectorOf(uint64_t offset) const;
    bool IsMeasured() const { return isMeasured_; } // by its header, its text or its content
    // Its content; the stream is good until the file changes.
    cFileIOTarget &Read();

    // Its content says that it is no longer than this.
    void CutTo(uint64_t size);
    // These give back what ExtendOverHeaders took, all of it or up to the next header behind that place.
    void ReturnTo(uint64_t size) { Truncate(size); }
    void ReturnToHeaderBehind(uint64_t offset);
    // A file that nothing has measured ends where there are only zeros left up to the next header, or so many
    // bytes behind that.
    void DropZerosBeforeHeader();
    void KeepZeros(uint64_t most) { keptZeros_ = most; }
    // Takes what is missing of the size from behind its end, whatever headers stand there.
    void ExtendAroundClaims(uint64_t size);
    void ExtendOverClaims(uint64_t size);
    // The same, but only from what belongs to no other file.
    void ExtendUpToHeader(uint64_t size);
    // Up to the next sector that is claimed, for a look at what its structure says of the rest.
    void ExtendOverHeaders();

    // The type of the header that ends it; 0 when there is none, or when that belongs to another file.
    uint32_t GetNextType() const;
    // That header was a part of it, as a preview is: it goes on to the one after.
    void JoinNext();

private:
    class cReader;

    void Truncate(uint64_t size);
    // The first sector behind its last byte.
    uint64_t GetEndSector() const { return GetSectorOf(GetSize() - 1) + 1; }
    // Or the end of the range.
    uint64_t FindHeaderBehind(uint64_t sector) const;
    void Append(uint64_t sector, uint64_t endSector, uint64_t length, const cRunMap *textRuns = nullptr);

    const sScannedRange &range_;
    const cClaimedRanges &claimed_;
    uint64_t nextHeader_ = 0; // or the end of the range
    bool isMeasured_ = false;
    uint64_t keptZeros_ = 0;
    cExtentMap extents_;
    std::unique_ptr<cReader> reader_;
};

} // namespace tessaro::raw_scan
