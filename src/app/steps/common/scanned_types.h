#pragma once

#include "storage/fs_type.h"

namespace tessaro {

// Whether only the wizard for Linux and Mac disks scans for such file systems. The other one does without
// them.
bool IsScannedOnlyForAllDisks(eFsType type);

} // namespace tessaro
