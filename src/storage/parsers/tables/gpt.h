#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

extern const sPartFormat kGptFormat;
// A table that has lost its start. It may also be left over from before the disk got other contents.
extern const sPartFormat kGptBackupFormat;

} // namespace tessaro
