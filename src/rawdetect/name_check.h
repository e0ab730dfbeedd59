// Whether a name and a content can belong together: by the extension of the one and the type of the other.

#pragma once

#include "base/byte_view.h"

#include <string_view>

namespace tessaro {

// Whether a name may be that of content which was recognised as this extension.
bool IsCompatible(std::u16string_view name, std::u16string_view detectedExtension);

// For content that was not recognised, as programs write more than anybody knows. False when no file of that
// name begins with these bytes, so that another one has its place. True also for names that promise nothing.
bool MayBeginWith(std::u16string_view name, cByteView start);
constexpr size_t kTellingBytes = 16; // of any file but a PDF, which may begin further behind

} // namespace tessaro
