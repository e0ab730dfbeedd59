// Which devices the helper opens for the program.

#pragma once

#include <cstdint>
#include <string>

namespace tessaro::platform {

// Whether the device with this number is a disk's own: a disk, a partition, or made of such by the system. A
// test gives a folder that holds the "sys" of another machine.
bool IsDisksOwn(uint64_t device, const std::string &root = "");

} // namespace tessaro::platform
