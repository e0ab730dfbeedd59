// A stream of bytes that becomes a row of numbered files of one size, the last of them perhaps shorter.
//
//   disk.bin      disk.bin00, disk.bin01, ...
//   part#.bin     part000.bin, part001.bin, ...
//   part#4.bin    part0000.bin, part0001.bin, ...

#pragma once

#include "base/text/text.h"
#include "io/streams/file_io_target.h"

#include <memory>
#include <optional>

namespace tessaro {

// Nothing when the name of the file has two '#'.
std::optional<_guardchar<char16_t>> GetFragmentPath(std::u16string_view path, uint64_t index);

// Fragments that are there already are replaced without a question, each when the stream reaches it. Null
// when the first cannot be made. The stream cannot be read.
std::unique_ptr<cFileIOTarget> CreateFileSplitter(std::u16string_view path, uint64_t fragmentSize);

} // namespace tessaro
