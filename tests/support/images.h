// Disk images written by other people's tools, kept in tests/images with the list of what they hold:
//
//   NAME.img.gz   the disk
//   NAME.tsv.gz   a line for each object: state, kind, path, size, modification time, SHA-256 or link target

#pragma once

#include "support/memory_io.h"

#include <memory>
#include <string>
#include <vector>

namespace tessaro {

std::unique_ptr<cMemoryIO> OpenImage(const std::string &name);

// The lines of the list, without those of objects that are deleted.
std::vector<std::string> ListOfImage(const std::string &name);

} // namespace tessaro
