// Knows the sectors of an exFAT volume without being told that they are there.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

// Whether all of the sector's 16 entries fit together: known types, and the sets that are in use in their
// order. A sector may begin and end inside a set. No file is larger than `mostBytes`.
bool IsExFatDirSector(cByteView sector, uint64_t mostBytes);

inline bool BeginsExFatFat(cByteView sector) { return sector.U64(0) == 0xFFFFFFFF'FFFFFFF8; }

// The table of capital letters, in which the first characters stand for themselves.
bool BeginsUpCaseTable(cByteView sector);

} // namespace tessaro
