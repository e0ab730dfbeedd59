// All that tessaro-disks does.

#pragma once

namespace tessaro::platform {

// Answers the questions that come on descriptor 0 until its other end is closed. See
// platform/disks/messages.h.
void ServeDisks();

} // namespace tessaro::platform
