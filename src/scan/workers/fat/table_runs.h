// The places where a FAT of one width seems to lie. A FAT is known by its first sector: the media byte, then
// entries of which one at least ends a chain or names the next cluster. It goes on for as long as no cluster
// is named twice.

#pragma once

#include "base/bit_map.h"
#include "base/containers/tree_map.h"
#include "scan/store/scan_state.h"

#include <cstdint>

namespace tessaro::fat_scan {

// Whether the first two entries are those of a FAT of this width.
bool BeginsLikeFat(cByteView sector, int entryBits);

class cTableRuns {
public:
    // 16 or 28.
    explicit cTableRuns(int entryBits) : entryBits_(entryBits) {}

    // In ascending order.
    void TrackFATSectors(cByteView sector, uint64_t position)
    {
        if (position == next_ || sector.U8(0) >= 0xF0)
            Examine(sector, position);
    }
    // The number of sectors, by the first one.
    const cTreeMap<uint64_t, uint32_t> &GetRuns() const { return runs_; }

    // The clusters that the last run has named: their number u64, then each in the width of an entry.
    void SaveValues(cScanStateWriter &out) const;
    bool LoadValues(cScanStateReader &in);
    // Their number u64, then first sector u64 and sectors u32.
    void SaveRuns(cScanStateWriter &out) const;
    bool LoadRuns(cScanStateReader &in);

private:
    uint32_t GetEntryBytes() const { return entryBits_ == 16 ? 2 : 4; }
    uint32_t GetEndMark() const { return (1u << entryBits_) - 8; }
    void Examine(cByteView sector, uint64_t position);
    bool IsStart(cByteView sector) const;
    bool AddValues(cByteView sector);
    bool AddValue(uint32_t value);

    const int entryBits_;
    cTreeMap<uint64_t, uint32_t> runs_;
    uint64_t next_ = UINT64_MAX; // the sector that would continue the last run
    cBitMap values_;
};

} // namespace tessaro::fat_scan
