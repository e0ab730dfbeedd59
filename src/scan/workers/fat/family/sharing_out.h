// Gives each folder sector that no live folder uses to one volume, or to none. Clusters mean something only
// on their own volume: on another one the same entries would name foreign data.

#pragma once

#include "scan/workers/fat/family/volume_builder.h"

#include <span>

namespace tessaro::fat_scan {

// Sectors that follow each other and may be of one folder, from this one on: none is used, and none but the
// first is a head.
cFolderSectors::cRange GetStretch(cFolderSectors::cList::iterator first, sBuildContext &context);
std::vector<sDirEntry> ReadStretch(const cFolderSectors::cRange &stretch, const cFolderFormat &format);

// A head goes to the volume in which it has the cluster that it names. Other sectors go where their entries
// fit best, and of equal volumes to the one whose folders lie nearest before them. False when asked to stop.
bool ShareOutSectors(std::span<cVolumeBuilder *const> builders, sBuildContext &context,
                     cProgressNotifyTarget &progress);

} // namespace tessaro::fat_scan
