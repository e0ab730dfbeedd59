#include "fs/ntfs/boot_sector.h"

#include "fs/ntfs/mft_record.h"
#include "fs/ntfs/run_list.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

// In sectors; 0 when the code has no meaning.
uint32_t DecodeClusterSize(uint8_t code)
{
    if (code >= 0xF4 && code <= 0xF8)
        return 1u << (256 - code);
    return std::has_single_bit(code) ? code : 0;
}

uint64_t DecodeRecordSize(int8_t code, uint64_t clusterSize)
{
    if (code >= 0)
        return clusterSize * static_cast<uint64_t>(code);
    return code >= -16 ? uint64_t{1} << -code : 0;
}

} // namespace

bool IsNtfsClusterSize(uint64_t size) { return std::has_single_bit(size) && size >= 512 && size <= 2 << 20; }

bool AreNtfsSizes(uint64_t clusterSize, uint64_t recordSize)
{
    return IsNtfsClusterSize(clusterSize) && recordSize != 0 && recordSize % 512 == 0 &&
           recordSize <= cNtfsMftRecord::kLargest;
}

std::optional<sNtfsGeometry> ReadNtfsBootSector(cByteView sector)
{
    const uint32_t sectorsInCluster = DecodeClusterSize(sector.U8(13));
    const uint64_t clusterSize = uint64_t{sector.U16(11)} * sectorsInCluster;
    const uint64_t recordSize = DecodeRecordSize(static_cast<int8_t>(sector.U8(64)), clusterSize);
    const uint64_t sectorCount = sector.U64(40);
    const uint64_t mftCluster = sector.U64(48), mirrorCluster = sector.U64(56);
    if (!sector.Sub(3).StartsWith("NTFS    ") || sector.U16(11) < 512 ||
        !AreNtfsSizes(clusterSize, recordSize))
        return std::nullopt;
    if (sectorCount == 0 || sectorCount / sectorsInCluster > kMostNtfsClusters || mftCluster == 0 ||
        mftCluster > kMostNtfsClusters || mirrorCluster == 0)
        return std::nullopt;

    return sNtfsGeometry{.clusterSize = static_cast<uint32_t>(clusterSize),
                         .recordSize = static_cast<uint32_t>(recordSize),
                         .clusterCount = sectorCount / sectorsInCluster,
                         .mftOffset = mftCluster * clusterSize,
                         .mirrorOffset = std::min(mirrorCluster, kMostNtfsClusters) * clusterSize,
                         .sectorCount = sectorCount,
                         .serialNumber = sector.U64(72)};
}

std::optional<sNtfsGeometry> MakeNtfsGeometry(uint64_t clusterSize, uint64_t recordSize, uint64_t mftOffset,
                                              uint64_t partitionSectors)
{
    if (!AreNtfsSizes(clusterSize, recordSize))
        return std::nullopt;
    return sNtfsGeometry{.clusterSize = static_cast<uint32_t>(clusterSize),
                         .recordSize = static_cast<uint32_t>(recordSize),
                         .clusterCount = partitionSectors / (clusterSize / 512),
                         .mftOffset = mftOffset,
                         .sectorCount = partitionSectors,
                         .serialNumber = mftOffset};
}

std::optional<sNtfsGeometry> InferNtfsGeometry(cByteView firstRecords, uint64_t mftOffset,
                                               uint64_t partitionSectors)
{
    constexpr uint16_t kSectorEndsAt = 0x30; // of records that know their number
    const uint32_t recordSize = firstRecords.U32(28);
    cNtfsMftRecord record;
    if (firstRecords.U16(4) != kSectorEndsAt || !record.Load(firstRecords.Sub(0, recordSize)))
        return std::nullopt;
    const std::optional<cNtfsFileName> name = record.FindFileName();
    if (!name || name->GetName() != u"$MFT")
        return std::nullopt;

    // Record 1 is $MFTMirr, which has one fragment and so tells the cluster size.
    record.Load(firstRecords.Sub(recordSize, recordSize));
    const std::optional<cNtfsAttribute> mirror = record.Find(eNtfsAttribute::Data);
    std::optional<sNtfsGeometry> geometry =
        MakeNtfsGeometry(mirror ? mirror->GetClusterSize() : 0, recordSize, mftOffset, partitionSectors);
    if (geometry)
        geometry->serialNumber = 0xFEFEFEFEFEFEFEFE;
    return geometry;
}

} // namespace tessaro
