// Counts what a copy will take.

#pragma once

#include "copyout/selection/copy_selection.h"

namespace tessaro {

// Walks the dataset as its copy will, notes its links in it, and answers how many files it has added to the
// summary. Ends early when the caller's job is asked to stop.
uint64_t AddToSummary(sCopyDataset &dataset, sCopySelectionSummary &summary);

} // namespace tessaro
