#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

extern const sPartFormat kHpUxLvmFormat;

} // namespace tessaro
