// The entries of a folder. Each one says how long it is, and none crosses the end of a block; a removed entry
// becomes the slack of the one before it.
//
//          inode    length   name length                   name
//   ext    0 u32    4 u16    6, the file's type at 7       8
//   UFS    0 u32    4 u16    7, in the old format 6        8
//   Snap   0 u32    4 u32    23                            24

#pragma once

#include "fs/core/reading/extent_map.h"
#include "fs/unix/inode.h"

#include <optional>

namespace tessaro {

struct sDirEntry {
    uint32_t inode = 0;
    uint32_t length = 0;
    std::string_view name; // empty where the entry only fills room
    cByteView slack;

    bool IsDots() const { return name == "." || name == ".."; }
};

// The entry with which the bytes begin; nothing when its lengths are impossible.
std::optional<sDirEntry> ReadDirEntry(cByteView bytes, eFsType type);

// The removed entries of files and folders that the slack of an ext entry still holds.
void CollectSlackEntries(cByteView slack, const std::function<void(const sDirEntry &)> &onEntry);

struct sFolderWalk {
    bool isStopped = false;
    std::optional<uint64_t> damage; // the first place in the folder at which entries were lost
};

// Gets every entry and its place in the folder; false ends the walk.
using cOnDirEntry = std::function<bool(const sDirEntry &entry, uint64_t offset)>;

// Reads a folder block by block. Behind damage it goes on where the next entry must begin.
sFolderWalk WalkDirEntries(const cExtentMap &runs, const sUnixFormat &format, const cReadVolume &read,
                           const cOnDirEntry &onEntry);

} // namespace tessaro
