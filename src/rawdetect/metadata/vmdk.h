// Sparse disks of VMware.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

// To the end of the last grain. Nothing when the stream ends before that, and for compressed disks, whose
// header does not lead to their tables.
std::optional<uint64_t> VmdkSize(cFileIOTarget &stream);

} // namespace tessaro
