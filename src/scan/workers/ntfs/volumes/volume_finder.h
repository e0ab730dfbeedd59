// Tells the volumes apart to which the found structures belong, and gives each record to one of them.
//
// There may be several, of different times, one over the other. What tells:
//
//   tables.h          Some describe themselves: by the first record of their MFT, or by a boot sector.
//   record_groups.h   The records that stand in no known table come in groups;
//   group_owners.h    each goes to the volume that it fits best, or tells of one that is not known yet.
//   content_proof.h   Where little more than an MFT is left, the content of its files tells where it belongs.

#pragma once

#include "base/job.h"
#include "scan/core/scan_settings.h"
#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/volume.h"
#include "storage/part_record.h"

#include <vector>

namespace tessaro::ntfs_scan {

// Adds the volumes to the mounted one, if there is one. The file types may be null: they are one of several
// ways to place a piece without any folder. False when nobody wants the result any more.
bool FindVolumes(cFoundStructures &found, const sPartRecord &source, const cFileByTypeInfoProvider *fileTypes,
                 std::vector<sVolumeCandidate> &volumes, cProgressNotifyTarget &progress);

} // namespace tessaro::ntfs_scan
