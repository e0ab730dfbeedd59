// Cluster chains of FAT12, FAT16, FAT32 and exFAT.
//
// A file allocation table has an entry for each cluster. It holds the number of the cluster that follows in
// the same file, 0 for a free cluster, or an end mark. Its first two entries belong to no cluster: clusters
// are counted from 2.
//
//   FAT12   the bytes 34 12 56 are the entries 234 and 561
//   FAT16   16 bits, little-endian
//   FAT32   32 bits, of which the upper 4 mean nothing
//   exFAT   32 bits
//
// All positions are bytes from the volume's first one. Nothing here needs a mounted file system.

#pragma once

#include "base/bit_map.h"
#include "fs/core/reading/extent_map.h"
#include "io/base_io.h"

#include <array>
#include <cstdint>
#include <memory>
#include <set>

namespace tessaro {

constexpr uint32_t kFirstCluster = 2;

struct sClusterLayout {
    int entryBits = 0; // that mean something: 12, 16, 28 or 32
    uint64_t fatStart = 0;
    uint64_t fatSize = 0; // of one copy; the next one follows it
    uint32_t fatCount = 1;
    uint32_t firstFat = 0;  // the copy that counts, unless it is damaged
    uint64_t dataStart = 0; // where the first cluster lies
    uint32_t clusterSize = 0;
    uint32_t clusterCount = 0;

    // A FAT comes in pieces that end between two entries.
    uint32_t GetPieceSize() const { return entryBits == 12 ? 3 * kBlockSize : kBlockSize; }
    uint32_t GetEntriesPerPiece() const { return entryBits == 12 ? 1024 : entryBits == 16 ? 256 : 128; }
    // This entry and those above it end a chain.
    uint32_t GetEndMark() const { return entryBits == 32 ? UINT32_MAX : (1u << entryBits) - 8; }
    bool HasCluster(uint32_t cluster) const
    {
        return cluster >= kFirstCluster && cluster - kFirstCluster < clusterCount;
    }
    uint64_t PositionOf(uint32_t cluster) const
    {
        return dataStart + uint64_t{cluster - kFirstCluster} * clusterSize;
    }
    uint64_t GetCapacity() const { return uint64_t{clusterCount} * clusterSize; }
};

// An entry of some pieces of a FAT.
uint32_t FatEntryAt(cByteView pieces, int entryBits, uint32_t index);

struct sClusterChain {
    cExtentMap extents{};
    bool isWhole = false; // false when the chain breaks off before its end, or runs into itself
    // The cluster that comes next but has no entry in the FAT: it is free, or a sector of the FAT is lost.
    uint32_t unlisted = 0;
};

class cClusterChains {
public:
    static constexpr uint64_t kToTheEnd = UINT64_MAX;

    cClusterChains() = default;
    cClusterChains(std::shared_ptr<cBaseIO> volume, const sClusterLayout &layout);

    const sClusterLayout &GetLayout() const { return layout_; }

    // 0 when the cluster is free, its entry cannot be read, or there is no such cluster. Where a volume has
    // two FATs, the second one answers for what the first has lost.
    uint32_t ReadFatEntry(uint32_t cluster);

    // Where so many bytes of a file lie that begins with this cluster. A chain may end before them.
    sClusterChain Follow(uint32_t first, uint64_t length = kToTheEnd);

private:
    using cPiece = std::array<uint8_t, 3 * kBlockSize>;
    static constexpr uint32_t kNone = UINT32_MAX;

    bool LoadPiece(uint32_t number);
    enum class eWorth { Empty, Nonsense, Sound };
    eWorth Judge(const cPiece &piece, uint32_t number) const;

    std::shared_ptr<cBaseIO> volume_;
    sClusterLayout layout_;
    std::set<uint64_t> lostSectors_; // of the FATs, by position: a disk may take seconds to fail once more
    cPiece piece_;
    uint32_t loadedPiece_ = kNone;
    cBitMap visited_; // by the chain that is being followed
    bool isMarking_ = false;
};

} // namespace tessaro
