// The parts of a saved scan that FAT and exFAT write alike.

#pragma once

#include "scan/store/scan_state.h"
#include "scan/workers/fat/family/folder_format.h"
#include "scan/workers/fat/family/folder_sectors.h"

#include <array>
#include <functional>

namespace tessaro::fat_scan {

// All that an entry can have.
constexpr uint16_t kEntryFlags = vrfs_flag::kDeleted | vrfs_flag::kHidden | vrfs_flag::kSystem;
inline uint8_t DosAttributesOf(uint64_t flags, bool isFolder)
{
    return ((flags & vrfs_flag::kHidden) != 0 ? 0x02 : 0) | ((flags & vrfs_flag::kSystem) != 0 ? 0x04 : 0) |
           (isFolder ? 0x10 : 0);
}

// Their number u64; then for each its offset in the file, its place and its length, all u64.
void WriteRuns(const cExtentMap &runs, cScanStateWriter &out);
bool ReadRuns(cScanStateReader &in, cExtentMap &runs);

// The volumes by their first cluster, which follows from the volumes themselves: their number u32; then for
// each its sector u64, and records of 16 bytes behind their number u64.
bool SkipDataStarts(cScanStateReader &in);

// Whether a volume that was loaded can be calculated with.
bool IsPossibleVolume(const sVolumeRec &volume);

// Sectors that follow each other; a head begins a new run.
using cSectorRun = std::ranges::subrange<cFolderSectors::cList::const_iterator>;
std::vector<cSectorRun> GetSectorRuns(const cFolderSectors &sectors, const cFolderFormat &format);

// The number of sectors u32, twice; then 16 entries for each. `write` gets those behind the end as well.
void WriteSectorRun(const cSectorRun &run, cScanStateWriter &out,
                    const std::function<void(cByteView entry)> &write);

// Where an entry is made anew of what was saved of it.
class cEntryBytes {
public:
    explicit cEntryBytes(std::span<uint8_t> bytes) : bytes_(bytes) {}

    void Number(size_t at, uint64_t value, size_t width);
    // As far as they have room.
    void Bytes(size_t at, cByteView bytes);
    cByteView Get() const { return bytes_; }

private:
    std::span<uint8_t> bytes_;
};

using cSectorBytes = std::array<uint8_t, kBlockSize>;
// `read` fills one entry, or answers false; `take` gets each sector and its place in the run.
bool ReadSectorRun(cScanStateReader &in, const std::function<bool(cEntryBytes entry)> &read,
                   const std::function<bool(uint32_t index, cSectorBytes &sector)> &take);

} // namespace tessaro::fat_scan
