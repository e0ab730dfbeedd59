// A stream of bytes that becomes a new disk image. Empty sectors are not stored, and read back as zeros.

#pragma once

#include "base/text/text.h"
#include "io/streams/file_io_target.h"

#include <memory>
#include <optional>

namespace tessaro {

enum class eImageFormat { Sparse, Vmdk, Vhd, Vhdx };

// A sector is empty when it holds the pattern (see cBytePattern) over and over; without one, when it is all
// zeros. The stream takes whole sectors only, and cannot be read.
//
// Null, and no file, when anything is at the path already, the pattern is wrong, or the format cannot hold so
// many sectors.
std::unique_ptr<cFileIOTarget> CreateImageWriter(std::u16string_view path, uint64_t sectorCount,
                                                 eImageFormat format,
                                                 std::optional<std::u16string_view> emptyPattern = {});

} // namespace tessaro
