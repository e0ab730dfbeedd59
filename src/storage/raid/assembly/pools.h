#pragma once

#include "storage/storage_manager.h"

namespace tessaro {

// Lists each ZFS pool and Btrfs volume of several disks as one item, as far as enough of its disks are there.
// Answers how many are new.
int JoinPools(cQRNLStorageManager &storages);

} // namespace tessaro
