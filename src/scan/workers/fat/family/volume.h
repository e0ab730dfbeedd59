// What is known of a FAT or exFAT volume before its tree is built.
//
// Positions are sectors of 512 bytes from the first one of the scanned range. A volume may begin before the
// range: then they have wrapped around.

#pragma once

#include "base/rounding.h"
#include "fs/fat/cluster_chains.h"
#include "scan/workers/fat/family/dir_entries.h"

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <vector>

namespace tessaro::fat_scan {

constexpr uint64_t kNoSector = UINT64_MAX;
// Windows clears the upper half of a first cluster when it deletes from FAT32. So the cluster that an entry
// names and the real one lie a multiple of this apart.
constexpr uint32_t kUpperHalfStep = 0x10000;

struct sClusterRun {
    uint64_t first = 0;
    uint64_t count = 0;
};
using cClusterRuns = std::vector<sClusterRun>;

// Joins the run with the last one where it continues that.
void AppendClusters(cClusterRuns &runs, sClusterRun run);
uint64_t CountClusters(std::span<const sClusterRun> runs);

// Where the clusters of a volume lie.
struct sShape {
    uint64_t dataStart = 0;
    uint32_t clusterSectors = 1;

    auto operator<=>(const sShape &) const = default;
};

struct sVolumeGeometry {
    int entryBits = 0; // as in sClusterLayout
    uint64_t fat1 = kNoSector;
    uint64_t fat2 = kNoSector;
    uint32_t fatSize = 0;
    uint32_t firstFat = 0; // as in sClusterLayout
    uint64_t dataStart = 0;
    uint32_t clusterSize = kBlockSize; // bytes
    uint32_t clusterCount = 0;
    uint32_t rootCluster = 0; // 0 when the root is lost, or lies before the clusters as on FAT12 and FAT16

    // Of a volume with this layout whose boot sector is `firstSector`.
    static sVolumeGeometry From(const sClusterLayout &layout, uint32_t rootCluster, uint64_t firstSector);

    bool HasFat() const { return fat1 != kNoSector; }
    uint64_t GetFatsEnd() const { return (fat2 == kNoSector ? fat1 : fat2) + fatSize; }
    bool HasRootArea() const { return entryBits <= 16; }
    // Objects are known by their first cluster, and there is no cluster 1.
    uint32_t GetRootId() const { return rootCluster >= kFirstCluster ? rootCluster : 1; }

    uint32_t GetClusterSectors() const { return clusterSize / kBlockSize; }
    uint64_t GetSectorCount() const { return uint64_t{clusterCount} * GetClusterSectors(); }
    uint64_t CountClusters(uint64_t bytes) const { return DivideUp(bytes, clusterSize); }
    bool HasCluster(uint64_t cluster) const { return cluster - kFirstCluster < clusterCount; }
    uint64_t SectorOf(uint64_t cluster) const
    {
        return dataStart + (cluster - kFirstCluster) * GetClusterSectors();
    }
    // 0 for a sector outside the clusters.
    uint32_t ClusterAt(uint64_t sector) const;
    bool BeginsCluster(uint64_t sector) const
    {
        return ClusterAt(sector) != 0 && (sector - dataStart) % GetClusterSectors() == 0;
    }
    // Corrects a volume that was taken to begin at the copy of its boot sector.
    sVolumeGeometry MovedBack(uint64_t sectors) const;
    // Ends the clusters before this sector.
    void EndBefore(uint64_t sector);
    // As far as they lie in the range, and up to so many bytes. What they lack of those is lost.
    cExtentMap ToExtents(std::span<const sClusterRun> runs, uint64_t size) const;
};

// How a volume became known. It is the rating of its result, and a saved scan holds the number.
enum class eOrigin : uint8_t {
    Mounted = 0,
    BootSector = 1,
    Inferred = 2,
    Subfolders = 3, // of exFAT: inferred without its root
};

struct sVolumeRec {
    sVolumeGeometry geometry;
    eOrigin origin = eOrigin::Inferred;
    _guardchar<char16_t> label{};
    // What the import leaves for the rebuild.
    cExtentMap folderRuns{};
    cDeferredEntries deferred{};

    // Whether nothing tells where it ends.
    bool IsOpenEnded() const
    {
        return origin == eOrigin::Subfolders || (origin == eOrigin::Inferred && !geometry.HasFat());
    }
};

// By the sector of the boot sector; an inferred volume has one shortly before the first thing known of it.
using cVolumes = std::map<uint64_t, sVolumeRec>;

// Builds the live tree of a volume that was inferred, so that its sectors are used.
using cOnVolume = std::function<void(cVolumes::iterator)>;

// Adds an inferred volume, unless a known one has its clusters at the same places.
void AddNewVolume(cVolumes &volumes, const sVolumeGeometry &geometry, eOrigin origin,
                  const cOnVolume &onVolume);

} // namespace tessaro::fat_scan
