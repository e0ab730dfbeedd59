// Whether a disk that has lost its metadata is the member that an array lacks. Only its contents can tell: a
// blank disk, a spare or one of another array may have lost as much.

#pragma once

#include "io/raid/raid_io.h"
#include "storage/fs_detector.h"
#include "storage/raid/soft_raid_info.h"

namespace tessaro {

// Where the others can do without the member, they have to agree with what it holds. Else volumes on the
// array have to list whole folders, and more of them than the member or the others alone would show. It errs
// on arrays that were never synchronised, or hold little, and leaves the disk out.
//
// The info is that of the supposed member.
bool HasContentsOfMember(const cRaidIO &array, const cPartSoftRAIDInfo &info,
                         const cFileSystemDetector &detector);

// Whether two disks or partitions of the same size are copies of one, perhaps from different times: from that
// block on they hold more that is alike than not. Disks of a mirror pass for copies, too.
bool AreCopies(const sPartRecord &one, const sPartRecord &other, uint64_t firstBlock);

} // namespace tessaro
