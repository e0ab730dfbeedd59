// The file that one section of the settings is kept in.
//
//   0  4   "VYMC"
//   4  ..  the node of the section itself
//
// A node:
//
//   0  2   size of its value
//   2  ..  the value: numbers little-endian, texts in UTF-8
//   ..     for each child, in the order of their names:
//            1   1
//            1   L, the length of the name, zeros included
//            L   the name in UTF-8, with zeros up to a multiple of 4 bytes
//            ..  its node
//   .. 1   0
//
// What follows the section's node is ignored.

#pragma once

#include "base/byte_view.h"

#include <map>
#include <string>
#include <vector>

namespace tessaro {

struct sConfigNode {
    std::vector<uint8_t> value;
    std::map<std::string, sConfigNode, std::less<>> children;
};

// Of a damaged file it gives what stands before the damage.
sConfigNode ReadConfigFile(cByteView file);

std::string WriteConfigFile(const sConfigNode &section);

} // namespace tessaro
