// The two devices of a Fusion drive, a fast and a slow one, which the assembly joins one behind the other.

#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

bool DetectAPFSFusion(const sPartStart &start);

} // namespace tessaro
