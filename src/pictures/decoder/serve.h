// The decoder's side of pictures/common/protocol.h.

#pragma once

namespace tessaro {

// Confines the process first. False when that or the talk with the program fails.
bool ServeOneQuestion();

} // namespace tessaro
