// Two kinds of volume that are known by a signature, and hold no file system that could be mounted.

#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

bool DetectSwapSpace(const sPartStart &start);
bool DetectDroboVolume(const sPartStart &start);

} // namespace tessaro
