// The one walk through folders. Listing, searching, statistics, copying and the explorer all go this way.
//
// It uses a list instead of recursion, and passes over a folder that contains itself, whatever the disk says.

#pragma once

#include "fs/core/vfs.h"

#include <functional>

namespace tessaro {

// A path longer than this belongs to no real folder.
constexpr int kMostFolderLevels = 450;

enum class eWalk {
    Enter, // go on; a folder's entries follow it
    Skip,  // go on, but not into this folder
    Stop,
};

struct sWalkStep {
    const cFSObject &object;
    std::u16string_view folder; // the path of the folder that holds it, below the start, "" or "a/b"
    int level;                  // 0 for the entries of the start
};

// Visits everything below the folder: each folder before its entries. The answer is Damaged when any folder
// could not be read to its end; the walk goes on there with the next one.
eListing WalkFolders(cVFS &fileSystem, const cFSObject &start,
                     const std::function<eWalk(const sWalkStep &)> &visit);

} // namespace tessaro
