// Saves the file that the preview shows, without the two steps of a whole recovery.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

struct cFSObject;

// Asks where to, and copies it there before the owner's window. Nothing is overwritten and nothing lands on
// the file's own disk without a yes. True when the file has arrived whole; false also without a file.
bool SaveSingleFile(cChildElement &owner, const cFSObject *file);

} // namespace tessaro
