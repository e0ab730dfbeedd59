#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// True when the disk is a member of an array.
bool ReadRaidSDMetadata(const sPartStart &root, cPartTreeBuilder &builder);

} // namespace tessaro
