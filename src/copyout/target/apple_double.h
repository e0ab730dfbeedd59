// The file "._name" in which Apple's systems keep what a file has beside its data, wherever the disk has no
// place for it.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace tessaro {

struct sAppleAttribute {
    std::string name; // UTF-8
    std::vector<uint8_t> value;
};

// Everything before the resource fork, which follows. The Finder's information has 32, 16 or 2 bytes, or
// none. Nothing when the format cannot hold it.
std::optional<std::vector<uint8_t>> MakeAppleDoubleHead(cByteView finderInfo,
                                                        std::span<const sAppleAttribute> attributes,
                                                        uint64_t resourceForkSize);

// The Finder's information as a stream of its own, for disks that hold streams.
std::optional<std::vector<uint8_t>> MakeAfpInfo(cByteView finderInfo);

// Stands for a resource fork where there is none.
std::vector<uint8_t> MakeEmptyResourceFork();

} // namespace tessaro
