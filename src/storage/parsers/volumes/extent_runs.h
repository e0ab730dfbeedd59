// What the volume managers of AIX and HP-UX have in common. A disk is cut into extents, and a map tells for
// each of them which extent of which logical volume it holds. Extents that follow each other both on the disk
// and in the volume are a run. Each run becomes an item; the assembly joins the runs of a volume.
//
// The map does not say whether a volume is striped. Runs that might be stripes, or between which extents are
// missing, are named as members of their volume and never joined.

#pragma once

#include "storage/parsers/bounds.h"
#include "storage/raid/soft_raid_info.h"

#include <functional>
#include <map>
#include <string>

namespace tessaro {

struct sLogicalExtent {
    uint32_t volume;
    uint32_t number;
};

struct sExtentRun {
    sLogicalExtent start;
    uint32_t firstOnDisk;
    uint32_t length;
    uint32_t disk = 0; // its place in the group's list
    bool isOnThisDisk = true;

    uint64_t GetEnd() const { return uint64_t{start.number} + length; }
};

// The runs in the map of one disk. `decode` answers nothing for a free extent.
std::vector<sExtentRun> FindExtentRuns(cByteView map, uint32_t entrySize,
                                       const std::function<std::optional<sLogicalExtent>(cByteView)> &decode);

// The runs of a volume group, on whichever of its disks.
struct sVolumeGroupRuns {
    // False, and no change, when the volume has a run that starts with the same extent.
    bool Add(const sExtentRun &run);
    // Makes the items of the runs on this disk. False when the group has no runs at all.
    bool AddItems(cPartTreeItem &parent, const sExtentGrid &grid, cPartTreeBuilder &builder);

    eRaidMetadata metadata;
    std::string groupId;
    size_t volumeNumberSize; // in bytes; the id of a volume is that of the group and its number
    std::map<uint32_t, std::map<uint32_t, sExtentRun>> volumes = {}; // by volume and first extent
    std::map<uint32_t, _guardchar<char16_t>> names = {};
};

// The first block of the group's descriptor, of which a disk has two copies; both begin with a time and the
// id of the group.
struct sGroupDescriptor {
    uint64_t block;
    std::vector<uint8_t> bytes;
};
std::optional<sGroupDescriptor> FindGroupDescriptor(const sPartStart &start, uint64_t firstCopy,
                                                    uint64_t secondCopy, std::string_view groupId);

// The blocks of an extent from the logarithm of its bytes; 0 when that is none.
constexpr uint64_t ExtentBlocksOf(uint16_t log2Bytes)
{
    return log2Bytes >= 9 && log2Bytes <= 63 ? uint64_t{1} << (log2Bytes - 9) : 0;
}

} // namespace tessaro
