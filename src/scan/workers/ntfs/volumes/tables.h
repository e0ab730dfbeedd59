// Volumes that describe themselves.
//
//   The first record of an MFT says how large the clusters are and where all records stand; its place says
//   where the volume begins. The copy of it in the mirror says the same.
//
//   Of two tables that claim a place, the one that was formatted later has it.
//
//   Shadow copies keep old pieces of the MFT inside their volume. Such a table has the format time of that
//   volume, but neither a boot sector nor its folders' indexes where it says that they are.
//
//   A volume whose MFT has lost its first record is known by its boot sector, or the copy of that at its end.

#pragma once

#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/record_matcher.h"
#include "scan/workers/ntfs/volumes/volume.h"

#include <cstdint>
#include <vector>

namespace tessaro::ntfs_scan {

// Adds them to those that are known already. Records that stand in a table get its volume, and their number
// if they do not know it; all others have no volume afterwards.
void FindDescribedVolumes(cFoundStructures &found, const cRecordMatcher &matcher, uint64_t rangeSectors,
                          std::vector<sVolumeCandidate> &volumes);

// Takes what is not known yet of the volumes from their boot sectors and system files.
void ReadLabelsAndSizes(const cFoundStructures &found, std::vector<sVolumeCandidate> &volumes);

} // namespace tessaro::ntfs_scan
