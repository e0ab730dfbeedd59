// Which volumes there were, and where they began: by the volume headers and the header nodes that were seen.

#pragma once

#include "scan/workers/hfs/notes.h"

namespace tessaro::hfs_scan {

// How strong the evidence for a volume is; the smaller, the stronger.
namespace rank {
constexpr int32_t kMounted = 0;
constexpr int32_t kHeaderAndCatalog = 1; // the catalog begins where a volume header says
constexpr int32_t kLikely = 2;           // it begins elsewhere, or the header stands where Macs have theirs
constexpr int32_t kLoneHeader = 3;
constexpr int32_t kLeavesOnly = 10; // it begins where its files say
constexpr int32_t kUnplaced = 11;   // they do not say; they are known, but not where their data lies
} // namespace rank

// Places are sectors of the source.
struct sVolumeRec {
    sHfsBlocks GetBlocks() const;
    int64_t GetEnd() const { return start + size; }

    int64_t start = 0;         // may lie before the source
    int64_t catalogOffset = 0; // from the start
    int64_t size = 0;
    uint32_t blockSize = 0;
    uint32_t nodeSize = 0; // of the catalog
    uint32_t treeAttributes = 0;
    int32_t rank = 0;
    cHeaderSector header = {}; // says where the trees lie; zeros for a volume that was not found by one
};

// Adds to the volumes that are known. The source is the range of the disk that was scanned.
void FindVolumes(const cNotes &notes, const sPartRecord &source, std::vector<sVolumeRec> &volumes);

} // namespace tessaro::hfs_scan
