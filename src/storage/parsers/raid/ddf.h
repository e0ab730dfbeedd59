#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// Big-endian as the standard has it, and little-endian. True when the start of the disk is data of an array,
// and no partition table of the disk; the members are added in any case.
bool ReadDDFAnchor(const sPartStart &root, cPartTreeBuilder &builder);
bool ReadDDFAnchorSwapped(const sPartStart &root, cPartTreeBuilder &builder);

} // namespace tessaro
