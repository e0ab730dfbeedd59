// Tells the person that a storage is dying, and what to do about it.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

struct sReadFailed;

// Whether the medium is to blame, as opposed to a cable that was pulled or a drive that is not ready.
bool IsSignOfDefect(const sReadFailed &failed);

// Modal. The flag is set when the person wants to hear no more of this storage.
void ShowDiskDefectWarning(cChildElement &owner, bool &neverAgain, std::u16string_view storageName);

} // namespace tessaro
