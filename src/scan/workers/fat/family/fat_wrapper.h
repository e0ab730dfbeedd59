// The chains of a volume that a scan has found: its FAT may be damaged, have lost one of its two copies, or
// not be known at all.

#pragma once

#include "scan/workers/fat/family/volume.h"

#include <memory>
#include <optional>
#include <vector>

namespace tessaro::fat_scan {

struct sChain {
    cClusterRuns runs{};
    uint64_t length = 0;   // in clusters
    bool hasEnded = false; // with an end mark
};

class cFATWrapper {
public:
    // The chains of a mounted volume are those that its reader sees.
    cFATWrapper(std::shared_ptr<cBaseIO> disk, const sVolumeRec &volume);

    // 0 when nothing is known: the cluster is free, or its entry is unreadable or makes no sense.
    uint32_t GetNext(uint32_t cluster);
    bool IsEndOfChain(uint32_t entry) const;
    // Up to so many clusters, none of them free, and none twice.
    sChain Follow(uint32_t first, uint64_t mostClusters);

    // How many bits a map of the clusters needs: those behind the end of the disk are left out.
    uint64_t GetMapSize() const { return visited_.GetSize(); }

private:
    // Entries of both copies, picked.
    struct sPiece {
        uint32_t number = UINT32_MAX;
        std::vector<uint32_t> entries;
    };

    std::vector<uint32_t> ReadPiece(uint64_t fatStart, uint32_t number) const;
    uint32_t PickFATEntry(uint32_t cluster, uint32_t a, uint32_t b) const;

    std::shared_ptr<cBaseIO> disk_;
    sVolumeGeometry geometry_;
    sClusterLayout layout_;
    std::optional<cClusterChains> mounted_;
    std::vector<sPiece> cache_; // a piece has one place in it
    cBitMap visited_;
};

} // namespace tessaro::fat_scan
