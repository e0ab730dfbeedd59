// A lost NTFS volume: where it lies, what shape it has, and what was made of it.

#pragma once

#include "base/text/text.h"
#include "fs/core/reading/extent_map.h"
#include "io/base_io.h"
#include "scan/core/scan_result.h"
#include "scan/workers/ntfs/found/found_record.h"

#include <algorithm>
#include <cstdint>
#include <set>
#include <unordered_map>
#include <vector>

namespace tessaro::ntfs_scan {

constexpr uint64_t kSecond = 10'000'000; // in the units of Windows
constexpr size_t kMostVolumes = 250;     // more are only found on disks that were made to keep us busy
constexpr uint32_t kUsualClusterSize = 4096;

// The evidence for a volume. The number is the rating of its result; the larger, the weaker.
enum class eOrigin : uint32_t {
    Mounted = 0,
    Table = 1, // the first record of its master file table
    BootSector = 2,
    Indexes = 3,    // the places of its folders' indexes
    UsualStart = 4, // where partitions mostly begin
};

struct sLostFolder {
    uint64_t reference;
    uint64_t id;
};

struct sVersion {
    uint64_t id;
    uint64_t version;
};

// What tells where each cluster of a volume lies.
struct sShape {
    uint64_t start; // sectors from the first one of the range; wraps around when it lies before
    uint32_t clusterSize;

    uint64_t SectorOf(uint64_t cluster) const { return start + cluster * (clusterSize / kBlockSize); }
    auto operator<=>(const sShape &) const = default;
};

struct sVolumeCandidate {
    static constexpr uint64_t kUnknownSize = sScanResultEntry::kUnknownSize;

    eOrigin origin = eOrigin::Indexes;
    uint64_t score = 0;
    uint64_t start = 0; // see sShape
    uint64_t sectorCount = kUnknownSize;
    uint64_t ownSectors = kUnknownSize; // of a mounted one, whose count is that of its partition
    uint32_t clusterSize = 0;
    uint32_t recordSize = 0;
    _guardchar<char16_t> label = {};

    // When it was formatted and when it was formatted over, in the units of Windows: what was written earlier
    // or later belongs to other volumes that lay here. 0 and the last of times when that is not known.
    uint64_t formatted = 0;
    uint64_t replaced = UINT64_MAX;

    // Where its master file table lies on the range; holes where that is not known. Then records are known to
    // stand in it when their number goes with their place: for each piece of the table, the byte where record
    // 0 would be if it were part of that piece.
    cExtentMap table = {};
    std::set<uint64_t> tablePositions = {};

    sShape GetShape() const { return {start, clusterSize}; }
    // Whether the sector may be one of the volume's, in a range of so many.
    bool CanHold(uint64_t sector, uint64_t rangeSectors) const
    {
        return sector - start < std::min({sectorCount, ownSectors, rangeSectors - start}) &&
               static_cast<int64_t>(start) <= static_cast<int64_t>(sector);
    }
    // The byte of the range where a cluster begins; kSparse for data that lies nowhere. What lies before the
    // range cannot be read, and gets a place that cannot either.
    int64_t PlaceOf(int64_t cluster) const
    {
        constexpr uint64_t kOutside = cExtentMap::kLongest / 2;
        const uint64_t place = start * kBlockSize + static_cast<uint64_t>(cluster) * clusterSize;
        return cluster == kSparse ? kSparse : static_cast<int64_t>(std::min(place, kOutside));
    }
    void AddTablePositions()
    {
        for (const sExtent &piece : table.GetExtents())
            tablePositions.insert(static_cast<uint64_t>(piece.volumeOffset) - piece.fileOffset);
    }
    bool HasTable() const { return origin == eOrigin::Mounted || table.GetEnd() != 0; }

    // --- What was made of it

    // Which object is the folder that a reference means. One with sequence number 0 stands for any.
    std::unordered_map<uint64_t, uint64_t> folders = {};
    // Folders whose records are lost, and which are known only as parents.
    std::vector<sLostFolder> lostFolders = {};
    // How new the records are of which the files were made: of those in the table by number, when somebody
    // wanted to know, and of the others.
    std::vector<sVersion> tableVersions = {};
    std::unordered_map<uint64_t, uint64_t> versions = {};
};

} // namespace tessaro::ntfs_scan
