#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// True when the start of the disk is data of an array; the members are added in any case.
bool ReadSiliconImageMetadata(const sPartStart &root, cPartTreeBuilder &builder);

} // namespace tessaro
