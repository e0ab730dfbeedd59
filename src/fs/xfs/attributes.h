// The extended attributes of an XFS inode.
//
//   short form   u16 size, u8 count, u8; then u8 name length, u8 value length, u8 flags, name, value
//   leaf block   FB EE at 8, u16 count at 12, the table at 32; on version 5 3B EE, at 56 and at 80. A row of
//                the table is u32 hash, u16 offset, u8 flags, u8. At the offset stands
//                  with flag 1   u16 value length, u8 name length, name, value
//                  without it    u32 the value's block in the fork, u32 its length, u8 name length, name
//
// The nodes above the leaves are not needed, since every block of the fork is looked at. A fork that has
// become a bmap B+tree is not read.

#pragma once

#include "fs/xfs/extents.h"

#include <functional>
#include <optional>
#include <string>

namespace tessaro {

// What an inode holds of its attributes: the short form behind its size, or extent records.
struct sXfsAttrFork {
    eXfsFork format = eXfsFork::Local;
    cByteView bytes;
};
// Nothing when there is no fork, or none that can be read.
std::optional<sXfsAttrFork> FindXfsAttrFork(const sXfsInode &inode);

struct sXfsAttribute {
    std::string name; // behind "trusted." or "security."; those of users stand alone
    cByteView value;  // lives for the call
    cExtentMap runs;  // in its place, for a value that has blocks of its own

    bool IsRemote() const { return runs.GetEnd() != 0; }
    uint64_t GetSize() const { return IsRemote() ? runs.GetEnd() : value.Size(); }
};

// Hands over the attributes up to the first damage, or until `take` answers false.
void ReadXattrs(const sXfsAttrFork &fork, const sXfsGeometry &geometry, const cXfsRead &read,
                const std::function<bool(const sXfsAttribute &)> &take);

} // namespace tessaro
