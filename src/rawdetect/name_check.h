// Whether a name and a content can belong together: by the extension of the one, and the type or the
// first bytes of the other.

#pragma once

#include "base/byte_view.h"

#include <string_view>

namespace tessaro {

// Whether a name may be that of content which was recognised as this extension.
bool IsCompatible(std::u16string_view name, std::u16string_view detectedExtension);

// Whether a file of that name may begin with these bytes, where no type was recognised: most formats have
// variants that the search by content does not know. False shows that something else was written over the
// file. True also for extensions that stand for no known type.
bool MayBeginWith(std::u16string_view name, cByteView start);
constexpr size_t kTellingBytes = 16; // are enough, but for a PDF: its mark may stand further behind

} // namespace tessaro
