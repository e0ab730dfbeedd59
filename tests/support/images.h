// Disk images written by other people's tools, kept in tests/images with the list of what they hold:
//
//   NAME.img.gz      the disk
//   NAME.sparse.gz   in its place, a large disk without its zeros, as pack_sparse.py writes it
//   NAME.tsv.gz      a line for each object: state, kind, path, size, modification time, SHA-256 or link
//   target

#pragma once

#include "support/memory_io.h"

#include <memory>
#include <string>
#include <vector>

namespace tessaro {

std::unique_ptr<cMemoryIO> OpenImage(const std::string &name);

// The lines of the list; never those of objects that are gone, whose data was overwritten.
enum class eListed { Live, LiveAndDeleted };
std::vector<std::string> ListOfImage(const std::string &name, eListed listed = eListed::Live);

} // namespace tessaro
