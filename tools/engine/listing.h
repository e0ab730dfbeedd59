// The form in which the tool tells what a file system holds: a line of six fields between tabs for each
// object.
//
//   live or deleted   file, folder, link or stream   path   size   modification time   SHA-256 or link target
//
// A scan adds a seventh one: "overwritten" where it knows that others have used the object's place since.
//
// In place of the SHA-256 stands "unreadable" for what does not read to its end, and "huge" for what is more
// than 16 times as large as its source, as sparse files and forged sizes are.

#pragma once

#include "fs/core/vfs.h"

namespace tessaro::engine {

struct sListingOptions {
    bool hash = false; // reads every file
    int threads = 1;   // that read
};

// Writes all objects of the file system to standard output.
void ListObjects(cVFS &fileSystem, const sListingOptions &options);

} // namespace tessaro::engine
