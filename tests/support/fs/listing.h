// Everything that a file system holds and reads, to be compared with the list of an image:
//
//   EXPECT_EQ(ListFileSystem(*volume), ListOfImage("ntfs"));
//   EXPECT_TRUE(HoldsExactly(*result, ListOfImage("fat32", eListed::LiveAndDeleted)));

#pragma once

#include "fs/core/vfs.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

namespace tessaro {

using cIsDeleted = std::function<bool(const cFSObject &)>;

// In the order of the paths. Folders and streams are listed without their time.
std::vector<std::string> ListFileSystem(cVFS &fileSystem, const cIsDeleted &isDeleted = {});

// "$Boot", "$Extend/$Quota" and the like; but not what is in "$LostFiles".
bool IsMetadataPath(std::string_view path);

struct sListingRules {
    // Paths that are compared neither in the list nor in the file system.
    std::function<bool(std::string_view path)> ignores = IsMetadataPath;
    // Without it, live and deleted objects are not told apart.
    cIsDeleted isDeleted = {};
    bool comparesTimes = true;
};

// Fails with a line for each object that is missing, is wrong, or should not be there.
testing::AssertionResult HoldsExactly(cVFS &fileSystem, const std::vector<std::string> &list,
                                      const sListingRules &rules = {});

} // namespace tessaro
