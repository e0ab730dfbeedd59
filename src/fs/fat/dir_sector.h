// Knows the entries of a FAT folder without being told that they are there: in raw sectors, and in a folder
// whose chain may lead anywhere.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

// Whether all of the sector's 16 entries fit together: characters that names may have, dates that a calendar
// has, the pieces of long names in their order. At least one must be a file, a folder or a label, so the
// sector behind a folder's last entry is none.
bool IsFatDirSector(cByteView sector);
// Whether it holds 16 pieces of one very long name, and so no file.
bool IsFatNameSector(cByteView sector);

// Rules out nearly all other sectors for both, by their first bytes.
inline bool MayBeFatDirSector(cByteView sector)
{
    const uint8_t attributes = sector.U8(11);
    return sector.U8(0) != 0 && attributes < 0x40 &&
           ((attributes & 0x08) != 0 || sector.U8(21) < 0x10 || sector.U8(0) == '.');
}

} // namespace tessaro
