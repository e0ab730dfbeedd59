// What formatting writes over at both ends of a partition, mostly with zeros, so that no tool takes the new
// volume for what was there before. The volume may count these places as free.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "storage/fs_type.h"

#include <array>

namespace tessaro {

std::array<sExtent, 2> GetBlankedEnds(eFsType type, uint64_t volumeSize);

} // namespace tessaro
