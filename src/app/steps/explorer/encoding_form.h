// Asks in which code page the 8-bit names of a file system are written.

#pragma once

#include <optional>

namespace tessaro {

class cChildElement;

// Before the window of the element. Nothing when the person cancels.
std::optional<int> AskForCodePage(cChildElement &element, int current);

} // namespace tessaro
