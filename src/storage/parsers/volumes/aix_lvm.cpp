// A disk of an AIX volume group, which describes all the disks of the group. All is big-endian. AIX calls its
// extents partitions.
//
//   block 0:    0  4  C9 C2 D4 C1   128  8  the id of the disk
//   block 7:    0  4  "_LVM"          4  16 the id of the group
//     classic:    28  u32  and  32  u32  the blocks of the group's descriptor
//                 46  u16  log2 of an extent's bytes    60  u16  version
//     extended:   62  u16  log2 of an extent's bytes   112  u64  the block of the group's header
//                128  u64, 160  u64, 176  u64  the blocks before the tables of disks, volumes and extents
//
// Classic: the descriptor (26  u16  volumes, 30  u16  disks), the volumes, and for each disk whole blocks:
//     0  8  its id   16  u16  extents   20  u32  the block of the first
//    32  for each extent 32 bytes:   0  u16  volume, 0 is none   6  u16  extent of the volume
//
// Extended: the header (8  16  the group's id, 68  u32  volumes, 76  u32  disks, 84  u32  extents) and
//   a disk, 120 bytes:     0  8  its id    28  u32  extents    48  u64  the block of the first
//   a volume, 96 bytes:    4  u32, 8  u32  two counts of extents, in rising order   31  65  its name
//   an extent, 16 bytes:   0  u32  volume   4  u32  extent of the volume, from 1 on; 0 is none

#include "storage/parsers/volumes/aix_lvm.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "storage/parsers/volumes/extent_runs.h"

