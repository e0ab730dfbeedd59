// What formatting blanks at both ends of a volume, so that no tool takes it for what it was before. The
// volume may count these places as free.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "storage/fs_type.h"

#include <array>

namespace tessaro {

std::array<sExtent, 2> GetBlankedEnds(eFsType type, uint64_t volumeSize);

} // namespace tessaro
