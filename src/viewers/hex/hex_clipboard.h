// The selected bytes on their way to the clipboard.

#pragma once

#include "viewers/hex/grid/hex_view_child.h"

namespace tessaro {

enum class eCopyAs {
    Raw,     // for other hex viewers
    Text,    // in the code page of the view; this and the next two up to the first zero
    Unicode, // UTF-16
    Utf8,
    HexText, // 4D5A
    HexList, // 0x4D,0x5A,
};

// Says why when it copies nothing: there are more bytes than the settings allow, or they cannot all be read.
void CopySelection(cHexViewChild &view, eCopyAs form);

} // namespace tessaro
