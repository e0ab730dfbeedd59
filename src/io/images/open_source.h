// What a person names on the command line.

#pragma once

#include "io/base_io.h"

#include <memory>
#include <string>

namespace tessaro {

// For reading: an image through the system's cache, a device with the care that a disk needs. Null when it
// cannot be opened.
//
// Of an image in one of the formats of this folder the disk that it holds; of one that lacks its parent, or
// that its reader refuses, the bytes of the file, in which a scan may still find something.
std::unique_ptr<cBaseIO> OpenSource(const std::string &path);

} // namespace tessaro
