// The boot sector of a volume; a copy stands in the partition's last sector.
//
//   3   8    "NTFS    "
//   11  u16  bytes in a sector
//   13  u8   sectors in a cluster; from 0xF4 on, 2 to the power of the number's distance from 256
//   40  u64  sectors of the volume
//   48  u64  cluster of the master file table; at 56 that of the mirror of its first records
//   64  i8   clusters in a record of the table; below 0, the record has 2 to that power of bytes
//   72  u64  serial number

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <optional>

namespace tessaro {

struct sNtfsGeometry {
    uint32_t clusterSize = 0;
    uint32_t recordSize = 0;
    uint64_t clusterCount = 0;
    uint64_t mftOffset = 0;    // bytes from the volume's first
    uint64_t mirrorOffset = 0; // of the table's first records; 0 when it is not known
    // These two make the volume's identity.
    uint64_t sectorCount = 0;
    uint64_t serialNumber = 0;
};

std::optional<sNtfsGeometry> ReadNtfsBootSector(cByteView sector);

// Whether a volume can have clusters and MFT records of these sizes.
bool IsNtfsClusterSize(uint64_t size);
bool AreNtfsSizes(uint64_t clusterSize, uint64_t recordSize);

// The geometry of a volume that has lost its boot sectors and takes the whole partition.
std::optional<sNtfsGeometry> MakeNtfsGeometry(uint64_t clusterSize, uint64_t recordSize, uint64_t mftOffset,
                                              uint64_t partitionSectors);

// Where Windows puts the master file table of all but small volumes, and where Linux does.
constexpr uint64_t kUsualNtfsMftOffsets[] = {uint64_t{3} << 30, 16384};

// The geometry that the first two MFT records give, read at that offset. Nothing when they are not $MFT and
// $MFTMirr.
std::optional<sNtfsGeometry> InferNtfsGeometry(cByteView firstRecords, uint64_t mftOffset,
                                               uint64_t partitionSectors);

} // namespace tessaro
