// Programs and libraries of Windows.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

// To the end of its last section or of its certificates. Nothing when the sections are not the usual ones, as
// those of a packed program are not.
std::optional<uint64_t> PeImageSize(cFileIOTarget &stream);
// When it was linked, and the file name that its version resource gives.
sContentName ReadPeVersionName(cFileIOTarget &stream);

} // namespace tessaro
