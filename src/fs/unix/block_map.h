// The classic way to find a file's blocks: twelve pointers to data, then one each to a tree of one, two and
// three levels of indirect blocks, which are full of pointers. A zero pointer is a hole, at any level. But a
// sector of pointers that was lost, and is zeros in a rescued image, looks like one too: then fewer blocks
// are found than the inode counts.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "fs/unix/inode.h"

#include <optional>
#include <vector>

namespace tessaro {

constexpr uint32_t kInodePointers = 15;

struct sBlockMap {
    cExtentMap runs; // up to the size of the file; with gaps where a file has lost pointers
    std::vector<sExtent> indirectBlocks;
    bool hasPointersBehindEnd = false;
    bool hasEmptyIndirectBlock = false; // as a deletion leaves them
    bool hasLostIndirectBlock = false;  // that cannot be read: all behind it is a gap
};

// Nothing when an indirect block is named twice, or when more is mapped than the volume holds.
std::optional<sBlockMap> MapBlockMap(const sInodeInfo &inode, const sUnixFormat &format,
                                     const cReadVolume &read);

// Tells the map of a file from bytes that were taken for one: every block lies on the volume, none is used
// twice, and nothing follows the end.
bool CheckBlockMap(const sBlockMap &map, const sUnixFormat &format);

} // namespace tessaro
