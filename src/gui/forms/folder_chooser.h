// Lets the person choose a folder of this machine from a tree, or type its path.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

// It opens at `path`, or at the folder of that file. After true `path` is the chosen folder; otherwise it is
// as it was.
bool ChooseFolder(cChildElement &owner, std::u16string_view title, _guardchar<char16_t> &path);

} // namespace tessaro
