// Volumes without a boot sector. A folder of exFAT does not tell its own cluster, so their shape is tried
// out.
//
// With the root: it names the cluster of the up-case table, and formatters put the root right behind
// that. Each cluster size then gives one place for cluster 2, and the size is taken for which most things
// fit.
//
// Without it: each entry of a subfolder may mean any of the folders that were seen, and votes for the place
// of cluster 2 that would follow. The files decide among the places with the most votes.

#pragma once

#include "scan/workers/fat/family/volume_builder.h"

#include <set>

namespace tessaro::exfat_scan {

// The sectors with which these things begin.
struct sLandmarks {
    std::set<uint64_t> fats;
    std::set<uint64_t> upCaseTables;
};

bool BeginsRoot(cByteView sector);

// Of a volume whose root is lost.
fat_scan::sVolumeGeometry MakeGeometry(fat_scan::sShape shape, fat_scan::sBuildContext &context,
                                       const sLandmarks &landmarks, uint64_t sourceSectors);

// `onVolume` hears of each one that is added, and lets it take the sectors that its root leads to.
void FindVolumes(fat_scan::sBuildContext &context, const sLandmarks &landmarks, uint64_t sourceSectors,
                 fat_scan::cVolumes &volumes, const fat_scan::cOnVolume &onVolume,
                 cProgressNotifyTarget &progress);

} // namespace tessaro::exfat_scan