namespace tessaro {
namespace {

constexpr uint64_t kRecordBlock = 7;

cByteView DiskIdOf(const sPartStart &start) { return start.blocks.Sub(128, 8); }
cByteView RecordOf(const sPartStart &start)
{
    return start.blocks.Sub(kRecordBlock * kBlockSize, kBlockSize);
}
std::string GroupIdOf(const sPartStart &start) { return std::string(RecordOf(start).Sub(4, 16).Text()); }

bool IsAIXLVMDisk(const sPartStart &start)
{
    return start.blocks.U32Be(0) == 0xC9C2D4C1 && DiskIdOf(start).U64(0) != 0 &&
           RecordOf(start).StartsWith("_LVM");
}

// The extents of a mirrored volume stand on several disks; those of this one are preferred.
void AddClassicRuns(cByteView disk, uint32_t place, bool isThisDisk, sVolumeGroupRuns &group)
{
    const auto decode = [](cByteView entry) {
        return entry.U16Be(0) != 0 ? std::optional(sLogicalExtent{entry.U16Be(0), entry.U16Be(6)})
                                   : std::nullopt;
    };
    for (sExtentRun &run : FindExtentRuns(disk.Sub(32), 32, decode)) {
        run.disk = place;
        run.isOnThisDisk = isThisDisk;
        if (!group.Add(run) && isThisDisk)
            group.volumes[run.start.volume].at(run.start.number) = run;
    }
}

bool ParseClassicFormat(const sPartStart &start, cPartTreeBuilder &builder)
{
    const cByteView record = RecordOf(start);
    const uint64_t extentBlocks = ExtentBlocksOf(record.U16Be(46));
    const uint16_t version = record.U16Be(60);
    if (extentBlocks == 0 || version == 0 || record.U32Be(28) <= kRecordBlock)
        return false;
    sVolumeGroupRuns group{eRaidMetadata::AixLvm, GroupIdOf(start), 2};
    const auto descriptor = FindGroupDescriptor(start, record.U32Be(28), record.U32Be(32), group.groupId);
    if (!descriptor)
        return false;

    const cByteView counts = descriptor->bytes;
    const uint64_t volumeSize = version == 1 || version == 8 ? 32 : 424;
    const uint64_t firstDisk = descriptor->block + 1 + DivideUp(counts.U16Be(26) * volumeSize, kBlockSize);
    std::optional<uint64_t> origin;
    uint64_t block = firstDisk;
    for (uint32_t i = 0; i < counts.U16Be(30); ++i) {
        const std::vector<uint8_t> bytes = start.ReadBlocks(block);
        const cByteView head = bytes;
        if (!head.IsEmpty() && head.U64(0) == 0)
            break;
        const uint64_t blocks = DivideUp(32 + 32 * uint64_t{head.U16Be(16)}, kBlockSize);
        const auto disk = ReadTable(start, block, blocks * kBlockSize);
        block += blocks;
        if (!disk || (block - firstDisk) * kBlockSize > kMostTableBytes)
            return false;
        const bool isThisDisk = head.Sub(0, 8) == DiskIdOf(start);
        if (isThisDisk)
            origin = start.item.record.GetFirstBlock() + head.U32Be(20);
        AddClassicRuns(*disk, i, isThisDisk, group);
    }
    return origin && group.AddItems(start.item, {*origin, extentBlocks}, builder);
}

// The table behind the block that the record names at `at`.
std::optional<std::vector<uint8_t>> ReadExtendedTable(const sPartStart &start, uint64_t at, uint64_t bytes)
{
    const uint64_t block = RecordOf(start).U64Be(at);
    return block > kRecordBlock && block != UINT64_MAX ? ReadTable(start, block + 1, bytes) : std::nullopt;
}

void ReadVolumeNames(const sPartStart &start, cByteView header, sVolumeGroupRuns &group)
{
    constexpr uint64_t kVolumeSize = 96;
    const auto volumes = ReadExtendedTable(start, 160, kVolumeSize * header.U32Be(68));
    for (uint32_t i = 0; volumes && i < header.U32Be(68); ++i) {
        const cByteView volume = cByteView(*volumes).Sub(i * kVolumeSize, kVolumeSize);
        if (volume.U32Be(4) >= 1 && volume.U32Be(4) <= volume.U32Be(8) && volume.U32Be(8) <= header.U32Be(84))
            group.names[i + 1] = Utf8ToWideText(UpToZero(volume.Sub(31).Text()));
    }
}

bool ParseExtendedFormat(const sPartStart &start, cByteView header, cPartTreeBuilder &builder)
{
    constexpr uint32_t kDiskSize = 120, kExtentSize = 16;
    const uint64_t extentCount = header.U32Be(84);
    const auto disks = ReadExtendedTable(start, 128, uint64_t{kDiskSize} * header.U32Be(76));
    const auto map = disks ? ReadExtendedTable(start, 176, kExtentSize * extentCount) : std::nullopt;
    if (!map)
        return false;

    const auto decode = [](cByteView entry) {
        return entry.U32Be(4) != 0 ? std::optional(sLogicalExtent{entry.U32Be(0), entry.U32Be(4) - 1})
                                   : std::nullopt;
    };
    sVolumeGroupRuns group{eRaidMetadata::AixLvm, GroupIdOf(start), 4};
    std::optional<uint64_t> origin;
    cByteView mapLeft = *map;
    for (uint32_t i = 0; i < header.U32Be(76); ++i) {
        const cByteView disk = cByteView(*disks).Sub(uint64_t{i} * kDiskSize);
        const bool isThisDisk = !origin && disk.Sub(0, 8) == DiskIdOf(start);
        if (isThisDisk)
            origin = sExtentGrid{start.item.record.GetFirstBlock()}.PlaceOf(disk.U64Be(48));
        const uint64_t share = uint64_t{kExtentSize} * disk.U32Be(28);
        if (!mapLeft.Has(0, share))
            return false;
        for (sExtentRun &run : FindExtentRuns(mapLeft.Sub(0, share), kExtentSize, decode)) {
            run.disk = i;
            run.isOnThisDisk = isThisDisk;
            if (run.GetEnd() > extentCount || !group.Add(run))
                return false;
        }
        mapLeft = mapLeft.Sub(share);
    }
    ReadVolumeNames(start, header, group);
    return origin &&
           group.AddItems(start.item, {*origin, ExtentBlocksOf(RecordOf(start).U16Be(62))}, builder);
}

bool ParseAixLvm(const sPartStart &start, cPartTreeBuilder &builder)
{
    const cByteView record = RecordOf(start);
    if (ExtentBlocksOf(record.U16Be(62)) != 0 && record.U64Be(112) > kRecordBlock) {
        const std::vector<uint8_t> header = start.ReadBlocks(record.U64Be(112));
        if (cByteView(header).Sub(8).StartsWith(GroupIdOf(start)))
            return ParseExtendedFormat(start, header, builder);
    }
    return ParseClassicFormat(start, builder);
}

} // namespace

constinit const sPartFormat kAixLvmFormat = {ePartParser::AixLvm, IsAIXLVMDisk, ParseAixLvm};

} // namespace tessaro
