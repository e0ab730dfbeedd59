// Everything that a file system holds and reads, to be compared with the list of an image:
//
//   EXPECT_EQ(ListFileSystem(*volume), ListOfImage("ntfs"));

#pragma once

#include "fs/core/vfs.h"

#include <string>
#include <vector>

namespace tessaro {

// In the order of the paths. Folders and streams are listed without their time.
std::vector<std::string> ListFileSystem(cVFS &fileSystem);

} // namespace tessaro
