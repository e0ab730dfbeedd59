// Whether a file reads as text.

#pragma once

#include "base/text/text.h"
#include "io/streams/file_io_target.h"

#include <optional>

namespace tessaro {

// Without its signature, and without the zeros or the end mark behind it. At most one of the two has any.
struct sTextContent {
    _guardchar<char> bytes;
    bool hasUtf8Signature = false;
    _guardchar<char16_t> wide;
};

// Of the stream's first bytes, which are all read at once. Nothing when they cannot be read, hold control
// characters, or run on for 512 characters without a blank.
std::optional<sTextContent> DetectTextContent(cFileIOTarget &stream, size_t limit);

} // namespace tessaro
