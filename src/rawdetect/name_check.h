// Whether a name and a content can belong together: by the extension of the one and the type of the other.

#pragma once

#include <string_view>

namespace tessaro {

// Whether a name may be that of content which was recognised as this extension.
bool IsCompatible(std::u16string_view name, std::u16string_view detectedExtension);

} // namespace tessaro
