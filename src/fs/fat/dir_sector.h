// Knows the entries of a FAT folder without being told that they are there: in raw sectors, and in a folder
// whose chain may lead anywhere.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

// Whether all of the sector's 16 entries fit together: characters that names may have, dates that a calendar
// has, the pieces of long names in their order. At least one must be a file, a folder or a label, so the
// sector behind a folder's last entry is none.
bool IsFatDirSector(cByteView sector);

} // namespace tessaro
