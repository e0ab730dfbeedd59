// What the rebuild has to ask of the entries of a folder, in which FAT and exFAT differ.

#pragma once

#include "scan/workers/fat/family/volume.h"

#include <optional>
#include <vector>

namespace tessaro::fat_scan {

struct sFolderContent {
    std::vector<sDirEntry> entries; // without their parent and their neighbour
    _guardchar<char16_t> label;
};

// What "." and ".." say in the first sector of a FAT folder.
struct sFolderHead {
    uint32_t self = 0;
    uint32_t parent = 0; // 0 for the root
};

class cFolderFormat {
public:
    enum class eStart {
        Entries, // the root, or sectors that were recognised
        Unknown, // where an entry of a folder points to: the head has to be there
    };
    enum class eFit {
        No,
        Possible, // no name goes across the border
        Sure,     // one does, and its sum is right
    };

    virtual ~cFolderFormat() = default;

    virtual uint64_t GetMostFolderBytes() const = 0;
    // What stands behind the last entry counts as deleted.
    virtual sFolderContent Read(cByteView folder, eStart start, const sVolumeGeometry &geometry) const = 0;
    // Whether a folder whose clusters so far are full may go on with this sector.
    virtual eFit Continues(cByteView folder, cByteView sector) const = 0;

    // Whether a folder tells its own cluster and that of its parent. If not, only its parent tells of it.
    virtual bool HasHeads() const = 0;
    virtual std::optional<sFolderHead> GetHead(cByteView /*sector*/) const { return std::nullopt; }
};

} // namespace tessaro::fat_scan
