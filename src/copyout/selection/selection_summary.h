// Counts what a copy will take.

#pragma once

#include "copyout/selection/copy_selection.h"

namespace tessaro {

// Walks the file system from its root, as a copy with this filter does, and answers how many files it has
// added. Ends early when the caller's job is asked to stop.
uint64_t AddToSummary(cVFS &fileSystem, cFileCopyFilter &filter, sCopySelectionSummary &summary);

} // namespace tessaro
