// Stands between the person and the disk that they are recovering: whatever is written there may destroy a
// file that is still to be found.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class sPartRecord;

// Whether a file or folder may be written at the path. On the disk of the source, where nobody can tell the
// disk, and in memory that takes a yes to a warning; over the image that is being read it is refused with a
// message.
bool MayWriteTo(cChildElement &asker, std::u16string_view path, const sPartRecord &source);

} // namespace tessaro
