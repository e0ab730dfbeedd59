// The boot sector of exFAT. Twelve sectors behind it lies a copy.
//
//   3     8    "EXFAT   "
//   80   u32   sector of the FAT
//   88   u32   sector of the first cluster
//   92   u32   number of clusters
//   96   u32   first cluster of the root
//   108  u8    sector size, as a power of two
//   109  u8    sectors per cluster, as a power of two

#pragma once

#include "fs/fat/cluster_chains.h"

#include <optional>

namespace tessaro {

struct sExFatLayout {
    sClusterLayout clusters;
    uint32_t rootCluster = 0;
    uint64_t backupStart = 0; // the copy of the boot sector
};

inline bool HasExFatName(cByteView block) { return block.Sub(3).StartsWith("EXFAT   "); }

// Nothing when the block is not the boot sector of an exFAT volume, or describes an impossible one.
std::optional<sExFatLayout> ReadExFatBootSector(cByteView block);

// From the backup boot sector. On a disk with larger sectors it lies farther from the start.
std::optional<sExFatLayout> ReadBackupExFatBootSector(cBaseIO &volume);

} // namespace tessaro
