// Copies what a file system holds with the copy job, as the wizard does.

#pragma once

#include "fs/core/vfs.h"

#include <string>

namespace tessaro::engine {

// Tells on standard error what did not arrive as it was. False when anything is missing.
bool CopyObjects(cVFS &fileSystem, const std::string &target);

} // namespace tessaro::engine
