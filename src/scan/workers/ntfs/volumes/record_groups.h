// The MFT records that stand in no known table, in groups that follow each other on the disk and in number:
// pieces of older or lost tables.

#pragma once

#include "scan/workers/ntfs/found/found_record.h"
#include "scan/workers/ntfs/volumes/volume.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro::ntfs_scan {

struct sRecordGroup {
    uint32_t first; // records
    uint32_t end;
    uint64_t tablePosition; // the byte where record 0 would be if the group stood in the table's first piece
    uint64_t changed;       // when any of them was changed last, in the units of Windows
    uint32_t clusterSize;   // 0 when none of them tells
    std::optional<sShape> proven = {}; // of its volume, when the content of its files has told

    bool CanBeginAt(uint64_t start) const { return !proven || proven->start == start; }
    // Records that were written before the volume was formatted, or tell of other clusters, are of another.
    bool CanBelongTo(const sVolumeCandidate &volume) const
    {
        const bool isOlder = volume.formatted != 0 && changed < volume.formatted + kSecond;
        return !isOlder && (clusterSize == 0 || clusterSize == volume.clusterSize);
    }
};

// A table that Windows 2000 began and a later one went on with has records of both kinds. Gives those that do
// not know their number the one that follows from their neighbours.
void NumberOldRecords(cFoundRecords &records);

// Of all records that have a number and no volume yet, in the order of the disk.
std::vector<sRecordGroup> CollectGroups(const cFoundRecords &records);

} // namespace tessaro::ntfs_scan
