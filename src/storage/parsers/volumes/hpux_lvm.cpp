// A disk of an HP-UX volume group. All is big-endian, and places are told in KiB.
//
//   block 16:     0  8  "LVMREC01"    8  8  the id of the disk   16  8  that of the group
//                36  u32  and  52  u32  the places of the group's descriptor
//                72  u32  the place of the first extent   78  u16  log2 of an extent's bytes
//   descriptor:  16  u16  volumes; they follow its first KiB, 16 bytes each, and in the next KiB begins
//   the disk:     0  8  its id   8  u16  extents
//                16  for each extent:  u16  volume, 0 is none,  u16  extent of the volume
//
// Only this disk's extents are known, so a volume is joined only as far as it lies here.

#include "storage/parsers/volumes/hpux_lvm.h"

#include "base/rounding.h"
#include "storage/parsers/volumes/extent_runs.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kRecordBlock = 16;

cByteView RecordOf(const sPartStart &start)
{
    return start.blocks.Sub(kRecordBlock * kBlockSize, kBlockSize);
}

bool IsHPUXLVMDisk(const sPartStart &start)
{
    return RecordOf(start).StartsWith("LVMREC01") && ExtentBlocksOf(RecordOf(start).U16Be(78)) != 0;
}

std::optional<sLogicalExtent> DecodeExtent(cByteView entry)
{
    const uint16_t volume = entry.U16Be(0);
    return volume != 0 && volume != 0xFFFF ? std::optional(sLogicalExtent{volume, entry.U16Be(2)})
                                           : std::nullopt;
}

bool ParseHpUxLvm(const sPartStart &start, cPartTreeBuilder &builder)
{
    const cByteView record = RecordOf(start);
    const auto blockAt = [record](uint64_t at) { return 2 * uint64_t{record.U32Be(at)}; };
    if (blockAt(36) <= kRecordBlock)
        return false;
    sVolumeGroupRuns group{eRaidMetadata::HpUxLvm, std::string(record.Sub(16, 8).Text()), 2};
    const auto descriptor = FindGroupDescriptor(start, blockAt(36), blockAt(52), group.groupId);
    if (!descriptor)
        return false;

    const uint64_t volumes = cByteView(descriptor->bytes).U16Be(16);
    const uint64_t diskBlock = descriptor->block + 2 * ((16 * volumes + 2047) / 1024);
    const std::vector<uint8_t> head = start.ReadBlocks(diskBlock);
    if (cByteView(head).Sub(0, 8) != record.Sub(8, 8))
        return false;
    // Every entry of a block counts, also behind the last extent.
    const uint64_t mapBytes = 4 * uint64_t{cByteView(head).U16Be(8)};
    const auto disk = ReadTable(start, diskBlock, std::max(16 + mapBytes, RoundUp(mapBytes + 4, kBlockSize)));
    if (!disk)
        return false;

    // Each disk numbers its own runs from 0 on, so those of two disks must not meet in one array.
    group.groupId += record.Sub(8, 8).Text();
    for (const sExtentRun &run : FindExtentRuns(cByteView(*disk).Sub(16), 4, DecodeExtent))
        group.Add(run);
    const sExtentGrid grid{start.item.record.GetFirstBlock() + blockAt(72), ExtentBlocksOf(record.U16Be(78))};
    return group.AddItems(start.item, grid, builder);
}

} // namespace

constinit const sPartFormat kHpUxLvmFormat = {ePartParser::HpUxLvm, IsHPUXLVMDisk, ParseHpUxLvm};

} // namespace tessaro
