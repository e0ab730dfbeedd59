#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// Adds a member for each array of the disk.
void ReadSiliconImageMetadata(const sPartStart &root, cPartTreeBuilder &builder);

} // namespace tessaro
