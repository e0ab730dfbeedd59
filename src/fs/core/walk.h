// The one walk through folders. Listing, searching, statistics and copying all go this way.
//
// It works by loop instead of recursion, and enters no folder twice unless it is asked to, whatever the disk
// says. Of each folder come first the files, while it is being listed, then the folders, each followed by
// what it holds. So only the names of folders that are still ahead are kept, and a folder of a million files
// costs nothing.

#pragma once

#include "fs/core/vfs.h"

#include <functional>

namespace tessaro {

enum class eWalk {
    Continue, // a folder's entries follow it
    Skip,     // not into this folder
    Stop,
};

struct sWalkStep {
    const cFSObject &object;
    std::u16string_view folder; // the path from the start to the folder that holds the object: "" or "a/b"
    size_t level;               // 0 for the entries of the start
};

class cFolderVisitor {
public:
    virtual ~cFolderVisitor() = default;
    virtual eWalk Visit(const sWalkStep &step) = 0;
    // After everything in a folder for which Visit said Continue, with the way its listing ended: Damaged
    // also when it lies too deep to be listed, or claims to hold a folder that it lies in. False stops the
    // walk.
    virtual bool Leave(const sWalkStep & /*folder*/, eListing /*ended*/) { return true; }
    // A folder was entered before under another name. True visits it once more, unless it holds itself.
    virtual bool WantsAgain(const cFSObject & /*folder*/) { return false; }
};

// Visits everything below the folder but "." and "..", and answers how the folder's own listing ended. Damage
// never ends the walk; the visitor hears of that below when it leaves the folder.
eListing WalkFolders(cVFS &fileSystem, const cFSObject &start, cFolderVisitor &visitor);
eListing WalkFolders(cVFS &fileSystem, const cFSObject &start,
                     const std::function<eWalk(const sWalkStep &)> &visit);

} // namespace tessaro
