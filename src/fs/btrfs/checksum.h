// The checksums of a Btrfs volume. All of them, in nodes and of file data, are of the kind that the
// superblock tells.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

enum class eBtrfsChecksum : uint16_t { Crc32C = 0, XxHash64 = 1, Sha256 = 2, Blake2b = 3 };

// How many bytes a stored checksum has; 0 for a kind that we do not compute.
size_t GetLengthOf(eBtrfsChecksum kind);
// Whether the stored checksum is that of the data. Of a kind that we do not compute, all are.
bool IsRightChecksum(eBtrfsChecksum kind, cByteView stored, cByteView data);

} // namespace tessaro
