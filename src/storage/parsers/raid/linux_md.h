#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

extern const sPartFormat kLinuxMdFormat;

// For a storage that a partition table has taken. The table may be the first block of an array over whole
// disks, or left from before the array was made.
void ReadMDMemberBesideTable(const sPartStart &root, cPartTreeBuilder &builder);

} // namespace tessaro
