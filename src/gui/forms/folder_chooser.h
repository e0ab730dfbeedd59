// Lets the person choose a folder of this machine from a tree, or type its path.

#pragma once

#include "gui/forms/host_paths.h"

namespace tessaro {

// It opens at `path`, or at the folder of that file. After true `path` is the chosen folder; otherwise it is
// as it was. The check is asked before a new folder is made, and not about the chosen one.
bool ChooseFolder(cChildElement &owner, std::u16string_view title, _guardchar<char16_t> &path,
                  cPathCheck mayWrite = {});

} // namespace tessaro
