// From the text of an LVM2 volume group to the items of one of its physical volumes.

#pragma once

#include "storage/parsers/volumes/lvm2_text.h"
#include "storage/tree_builder.h"

#include <set>

namespace tessaro {

struct sLvm2PhysicalVolume {
    std::string_view id; // without dashes
    uint64_t firstBlock;
    cPartTreeItem &dataArea;
};

// Grows with every change of the group.
int64_t GetLvm2Version(const cLVM2TextConfig &config);
// Whether the group has the physical volume with that id.
bool HasLvm2Volume(const cLVM2TextConfig &config, std::string_view id);

// What the text says of the physical volumes.
struct sLvm2VolumeInText {
    std::string id;      // without dashes; empty when it or the offset cannot be right
    uint64_t dataOffset; // in bytes
    uint64_t blockCount; // of the disk or partition; 0 when it is not told
};
std::vector<sLvm2VolumeInText> ListLvm2PhysicalVolumes(const cLVM2TextConfig &config);
// Which one of its group a volume is that has lost its label: the only one of its size that no other disk is.
std::optional<sLvm2VolumeInText> FindLvm2VolumeBySize(const cLVM2TextConfig &group, uint64_t blockCount,
                                                      const std::set<std::string> &others);

// Makes a child of the data area for each stretch of a logical volume that lies in it. Whatever the text
// lacks or gets wrong costs only what depends on it.
void BuildLvm2Volumes(const cLVM2TextConfig &config, const sLvm2PhysicalVolume &volume,
                      cPartTreeBuilder &builder);

} // namespace tessaro
