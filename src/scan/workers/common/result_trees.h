// The trees of objects that workers hand over as their results.

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/store/virtual_rfs.h"

#include <memory>

namespace tessaro {

// An empty one, whose 8-bit names are in that code page. Null when the scanned range cannot be opened once
// more.
std::unique_ptr<cVirtualRFS> MakeResultTree(sPartRecord &source, eFsType type, uint64_t rootId,
                                            int codePage = kUtf8CodePage);
// What the result of a mounted volume begins with: the tree that the worker took over, or a copy of it that
// is not linked yet. Null as above.
std::unique_ptr<cVirtualRFS> TakeImportedTree(std::unique_ptr<cVirtualRFS> &tree, eImported imported);

} // namespace tessaro
