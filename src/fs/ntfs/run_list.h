// Where an attribute lies that has its own clusters: runs, each a byte with the sizes of two numbers, low
// nibble the first, then the numbers:
//
//   21 18 34 56   0x18 clusters, 0x5634 clusters behind the start of the run before
//   01 08         8 clusters that lie nowhere and read as zeros
//   00            the end
//
// Both numbers have a sign.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "fs/ntfs/mft_record.h"

#include <cstdint>
#include <vector>

namespace tessaro {

// Of a volume or a file. Windows stops at 2^32; the bytes of so many still fit into 62 bits.
constexpr uint64_t kMostNtfsClusters = uint64_t{1} << 40;

struct sNtfsRun {
    uint64_t vcn = 0;          // its first cluster, counted in the attribute
    uint64_t length = 0;       // in clusters
    int64_t cluster = kSparse; // where it lies on the volume
};

// The runs of a fragment that begins with this cluster take the place of what stands there. False, and no
// runs at all, when their list is damaged.
bool DecodeNtfsRunList(cByteView list, uint64_t firstVcn, std::vector<sNtfsRun> &runs);
inline bool DecodeNtfsRunList(const cNtfsAttribute &fragment, std::vector<sNtfsRun> &runs)
{
    return DecodeNtfsRunList(fragment.GetRunList(), fragment.GetFirstVcn(), runs);
}

// Adds the runs of a fragment to those of a file in which the attribute's data begins at `start`. False when
// their list is damaged or they lie on others.
bool AppendNtfsRuns(const cNtfsAttribute &fragment, uint32_t clusterSize, uint64_t start, cExtentMap &file);

// Makes a hole of the data that was never written, though it has clusters. The attribute's data begins at
// `start`; the unit in which written data is compressed stays whole.
void CutNtfsRunsAtWritten(uint64_t start, uint64_t written, uint64_t size, uint64_t unitSize,
                          cExtentMap &file);

} // namespace tessaro
