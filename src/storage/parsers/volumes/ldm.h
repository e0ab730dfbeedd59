#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

extern const sPartFormat kLdmFormat;

class cQRNLStorageManager;

// Every disk of a group has a copy of the database. Finds the partitions whose records a disk has lost.
void ReadDynamicDisksByOtherDisks(cQRNLStorageManager &storages);

} // namespace tessaro
