// The volume of a folder that is all that is left of it, as of a camera's card whose start is overwritten.
//
// A folder gets a cluster when it is made and whenever it is full, so that cluster lies right before or
// behind one of its first files. With a cluster size, each such guess says where cluster 2 lies; it counts
// when the files are seen to be there. That fails where neither their types nor their endings show.

#pragma once

#include "scan/workers/fat/family/volume_builder.h"

#include <functional>

namespace tessaro::fat_scan {

// For the folder sectors whose files none of the volumes bears out. `onShape` may add to the volumes.
void FindVolumesOfLoneFolders(sBuildContext &context, const cVolumes &volumes,
                              const std::function<void(sShape)> &onShape, cProgressNotifyTarget &progress);

} // namespace tessaro::fat_scan
