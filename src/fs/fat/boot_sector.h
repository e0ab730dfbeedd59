// The boot sector of FAT12, FAT16 and FAT32, from which everything else on the volume is found.
//
//   offset      FAT12, FAT16               FAT32
//   11   u16    bytes per sector           the same
//   13   u8     sectors per cluster        the same
//   14   u16    sectors before the FATs    the same
//   16   u8     number of FATs             the same
//   17   u16    entries of the root        0
//   19   u16    sectors of the volume      0
//   22   u16    sectors per FAT            0
//   32   u32    sectors of the volume, where the 16 bits are 0
//   36   u32                               sectors per FAT
//   40   u8                                bit 7: one FAT alone is kept, the one that bits 0 to 3 tell
//   43   11     label
//   44   u32                               first cluster of the root
//   50   u16                               sector with a copy of this one, always 6
//   54   8      "FAT12   ", "FAT16   ",
//               blank, or the wrong one
//   71   11                                label
//   82   8                                 "FAT32   "
//
//   boot sector, reserved | FATs | root of FAT12 and FAT16 | clusters
//
// Fewer than 4085 clusters are FAT12, whatever the text says. But some devices format small cards as FAT16
// all the same, with a text that says so and a FAT that is large enough: then its entries tell.

#pragma once

#include "fs/fat/cluster_chains.h"

#include <optional>
#include <string>

namespace tessaro {

// Where everything on the volume lies, in bytes from its first one.
struct sFatLayout {
    sClusterLayout clusters;
    uint64_t rootStart = 0; // of FAT12 and FAT16
    uint32_t rootSize = 0;
    uint32_t rootCluster = 0; // of FAT32
    uint64_t backupStart = 0; // of FAT32: the copy of the boot sector
    std::string label;        // 11 bytes

    bool IsFat32() const { return clusters.entryBits == 28; }
};

// Nothing when the block is not the boot sector of a FAT volume, or describes an impossible one.
std::optional<sFatLayout> ReadFatBootSector(cByteView block);
// The same for the block that stands in this sector of the device, where the FAT can be asked too.
std::optional<sFatLayout> ReadFatBootSector(cByteView block, cBaseIO &device, uint64_t sector);

// Rules out nearly all other blocks, by their first bytes.
inline bool MayBeFatBootSector(cByteView block)
{
    return block.U8(11) == 0 && (block.U8(16) == 1 || block.U8(16) == 2);
}

// The layout by FAT32's copy. In larger sectors it lies farther from the start.
std::optional<sFatLayout> ReadBackupFatBootSector(cBaseIO &volume);

} // namespace tessaro
