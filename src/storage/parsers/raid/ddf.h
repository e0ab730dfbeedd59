#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// Add a member for each array of the disk. Big-endian as the standard has it, and little-endian.
void ReadDDFAnchor(const sPartStart &root, cPartTreeBuilder &builder);
void ReadDDFAnchorSwapped(const sPartStart &root, cPartTreeBuilder &builder);

} // namespace tessaro
