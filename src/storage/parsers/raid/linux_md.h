#pragma once

#include "storage/parsers/raid/member.h"

namespace tessaro {

extern const sPartFormat kLinuxMdFormat;

// For what a partition table or a volume manager has taken. The table may be the first block of an array over
// whole disks; and it, or the volume, may be left from before the array was made.
void ReadMDMemberBesideTable(const sPartStart &start, cPartTreeBuilder &builder);

// The disks and partitions that may have that place in the array of another member, because they have lost
// the superblock that would tell: all that do not hold anything of an array, and are large enough. Only their
// contents can show whether one is.
std::vector<sSupposedMember> FindMDMembersByAnother(const sPartRecord &member, uint32_t place,
                                                    cQRNLStorageManager &storages);

} // namespace tessaro
