// Counts what a copy will take.

#pragma once

#include "copyout/selection/copy_selection.h"

namespace tessaro {

// Walks the dataset as its copy will, counts its files and links in it, and adds the files to the summary.
// Ends early when the caller's job is asked to stop.
void AddToSummary(sCopyDataset &dataset, sCopySelectionSummary &summary);

} // namespace tessaro
