// Both begin with the superblock of the APFS container:
//
//     32  4   "NXSB"    36  u32  block size
//   1280  16  the id of the set, or zeros; its last bit tells the two devices apart

#include "storage/parsers/marks/apfs_fusion.h"

#include "storage/raid/soft_raid_info.h"
#include "storage/raid/zfs_pool.h"

namespace tessaro {
namespace {

// The joined set begins like its first device.
bool IsJoinedSet(const sPartRecord &record)
{
    return record.GetFirstBlock() == 0 && AsArray(record.GetIO(), eRaidLevel::Span);
}

} // namespace

bool DetectAPFSFusion(const sPartStart &start)
{
    const cByteView id = start.blocks.Sub(1280, 16);
    if (!start.blocks.Sub(32).StartsWith("NXSB") || start.blocks.U32(36) != 4096 || id.U64(0) == 0 ||
        id.U64(8) == 0 || IsJoinedSet(start.item.record))
        return false;

    auto member = std::make_unique<cPartSoftRAIDInfo>();
    member->arrayName = u"APFS Fusion";
    member->metadata = eRaidMetadata::ApfsFusion;
    member->arrayId = id.Text();
    member->arrayId.back() = static_cast<char>(id.U8(15) & ~1);
    member->level = eSoftRaidLevel::Span;
    member->memberCount = 2;
    member->memberIndex = id.U8(15) & 1;
    start.item.record.SetExtension(std::move(member));
    return true;
}

} // namespace tessaro
