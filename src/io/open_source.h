// What a person names on the command line.

#pragma once

#include "io/base_io.h"

#include <memory>
#include <string>

namespace tessaro {

// For reading: an image through the system's cache, a device with the care that a disk needs. Null when it
// cannot be opened.
std::unique_ptr<cBaseIO> OpenSource(const std::string &path);

} // namespace tessaro
